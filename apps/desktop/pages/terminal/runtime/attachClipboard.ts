import type { TerminalViewSettings } from '@tovrel/shared/settings/uiSettings.ts';
import { insidesOf } from '@tovrel/shared/terminals/emulatorInsides.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { Terminal } from '@xterm/xterm';
import { meantKey } from '../../shell/meantKey.ts';
import { isMacPlatform } from '../../shell/state/platform.ts';

const log = logger('Terminal');

interface ClipboardTarget {
  terminalId: string;
  term: Terminal;
  mountEl: HTMLElement;
  settings(): TerminalViewSettings;
  paste: (text: string) => void;
  onSelectionChange(text: string): void;
  onRename(): void;
}

/** Whether a program in the terminal has taken the mouse. */
const hasMouse = (term: Terminal) => term.modes.mouseTrackingMode !== 'none';

/**
 * Option does on a Mac what Shift does elsewhere: it keeps the mouse from a program. In a shell, where there is nothing to
 * be kept, it marks columns and moves the cursor to what is clicked.
 */
function setOptionKey(term: Terminal): void {
  term.options.macOptionClickForcesSelection = hasMouse(term);
  term.options.altClickMovesCursor = !hasMouse(term);
}

/** Copy on select and by keys, paste, the right button and its menu. */
export function attachClipboard(target: ClipboardTarget, signal: AbortSignal): void {
  const { term, mountEl, paste } = target;
  const contextMenuId = `terminal-${target.terminalId}`;
  /**
   * A search selects its matches too, and must leave the clipboard alone. What was marked before the user has turned
   * away and back is no longer what they mean to paste.
   */
  let isUsersSelection = false;
  const usersSelection = () => {
    const text = isUsersSelection ? term.getSelection() : '';
    // A double click beside a word selects a blank, for which nobody gives up what was copied before.
    return text.trim() ? text : '';
  };
  /** What is selected, once it stands on the clipboard. */
  let copied = '';
  /** It brings what was marked last, here or in another program, and leaves what was copied alone. */
  let isMiddleClick = false;

  const copy = (text: string) => {
    if (!text) return;
    const copying = navigator.clipboard.writeText(text).then(() => {
      copied = text;
    });
    log.inBackground('Copying', copying);
  };
  const readClipboard = (use: (text: string) => void) =>
    log.inBackground('Pasting', navigator.clipboard.readText().then(use));
  const pasteLatest = (onClipboard: string) => {
    const text = usersSelection();
    // Another program may have copied something since the selection was put on the clipboard.
    const isOutdated = text === copied && onClipboard !== text && onClipboard !== '';
    if (!text || isOutdated) return paste(onClipboard);
    copy(text);
    paste(text);
  };

  term.onSelectionChange(() => {
    copied = '';
    // The emulator tells of a selection by mouse when the button is let go, wherever that is.
    const cause = window.event;
    isUsersSelection = cause?.type === 'mouseup' || (cause?.composedPath().includes(mountEl) ?? false);
    target.onSelectionChange(term.getSelection());
    if (target.settings().copyOnSelect) copy(usersSelection());
  });

  const handleFocusOut = () => {
    isUsersSelection = false;
  };
  // The emulator says nothing of a drag over the same cells as the last, though they may hold another text by now.
  const handleMouseDown = () => {
    // One that is not open yet can already be pressed.
    if (term.element) insidesOf(term)._selectionService._oldSelectionStart = undefined;
    if (isMacPlatform()) setOptionKey(term);
  };
  // Ctrl+C is the shell's, and the browser knows no other key for it.
  const handleKeyDown = (event: KeyboardEvent) => {
    isMiddleClick = false;
    if (event.ctrlKey && event.shiftKey && meantKey(event) === 'c') copy(term.getSelection());
  };
  const handlePaste = (event: ClipboardEvent) => {
    // In the emulator's input field, where the browser would put it, a long text freezes the page and slows every key.
    event.preventDefault();
    event.stopPropagation();
    const use = isMiddleClick ? paste : pasteLatest;
    use(event.clipboardData?.getData('text/plain') ?? '');
  };
  /**
   * A program that has the mouse gets the click, and may paste by itself or open a menu that would take a paste for
   * keys. Shift keeps the mouse here, and on a Mac Option.
   */
  const isForProgram = ({ shiftKey, altKey }: MouseEvent) =>
    hasMouse(term) && !(isMacPlatform() ? altKey : shiftKey);
  // On Linux the browser pastes when the middle button is let go.
  const handleMouseUp = (event: MouseEvent) => {
    isMiddleClick = event.button === 1;
    if (isMiddleClick && isForProgram(event)) event.preventDefault();
  };
  const handleContextMenu = (event: MouseEvent) => {
    event.preventDefault();
    // The keyboard's own key for it presses no button, and opens the menu.
    const isClick = event.button >= 0;
    if (isClick && isForProgram(event)) return;
    if (isClick && target.settings().rightClickToPaste) return readClipboard(paste);
    const canCopy = term.getSelection().trim() !== '';
    const menu = { id: contextMenuId, canCopy, canPaste: true, canRename: true };
    log.inBackground('Opening the menu', korvash.ui.showContextMenu(menu));
  };
  mountEl.addEventListener('focusout', handleFocusOut, { signal });
  mountEl.addEventListener('mousedown', handleMouseDown, { capture: true, signal });
  mountEl.addEventListener('keydown', handleKeyDown, { capture: true, signal });
  mountEl.addEventListener('paste', handlePaste, { capture: true, signal });
  mountEl.addEventListener('mouseup', handleMouseUp, { signal });
  mountEl.addEventListener('contextmenu', handleContextMenu, { signal });

  const actions = {
    copy: () => copy(term.getSelection()),
    paste: () => readClipboard(pasteLatest),
    rename: target.onRename,
  };
  const stop = korvash.ui.onContextMenuAction(({ id, action }) => {
    if (id === contextMenuId) actions[action]();
  });
  signal.addEventListener('abort', stop);
}
