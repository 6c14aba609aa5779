import { insidesOf } from '@tovrel/shared/terminals/emulatorInsides.ts';
import type { Terminal } from '@xterm/xterm';
import { isNativeImeKeyEvent } from '../../shell/kit/imeComposition.ts';
import { isForEarlierPlace } from '../../shell/kit/settleKeys.ts';
import { currentPlatform, isMacPlatform } from '../../shell/state/platform.ts';

/** Such as Enter, F1 and ArrowUp; all other keys say their text, which can be longer than a letter. */
const KEY_NAME = /^[A-Z][A-Za-z0-9]/;

/** Whether a key makes text, alone or with others, and not a control sequence. */
function isForText(event: KeyboardEvent): boolean {
  const { key, ctrlKey, altKey, metaKey } = event;
  if (isNativeImeKeyEvent(event) || key === 'Dead' || key === 'AltGraph') return true;
  if (KEY_NAME.test(key) || metaKey) return false;
  if (!altKey) return !ctrlKey;
  // The third character of a key is typed with Option, and on Windows with AltGr, which stands for Ctrl and Alt.
  return currentPlatform() === (ctrlKey ? 'windows' : 'darwin');
}

/**
 * Typed text goes to the tab as the browser tells it, since only that knows what an input method makes of a key. The
 * emulator guesses it from the key, or cuts it out of its hidden field on a timer, and so loses, doubles and swaps words.
 */
export function attachTextInput(term: Terminal, mountEl: HTMLElement, signal: AbortSignal): void {
  const listen = <Name extends keyof HTMLElementEventMap>(
    names: Name[],
    handle: (event: HTMLElementEventMap[Name]) => void,
  ) => {
    for (const name of names) mountEl.addEventListener(name, handle, { capture: true, signal });
  };

  /** The key that was pressed last, and what it has typed. */
  let pressed = { key: '', text: '' };

  listen(['keydown'], (event) => {
    const { key, repeat } = event;
    const isForDialog = key === 'Enter' && isForEarlierPlace(event);
    if (!repeat) pressed = { key, text: '' };
    // For a held letter a Mac offers accents, and tells of no more text. With those switched off it does.
    const isHeldText = repeat && isMacPlatform() && key === pressed.key && !isNativeImeKeyEvent(event);
    const heldText = isHeldText ? pressed.text : '';
    if (isForDialog || heldText) event.preventDefault();
    if (isForDialog || isForText(event)) event.stopPropagation();
    if (heldText) term.input(heldText);
  });
  listen(['keypress', 'input', 'compositionupdate'], (event) => event.stopPropagation());
  listen(['beforeinput'], (event) => {
    if (event.inputType !== 'insertText') return;
    event.preventDefault();
    if (!event.data) return;
    pressed.text = event.data;
    term.input(event.data);
  });
  // What is being composed shows in the field itself, at the cursor.
  listen(['compositionstart'], (event) => {
    event.stopPropagation();
    const { fontFamily, fontSize, fontWeight } = term.options;
    Object.assign(term.textarea!.style, { fontFamily, fontSize: `${fontSize}px`, fontWeight });
    insidesOf(term)._syncTextArea();
    mountEl.toggleAttribute('data-composing', true);
  });
  listen(['compositionend'], (event) => {
    event.stopPropagation();
    mountEl.toggleAttribute('data-composing', false);
    term.textarea!.value = '';
    if (event.data) term.input(event.data);
  });
}
