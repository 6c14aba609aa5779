import { meantKey } from '../meantKey.ts';
import { isMacPlatform } from '../state/platform.ts';
import { type EditedField, editedFieldOf } from './EditedField.ts';
import { TextHistory } from './TextHistory.ts';

type Direction = 'undo' | 'redo';

/** As its menu asks for them. */
const BROWSERS_OWN: ReadonlyMap<string, Direction> = new Map([
  ['historyUndo', 'undo'],
  ['historyRedo', 'redo'],
]);

const histories = new WeakMap<Element, TextHistory<unknown>>();

function historyOf(element: Element, field: EditedField): TextHistory<unknown> {
  const known = histories.get(element);
  const history = known ?? new TextHistory(field.text(), field.place());
  if (!known) histories.set(element, history);
  return history;
}

/** To be called before the page edits a field in the user's name; the field's "input" event tells of the end. */
export function beginEdit(element: Element): void {
  const field = editedFieldOf(element);
  if (field) historyOf(element, field).begin(field.text(), field.place());
}

function endEdit(element: Element): void {
  const field = editedFieldOf(element);
  if (field) historyOf(element, field).note(field.text(), field.place());
}

/**
 * Undo and redo for each text field by itself, for the life of the page. The browser has one history for the whole
 * page: its undo changes whichever field was edited last, and takes the focus there.
 */
export function keepTextHistories(): void {
  addEventListener('beforeinput', (event) => {
    const direction = BROWSERS_OWN.get(event.inputType);
    if (direction) {
      event.preventDefault();
      step(direction);
    } else if (!event.isComposing) beginEdit(event.target as Element);
  });
  // What an input method composes is one edit.
  addEventListener('compositionstart', ({ target }) => beginEdit(target as Element));
  addEventListener('compositionend', ({ target }) => endEdit(target as Element));
  addEventListener('input', (event) => {
    if (!(event as InputEvent).isComposing) endEdit(event.target as Element);
  });
  addEventListener('keydown', (event) => {
    const direction = event.defaultPrevented ? undefined : directionOf(event);
    if (!direction) return;
    event.preventDefault();
    step(direction);
  });
}

/** Edits the field that has the focus as a key would. False when it takes no text. */
export function editByCommand(command: 'insertText' | 'insertHTML' | 'delete', text?: string): boolean {
  beginEdit(document.activeElement!);
  return document.execCommand(command, false, text);
}

function directionOf(event: KeyboardEvent): Direction | undefined {
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const isMac = isMacPlatform();
  if (altKey || !(isMac ? metaKey : ctrlKey)) return undefined;
  const key = meantKey(event);
  if (key === 'z') return shiftKey ? 'redo' : 'undo';
  return key === 'y' && !shiftKey && !isMac ? 'redo' : undefined;
}

function step(direction: Direction): void {
  const element = document.activeElement;
  const field = editedFieldOf(element);
  if (!element || !field || ('readOnly' in element && element.readOnly)) return;
  const history = historyOf(element, field);
  history.begin(field.text(), field.place());
  const replay = history[direction]();
  if (!replay) return;
  field.replace(replay.at, replay.removed, replay.inserted);
  field.select(replay.place);
  bringCaretIntoView(element);
  const inputType = direction === 'undo' ? 'historyUndo' : 'historyRedo';
  element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType }));
}

/** The browser does so only for keys of its own, and for a field that has just been given the focus. */
function bringCaretIntoView(element: Element): void {
  if (!(element instanceof HTMLElement) || element instanceof HTMLInputElement) return;
  element.blur();
  element.focus();
}
