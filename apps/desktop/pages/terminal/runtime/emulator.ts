import type { TerminalViewSettings } from '@tovrel/shared/settings/uiSettings.ts';
import { boundLinks } from '@tovrel/shared/terminals/boundLinks.ts';
import { boundRepetitions } from '@tovrel/shared/terminals/boundRepetitions.ts';
import { cutHiddenCells } from '@tovrel/shared/terminals/cutHiddenCells.ts';
import { mendCornerErase } from '@tovrel/shared/terminals/mendCornerErase.ts';
import { mendRewrap } from '@tovrel/shared/terminals/mendRewrap.ts';
import { mendSavedStyle } from '@tovrel/shared/terminals/mendSavedStyle.ts';
import { separatePrompt } from '@tovrel/shared/terminals/separatePrompt.ts';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { type ITerminalOptions, Terminal } from '@xterm/xterm';
import { isMacPlatform } from '../../shell/state/platform.ts';
import { mendPlainRenderer } from './mendPlainRenderer.ts';
import { resolveTerminalSize, type TerminalSize } from './terminalSize.ts';

const TERMINAL_FONT_WEIGHT = 500;
const TERMINAL_FONT_WEIGHT_BOLD = 'bold';
/** Of the scroll bar and of the marks of a search in it, in pixels. */
const RULER_WIDTH = 10;

/** It stands there already, but until it is told so, or has had the keys once, it draws no cursor. */
const SHOW_NORMAL_SCREEN = '\x1b[?47l';

const UNDO = '\x1f';

/** In pixels. Touchpads report smaller steps, and many of them. */
const MIN_NOTCH = 50;

/** The two come from different files. */
const LETTER_AND_FRAME = 'W│';

const fontFamily = () => getComputedStyle(document.documentElement).getPropertyValue('--font-mono');

let terminalFont: Promise<unknown> | undefined;

/** The emulator measures its cells once, so it must not be opened with a stand-in for its font. */
export function loadTerminalFont(): Promise<unknown> {
  const weights = [TERMINAL_FONT_WEIGHT, TERMINAL_FONT_WEIGHT_BOLD, 'normal'];
  terminalFont ??= Promise.allSettled(
    weights.map((weight) => document.fonts.load(`${weight} 1em ${fontFamily()}`, LETTER_AND_FRAME)),
  );
  return terminalFont;
}

export function toEmulatorOptions(settings: TerminalViewSettings): ITerminalOptions {
  const { fontSize, lineHeight, scrollback, cursorStyle, cursorBlink } = settings;
  return { fontSize, lineHeight: Math.max(1, lineHeight), scrollback, cursorStyle, cursorBlink };
}

/** With Ctrl and Shift, as in other terminals. */
const SCROLLS: Partial<Record<string, (term: Terminal) => void>> = {
  ArrowUp: (term) => term.scrollLines(-1),
  ArrowDown: (term) => term.scrollLines(1),
  Home: (term) => term.scrollToTop(),
  End: (term) => term.scrollToBottom(),
};

/** With Option, as a Mac's own terminal sends them: its zsh goes by words with no others, and writes them into the line. */
const WORD_KEYS: Partial<Record<string, string>> = { ArrowLeft: '\x1bb', ArrowRight: '\x1bf' };

function handleKeys(term: Terminal): void {
  term.attachCustomKeyEventHandler(({ type, key, ctrlKey, shiftKey, altKey, metaKey }) => {
    if (type !== 'keydown' || ctrlKey === altKey || metaKey) return true;
    if (altKey) {
      const wordKey = isMacPlatform() && !shiftKey && WORD_KEYS[key];
      if (wordKey) term.input(wordKey);
      return !wordKey;
    }
    // The emulator sends nothing for Ctrl+/, which undoes in shells and editors.
    if (key === '/') term.input(UNDO);
    // A program that fills the screen has its own use for them, and a shell's line would get letters.
    const scroll = shiftKey && term.buffer.active.type === 'normal' ? SCROLLS[key] : undefined;
    scroll?.(term);
    return !scroll;
  });
}

/** A pager or editor without the mouse gets one cursor key for a notch of the wheel: two more make it three lines. */
function speedUpWheel(term: Terminal): void {
  term.attachCustomWheelEventHandler(({ deltaY, shiftKey }) => {
    const { mouseTrackingMode, applicationCursorKeysMode } = term.modes;
    const isForKeys = term.buffer.active.type === 'alternate' && mouseTrackingMode === 'none' && !shiftKey;
    if (isForKeys && Math.abs(deltaY) >= MIN_NOTCH) {
      term.input(`\x1b${applicationCursorKeysMode ? 'O' : '['}${deltaY < 0 ? 'A' : 'B'}`.repeat(2));
    }
    return true;
  });
}

/** It begins with the tab's own size: any other would squeeze a full-screen program that is running there. */
export function createEmulator(size: TerminalSize): Terminal {
  const term = new Terminal({
    ...resolveTerminalSize(size),
    allowProposedApi: true,
    fontFamily: fontFamily(),
    fontWeight: TERMINAL_FONT_WEIGHT,
    fontWeightBold: TERMINAL_FONT_WEIGHT_BOLD,
    // Programs choose pairs such as white on blue, which many schemes make the same.
    minimumContrastRatio: 3,
    overviewRuler: { width: RULER_WIDTH },
    // On a Mac it would, and the word would take the place of what is to be pasted.
    rightClickSelectsWord: false,
    // It would describe every byte of a binary file that it dislikes.
    logLevel: 'off',
  });
  // The host's emulator has the same table of widths.
  term.loadAddon(new Unicode11Addon());
  term.unicode.activeVersion = '11';
  term.onResize(() => cutHiddenCells(term));
  boundLinks(term);
  boundRepetitions(term);
  mendCornerErase(term);
  mendRewrap(term);
  mendSavedStyle(term);
  separatePrompt(term);
  mendPlainRenderer(term);
  handleKeys(term);
  speedUpWheel(term);
  term.write(SHOW_NORMAL_SCREEN);
  return term;
}
