import { insidesOf } from './emulatorInsides.ts';

const BRACKETED_PASTE_MODE = 2004;

interface Marker {
  line: number;
  dispose(): void;
}

interface Emulator {
  cols: number;
  rows: number;
  buffer: {
    active: {
      type: 'normal' | 'alternate';
      baseY: number;
      cursorX: number;
      cursorY: number;
      getLine(
        row: number,
      ): { isWrapped: boolean; translateToString(trimRight: boolean, start: number): string } | undefined;
    };
  };
  parser: {
    registerCsiHandler(
      id: { prefix?: string; final: string },
      handler: (params: (number | number[])[]) => boolean,
    ): unknown;
  };
  registerMarker(): Marker | undefined;
  resize(cols: number, rows: number): void;
  write(text: string): void;
}

/**
 * Keeps output without a line end, such as a token, from the prompt that follows it in the same line. At each new size
 * bash clears as many rows as its prompt would take alone, and the emulator cuts what no longer fits into the cursor's
 * line. So the prompt gets a line of its own first. Answers the function that gives it one.
 */
export function separatePrompt(emulator: Emulator): () => void {
  const { parser } = emulator;
  let prompt: { row: Marker | undefined; column: number } | undefined;
  /** Whether the shell begins its prompt on a line that it has cleared, and so needs no help. */
  let isOnClearedLine = false;

  const forget = () => {
    prompt?.row?.dispose();
    prompt = undefined;
  };
  parser.registerCsiHandler({ final: 'J' }, ([extent]) => {
    isOnClearedLine ||= extent === 0 && emulator.buffer.active.cursorX === 0;
    return false;
  });
  // The line editor of bash switches the mode on just before its prompt, and off when it has the line.
  parser.registerCsiHandler({ prefix: '?', final: 'h' }, (modes) => {
    if (modes.length > 1 || modes[0] !== BRACKETED_PASTE_MODE) return false;
    forget();
    const { type, cursorX } = emulator.buffer.active;
    if (type === 'normal' && cursorX > 0 && !isOnClearedLine)
      prompt = { row: emulator.registerMarker(), column: cursorX };
    return false;
  });
  parser.registerCsiHandler({ prefix: '?', final: 'l' }, (modes) => {
    if (modes.includes(BRACKETED_PASTE_MODE)) {
      forget();
      isOnClearedLine = false;
    }
    return false;
  });

  const separate = () => {
    if (prompt?.row) moveToNextLine(emulator, prompt.row.line, prompt.column);
    forget();
  };
  const resize = emulator.resize.bind(emulator);
  emulator.resize = (cols, rows) => {
    if (cols !== emulator.cols || rows !== emulator.rows) separate();
    resize(cols, rows);
  };
  return separate;
}

/** Moves what stands between a cell and the end of the cursor's line to a line of its own, and the cursor with it. */
function moveToNextLine(emulator: Emulator, row: number, column: number): void {
  const { cols } = emulator;
  const { active: buffer } = emulator.buffer;
  const { type, baseY, cursorX, cursorY } = buffer;
  const cursorRow = baseY + cursorY;
  if (type !== 'normal' || row < baseY) return;
  for (let next = row + 1; next <= cursorRow; next++) if (!buffer.getLine(next)?.isWrapped) return;

  let end = row;
  let text = '';
  for (let start = column; ; start = 0) {
    const isLast = !buffer.getLine(end + 1)?.isWrapped;
    text += buffer.getLine(end)?.translateToString(isLast, start) ?? '';
    if (isLast) break;
    end++;
  }
  const offset = (cursorRow - row) * cols + cursorX - column;
  text = text.padEnd(offset);

  const write = (output: string) => {
    // Parsed at once, as after a key press.
    insidesOf(emulator)._writeBuffer.handleUserInput();
    emulator.write(output);
  };
  const goTo = (y: number, x: number) => `\x1b[${y - buffer.baseY + 1};${x + 1}H`;
  const clearing = `${column < cols ? '\x1b[K' : ''}${'\r\n\x1b[K'.repeat(Math.max(1, end - row))}`;
  write(goTo(row, Math.min(column, cols - 1)) + clearing);
  write(goTo(buffer.baseY + buffer.cursorY - Math.max(0, end - row - 1), 0) + text);
  const first = buffer.baseY + buffer.cursorY - Math.floor(Math.max(0, text.length - 1) / cols);
  if (offset < text.length) write(goTo(first + Math.floor(offset / cols), offset % cols));
}
