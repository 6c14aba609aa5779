import type { Terminal } from '@xterm/headless';

const SIDE_BORDER = '│';
const LEVEL_BORDER = /^[─┬┴┼├┤]+$/;
/** What zsh and fish put behind an output that does not end in a line break, inverse or dim. */
const SHELL_MARK = /^[%#⏎]$/;

/** The part of the screen that a terminal multiplexer gives to whoever has the cursor; elsewhere the whole screen. */
interface Pane {
  left: number;
  right: number;
  /** The text of one of its rows. */
  read(row: number, from?: number, to?: number): string;
}

export interface PaneText {
  /** From the top of the pane to the cursor, where the last one ends. A row that is full goes on in the next one. */
  lines: string[];
  /** A line that is as long may also be several that fill their rows. */
  width: number;
}

function findPane({ buffer, cols }: Terminal): Pane {
  const { cursorX, cursorY, baseY } = buffer.active;
  const read = (row: number, from: number, to: number) =>
    buffer.active.getLine(baseY + row)?.translateToString(false, from, to) ?? '';
  const characters = Array.from({ length: cols }, (_, column) => read(cursorY, column, column + 1));
  const left = cursorX > 0 ? characters.lastIndexOf(SIDE_BORDER, cursorX - 1) + 1 : 0;
  const border = characters.indexOf(SIDE_BORDER, cursorX);
  const right = border < 0 ? cols : border;
  return { left, right, read: (row, from = left, to = right) => read(row, from, to) };
}

/** The text of a row without what another pane shows at the left. */
export function withoutOtherPane(text: string): string {
  return text.slice(text.lastIndexOf(SIDE_BORDER) + 1);
}

/**
 * Whether the cursor's pane is empty from there on, as behind the prompt of a shell in a terminal multiplexer. Editors and
 * pagers have text, marks or a status line there. A multiplexer's own bar is coloured over its whole width.
 */
export function isEmptyBelowCursor(terminal: Terminal): boolean {
  const { cursorX, cursorY } = terminal.buffer.active;
  const pane = findPane(terminal);
  if (pane.read(cursorY, cursorX).trim()) return false;
  for (let row = cursorY + 1; row < terminal.rows; row++) {
    const text = pane.read(row);
    if (LEVEL_BORDER.test(text)) return true;
    if (text.trim()) return row === terminal.rows - 1 && isBar(terminal, row);
  }
  return true;
}

export function readPane(terminal: Terminal): PaneText {
  const { cursorX, cursorY } = terminal.buffer.active;
  const pane = findPane(terminal);
  const lines = [pane.read(cursorY, pane.left, cursorX)];
  for (let row = cursorY - 1; row >= 0; row--) {
    if (LEVEL_BORDER.test(pane.read(row)) || (row === 0 && isBar(terminal, row))) break;
    const end = findTextEnd(terminal, row, pane);
    const text = pane.read(row, pane.left, end);
    if (end === pane.right) lines[0] = text + lines[0];
    else lines.unshift(text);
  }
  return { lines, width: pane.right - pane.left };
}

/** The right edge where something has been written there, if only a blank in the middle of a longer line. */
function findTextEnd({ buffer }: Terminal, row: number, { left, right }: Pane): number {
  const line = buffer.active.getLine(buffer.active.baseY + row);
  const read = (column: number) => line?.getCell(column)?.getChars() ?? '';
  let end = right;
  while (end > left && !read(end - 1).trim()) end--;
  const last = line?.getCell(end - 1);
  if (SHELL_MARK.test(read(end - 1)) && (last?.isInverse() || last?.isDim())) return end - 1;
  return read(right - 1) || line?.getCell(right - 1)?.getWidth() === 0 ? right : end;
}

function isBar({ buffer, cols }: Terminal, row: number): boolean {
  const cell = buffer.active.getLine(buffer.active.baseY + row)?.getCell(cols - 1);
  return cell !== undefined && (!cell.isBgDefault() || cell.isInverse() !== 0);
}
