// The one home of "where the keys go next". Every layer that ends, every press, drop and removal passes here, so that no
// view has to move the focus after what it does.

import { typeFirstKeys } from './typeFirstKeys.ts';

/** Marks where a panel takes keys: the field that the user types into, or the list that is worked by them. */
export const TAKES_KEYS = { 'data-takes-keys': true };

const EMULATOR_FIELD = '.xterm-helper-textarea';
const KEY_PLACES = `[data-takes-keys], ${EMULATOR_FIELD}`;
const FOCUSED_PANEL = '.panel-leaf[data-focused]';
/** Has such a field once its emulator is opened. */
const SHOWN_TERMINAL = '.terminal-view:not([hidden])';
const OPEN_VIEW = '.app__overlay:not([hidden])';
const LAYERS = 'body > :not(#root)';
/** In a form and in whatever floats over the page, the keyboard goes on from the control that was worked last. */
const FORMS = `.app__overlay, ${LAYERS}`;
const PRESSED_CONTROLS = 'button, a, summary, [type="checkbox"], [type="radio"], [role="separator"]';
const TEXT_FIELDS = 'input, textarea, [contenteditable="true"], [role="listbox"]';

/** An element that is taken out of the page no longer tells where it stood. */
const ancestorsOf = new WeakMap<Element, Element[]>();

/** While a mouse button is down, which moves the focus itself. */
let isPressed = false;

const MIDDLE_BUTTON = 1;

/** Presses of one key that follow each other faster are one run. */
const RUN_GAP_MS = 1000;
let keyRun = { key: '', place: null as EventTarget | null, latest: 0 };

/** While the user goes on in another window that has yet to get the focus: nothing here is meant by what they type. */
let isAway = false;
/** The menu or question that had the keys when their place went away: to work it is not to turn to a place here. */
let lastLayer: Element | null = null;

/** While a window opens, to which the browser gives the focus for a moment. That it is back here means nothing. */
let isOpeningWindow = false;

function canHaveKeys(element: Element): element is HTMLElement {
  return (
    element instanceof HTMLElement &&
    element !== document.body &&
    element.isConnected &&
    element.checkVisibility() &&
    !element.matches(':disabled') &&
    !element.closest('[inert]')
  );
}

/** Outside of forms a control that is only pressed never keeps the keys: the next blank would press it again. */
function keepsKeys(element: HTMLElement): boolean {
  if (element.closest(FORMS)) return true;
  return (
    element.closest(FOCUSED_PANEL) !== null && element.tabIndex >= 0 && !element.matches(PRESSED_CONTROLS)
  );
}

/** The panel itself holds them until it has such a place: a terminal that was never shown has none yet. */
function placeInPanel(): HTMLElement | undefined {
  const panel = document.querySelector(FOCUSED_PANEL);
  return panel ? [panel, ...panel.querySelectorAll(KEY_PLACES)].filter(canHaveKeys).at(-1) : undefined;
}

function nextPlace(from: Element | null): HTMLElement | undefined {
  const isThere = from !== null && canHaveKeys(from);
  if (isThere && keepsKeys(from)) return from;
  const around = (from && ancestorsOf.get(from)) ?? [];
  const view = document.querySelector(OPEN_VIEW);
  return (
    around.filter(canHaveKeys).find((element) => element.closest(FORMS)) ??
    (view && canHaveKeys(view) ? view : placeInPanel()) ??
    (isThere ? from : undefined)
  );
}

function giveKeys(place: HTMLElement | undefined): void {
  if (isAway || !place || place === document.activeElement) return;
  if (place.tabIndex < 0 && !place.hasAttribute('tabindex')) {
    place.tabIndex = -1;
    place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true });
  }
  place.focus({ preventScroll: true });
}

/** Gives the keys to where the user types next, after something that was done at `from`. */
export function settleKeys(from: Element | null = document.activeElement): void {
  if (!isPressed) giveKeys(nextPlace(from));
}

function turnTo(target: EventTarget | null): void {
  if (!lastLayer?.contains(target as Node)) isAway = false;
}

/** For a layer that ends, at once: another one may open as it does. */
export function giveKeysBack(lender: Element | null): void {
  const isLost = isAway && !lender?.closest(FORMS);
  if (!isLost && lender instanceof HTMLElement) lender.focus({ preventScroll: true });
}

/**
 * For what goes away, to another window and the user with it, or for good. Until they turn to a place here, their keys go
 * to nothing: what takes the place of a shell or a directory that has gone may belong to another machine.
 */
export function letKeysGo(): void {
  const { activeElement } = document;
  const isInPanel = activeElement?.closest(FOCUSED_PANEL);
  lastLayer = activeElement?.closest(LAYERS) ?? null;
  if (!isInPanel && !lastLayer && activeElement !== document.body) return;
  isAway = true;
  if (isInPanel) (activeElement as HTMLElement).blur();
}

/**
 * Whether the key was pressed elsewhere first, and now comes here because the keys have moved meanwhile. A run belongs
 * to where it began: the second Enter on "Deny" must not send what stands in the composer.
 */
export function isForEarlierPlace({ target }: Pick<Event, 'target'>): boolean {
  return keyRun.place !== target;
}

/** To be called with the answer to each request for a window. */
export async function openingWindow<Answer>(opened: Promise<Answer>): Promise<Answer> {
  isOpeningWindow = true;
  try {
    return await opened;
  } finally {
    isOpeningWindow = false;
  }
}

/** For a place that was not there yet when the keys were given to what is around it. */
export function claimKeys(place: HTMLElement): void {
  const { activeElement } = document;
  if (!activeElement?.contains(place) || !place.closest(FOCUSED_PANEL)) return;
  // Nobody has given them to this shell; they may be the rest of a line for one that is gone.
  const isStray = activeElement === document.body && place.matches(EMULATOR_FIELD);
  if (!isStray) giveKeys(place);
}

let endFirstKeys: (() => void) | undefined;

/** The window has all its tabs. Keys wait on for a terminal that is about to open, and for nothing else. */
export function letKeysAct(): void {
  if (!document.querySelector(FOCUSED_PANEL)?.querySelector(SHOWN_TERMINAL)) endFirstKeys?.();
}

/** Settles the keys whenever a press or a drag ends and whenever what has them goes away, for the life of the page. */
export function keepKeysSettled(): void {
  endFirstKeys = typeFirstKeys(FOCUSED_PANEL);
  const listen = <Type extends keyof WindowEventMap>(
    types: Type[],
    handle: (event: WindowEventMap[Type]) => void,
  ) => {
    for (const type of types) addEventListener(type, handle, { capture: true });
  };

  listen(['focusin'], ({ target }) => {
    turnTo(target);
    const [element, ...around] = elementsFrom(target);
    ancestorsOf.set(element, around);
  });
  listen(['focusout'], ({ target, relatedTarget }) => {
    if (relatedTarget || isPressed) return;
    // By then the page has all that came with the removal.
    queueMicrotask(() => {
      if (document.activeElement !== document.body) return;
      const next = nextPlace(target as Element);
      // A shell's tab that somebody else has closed: the rest of the line is meant for no other place.
      const isStray = (target as Element).matches(EMULATOR_FIELD) && next?.closest(FOCUSED_PANEL);
      if (!isStray) giveKeys(next);
    });
  });
  // What had them may have gone away while another window was in front, of which the page is not told.
  listen(['focus'], ({ target }) => {
    if (target !== window || isOpeningWindow) return;
    isAway = false;
    if (document.activeElement === document.body && !hasSelectedText()) settleKeys();
  });
  listen(['mousedown'], ({ target }) => {
    keyRun.key = '';
    turnTo(target);
    isPressed = true;
  });
  // Its end is told to the dragged element alone, which may have gone to another window by then.
  listen(['dragstart'], () => {
    isPressed = false;
  });
  // Before the click, so that a menu or a question that it opens borrows the keys from where they belong.
  listen(['mouseup', 'dragend'], () => {
    isPressed = false;
    if (!hasSelectedText() && !document.querySelector(OPEN_VIEW)) settleKeys();
  });
  // On Linux the browser now pastes what was marked last, into whatever has the keys.
  listen(['mouseup'], (event) => {
    const { activeElement } = document;
    const text = activeElement?.closest(SHOWN_TERMINAL) ?? activeElement;
    if (event.button === MIDDLE_BUTTON && !text?.contains(event.target as Node)) event.preventDefault();
  });
  // Its panel has the focus only once the page is drawn anew.
  listen(['drop'], () => {
    isPressed = false;
    setTimeout(settleKeys);
  });
  listen(['keydown'], (event) => {
    const { key, target, timeStamp } = event;
    const goesOn = key === keyRun.key && timeStamp - keyRun.latest < RUN_GAP_MS;
    keyRun = { key, place: goesOn ? keyRun.place : target, latest: timeStamp };
    const { activeElement } = document;
    if (!isTyped(event) || !activeElement?.closest(FOCUSED_PANEL) || activeElement.matches(TEXT_FIELDS))
      return;
    const place = placeInPanel();
    if (!place?.contains(activeElement)) giveKeys(place);
  });
  // Also text without a key, such as a dictated one, shows that the user has turned to where it goes.
  listen(['beforeinput'], ({ data }) => {
    if (data) keyRun.key = '';
  });
}

/** Putting the keys into a field would drop it; the first letter finds its way there by itself. */
function hasSelectedText(): boolean {
  return getSelection()?.isCollapsed === false;
}

function elementsFrom(target: EventTarget | null): Element[] {
  const elements: Element[] = [];
  for (let element = target as Element | null; element; element = element.parentElement)
    elements.push(element);
  return elements;
}

/** A blank scrolls, or works the control in focus. */
function isTyped(event: KeyboardEvent): boolean {
  const isShortcut = event.ctrlKey || event.metaKey || event.altKey;
  return event.key.length === 1 && event.key !== ' ' && (!isShortcut || event.getModifierState('AltGraph'));
}
