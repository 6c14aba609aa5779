/** How long a window that starts may take to show the place for what is typed into it meanwhile. */
const FIRST_PLACE_LIMIT_MS = 20_000;

const EDITING_KEYS: Readonly<Record<string, [command: string, inputType: string]>> = {
  Enter: ['insertLineBreak', 'insertLineBreak'],
  Backspace: ['delete', 'deleteContentBackward'],
  Delete: ['forwardDelete', 'deleteContentForward'],
};

/**
 * Gives what was typed while the window started to the first place that gets the keys, if that takes text. What matches
 * `holders` only has them until such a place is there. Answers how to end the wait where none will be.
 */
export function typeFirstKeys(holders: string): () => void {
  const waiting = new AbortController();
  const type = () => {
    if (waiting.signal.aborted) return;
    waiting.abort();
    clearTimeout(timer);
    const keys = korvashFirstKeys();
    const { activeElement } = document;
    if (activeElement?.matches(':read-write')) for (const key of keys) typeKey(activeElement, key);
  };
  const timer = setTimeout(type, FIRST_PLACE_LIMIT_MS);
  const settle = ({ target }: FocusEvent) => {
    // What moves the focus has work of its own to end first.
    if (!(target as Element).matches(holders)) queueMicrotask(type);
  };
  addEventListener('focusin', settle, { capture: true, signal: waiting.signal });
  return type;
}

/** Does what the browser does for a key: it asks the page first, and then edits. */
function typeKey(field: Element, pressed: KeyboardEventInit): void {
  const { key = '', ctrlKey, altKey, metaKey, modifierAltGraph } = pressed;
  const event = { bubbles: true, cancelable: true, composed: true };
  if (!field.dispatchEvent(new KeyboardEvent('keydown', { ...event, ...pressed }))) return;
  if ((ctrlKey || altKey || metaKey) && !modifierAltGraph) return;
  const data = [...key].length === 1 ? key : undefined;
  const [command, inputType] = data ? ['insertText', 'insertText'] : (EDITING_KEYS[key] ?? []);
  if (command && field.dispatchEvent(new InputEvent('beforeinput', { ...event, inputType, data })))
    document.execCommand(command, false, data);
}
