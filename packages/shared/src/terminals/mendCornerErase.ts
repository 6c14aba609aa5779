import { insidesOf } from './emulatorInsides.ts';

interface Emulator {
  cols: number;
  rows: number;
  buffer: { active: { cursorX: number; cursorY: number } };
}

const UP_TO_CURSOR = 1;
const WHOLE_SCREEN = 2;

/**
 * An emulator that erases up to the end of a line goes on to the next one, and fails for good when there is none yet.
 * From the last cell of the screen it has the whole of it to erase, which it does without looking further.
 */
export function mendCornerErase(emulator: Emulator): void {
  const core = insidesOf(emulator);
  for (const prefix of ['', '?']) {
    core.registerCsiHandler({ prefix, final: 'J' }, ({ params }) => {
      const { cursorX, cursorY } = emulator.buffer.active;
      const isInCorner = cursorY === emulator.rows - 1 && cursorX >= emulator.cols - 1;
      if (isInCorner && params[0] === UP_TO_CURSOR) params[0] = WHOLE_SCREEN;
      return false;
    });
  }
}
