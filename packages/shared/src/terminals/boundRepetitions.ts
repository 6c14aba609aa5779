import { insidesOf } from './emulatorInsides.ts';

interface Emulator {
  cols: number;
  rows: number;
  buffer: {
    active: {
      baseY: number;
      cursorY: number;
      getLine(index: number): { translateToString(): string } | undefined;
    };
  };
}

/**
 * An emulator does what some sequences ask for as often as they say, be it two thousand million times: a dozen bytes in
 * a log file would stop every tab for hours. More often than the screen has room for, it changes nothing in sight.
 */
export function boundRepetitions(emulator: Emulator): void {
  const core = insidesOf(emulator);
  const bound = (finals: string, getLimit: () => number) => {
    for (const final of finals) {
      core.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0]!, getLimit());
        return false;
      });
    }
  };
  // Insert, delete and scroll lines; go to the next or the last tab stop; repeat a character.
  bound('LMST', () => emulator.rows);
  bound('IZ', () => emulator.cols);
  bound('b', () => Math.ceil((emulator.rows * emulator.cols) / meanCharacterLength(emulator)));
}

/** In the cursor's line. One character may carry thousands of accents, which are all repeated with it. */
function meanCharacterLength({ cols, buffer }: Emulator): number {
  const { active } = buffer;
  const text = active.getLine(active.baseY + active.cursorY)?.translateToString() ?? '';
  return Math.max(1, text.length / cols);
}
