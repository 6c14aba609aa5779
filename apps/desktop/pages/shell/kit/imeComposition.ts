/** The key code of a key event that an input method is working on. */
const COMPOSITION_KEY_CODE = 229;

/** Some input methods end the composition first and send the Enter that confirmed it this much later at most. */
const POST_COMPOSITION_ENTER_SUPPRESSION_MS = 50;

/** What one field knows of its input method, so that the Enter which picks a candidate does not submit. */
export interface ImeCompositionTracker {
  isComposing: boolean;
  suppressNextEnter: boolean;
  suppressTimer: ReturnType<typeof setTimeout> | null;
}

interface KeyState {
  keyCode?: number;
  which?: number;
  isComposing?: boolean;
}

/** A key event of the browser, or React's around one. */
type KeyEvent = KeyState & { key: string; nativeEvent?: KeyState };

export function createImeCompositionTracker(): ImeCompositionTracker {
  return { isComposing: false, suppressNextEnter: false, suppressTimer: null };
}

function endSuppression(tracker: ImeCompositionTracker): void {
  if (tracker.suppressTimer !== null) clearTimeout(tracker.suppressTimer);
  tracker.suppressTimer = null;
  tracker.suppressNextEnter = false;
}

export function markImeCompositionStart(tracker: ImeCompositionTracker): void {
  endSuppression(tracker);
  tracker.isComposing = true;
}

export function markImeCompositionEnd(tracker: ImeCompositionTracker): void {
  disposeImeCompositionTracker(tracker);
  tracker.suppressNextEnter = true;
  tracker.suppressTimer = setTimeout(() => endSuppression(tracker), POST_COMPOSITION_ENTER_SUPPRESSION_MS);
}

export function disposeImeCompositionTracker(tracker: ImeCompositionTracker): void {
  endSuppression(tracker);
  tracker.isComposing = false;
}

export function getEventKeyCode(event: KeyEvent): number | undefined {
  return event.nativeEvent?.keyCode ?? event.nativeEvent?.which ?? event.keyCode ?? event.which;
}

export function isNativeImeKeyEvent(event: KeyEvent): boolean {
  return (event.nativeEvent ?? event).isComposing === true || getEventKeyCode(event) === COMPOSITION_KEY_CODE;
}

/** True for an Enter that is the input method's: the field leaves it alone, its default action too. */
export function shouldLetImeHandleKeyDown(tracker: ImeCompositionTracker, event: KeyEvent): boolean {
  return event.key === 'Enter' && (tracker.isComposing || isNativeImeKeyEvent(event));
}

/** True, once, for the Enter right after a composition: the field prevents its default action. */
export function shouldSuppressPostCompositionEnter(tracker: ImeCompositionTracker, event: KeyEvent): boolean {
  if (event.key !== 'Enter' || !tracker.suppressNextEnter) return false;
  endSuppression(tracker);
  return true;
}
