import type { HeadlessScreen } from '../output/HeadlessScreen.ts';

/** Long enough for a frame of the console, which takes 16 ms. */
const PAINTED_MS = 100;
/** What is left in the background may print for ever. */
const LIMIT_MS = 3000;
/** A prompt for a long directory fills a few. */
const MAX_ROWS = 8;

/**
 * Resolves when the console of Windows has painted the prompt that a shell has reported, with the number of rows that its
 * last line fills. It stands below the line of the command, unless that has cleared the screen.
 */
export async function untilPromptIsPainted(
  screen: HeadlessScreen,
  cwd: string | undefined,
  typedLine = -1,
  isPainting = () => true,
): Promise<number> {
  const prompt = withBackslashes(`PS ${cwd}> `);
  const findRows = () => {
    const { cursorLine, columns } = screen;
    let text = screen.textBeforeCursor;
    for (let rows = 1; rows <= MAX_ROWS && cursorLine - rows >= typedLine; rows++) {
      if (withBackslashes(text) === prompt) return rows;
      text = screen.textBetween(cursorLine - rows, cursorLine - rows).padEnd(columns) + text;
    }
    return 0;
  };
  const endMs = performance.now() + LIMIT_MS;
  // A prompt that somebody has changed is known by the silence behind it.
  const isStill = () => isPainting() && screen.cursorColumn > 0 && screen.quietMs >= PAINTED_MS;
  const isOver = () => isStill() || performance.now() > endMs;
  while (findRows() === 0 && !isOver()) await screen.until(() => findRows() > 0, PAINTED_MS);
  return findRows() || countWrappedRows(screen, screen.cursorLine);
}

/** How many rows a prompt of so many lines fills, the last of which fills so many. */
export function countPromptRows(screen: HeadlessScreen, promptLines: number, lastLineRows: number): number {
  let rows = lastLineRows;
  for (let line = 1; line < promptLines; line++) rows += countWrappedRows(screen, screen.cursorLine - rows);
  return rows;
}

function countWrappedRows(screen: HeadlessScreen, lastRow: number): number {
  let rows = 1;
  while (screen.isWrapped(lastRow - rows + 1)) rows++;
  return rows;
}

const withBackslashes = (path: string) => path.replaceAll('/', '\\');
