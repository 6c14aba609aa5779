import type { Terminal } from '@xterm/headless';

const SIDE_BORDER = '│';
const BOTTOM_BORDER = /^[─┬┴┼├┤]+$/;

/**
 * Whether the cursor's pane is empty from there on, as behind the prompt of a shell in a terminal multiplexer. Editors and
 * pagers have text, marks or a status line there. A multiplexer's own bar is coloured over its whole width.
 */
export function isEmptyBelowCursor({ buffer, rows, cols }: Terminal): boolean {
  const { cursorX, cursorY, baseY } = buffer.active;
  const read = (row: number, from: number, to: number) =>
    buffer.active.getLine(baseY + row)?.translateToString(false, from, to) ?? '';
  const characters = Array.from({ length: cols }, (_, column) => read(cursorY, column, column + 1));
  const left = characters.lastIndexOf(SIDE_BORDER, cursorX - 1) + 1;
  const border = characters.indexOf(SIDE_BORDER, cursorX);
  const right = border < 0 ? cols : border;
  if (read(cursorY, cursorX, right).trim()) return false;
  for (let row = cursorY + 1; row < rows; row++) {
    const text = read(row, left, right);
    if (BOTTOM_BORDER.test(text)) return true;
    if (text.trim())
      return row === rows - 1 && hasColour(buffer.active.getLine(baseY + row)?.getCell(cols - 1));
  }
  return true;
}

function hasColour(
  cell: ReturnType<NonNullable<ReturnType<Terminal['buffer']['active']['getLine']>>['getCell']>,
) {
  return cell !== undefined && (!cell.isBgDefault() || cell.isInverse() !== 0);
}
