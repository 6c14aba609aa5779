import { insidesOf, type LineInsides } from '@tovrel/shared/terminals/emulatorInsides.ts';
import type { Terminal } from '@xterm/xterm';

const EMOJI = /\p{RGI_Emoji}/gv;

const ZERO_WIDTH_JOINER = 0x200d;
/** The other letters of flags, the skin tones and most emoji come behind it. */
const FIRST_LETTER_OF_FLAGS = 0x1f1e6;

/**
 * Has an opened emulator draw flags, families and other emoji of several characters as one. Otherwise a graphics processor
 * gets each character by itself, and the plain renderer moves the text behind them to the left.
 */
export function joinEmoji(term: Terminal): void {
  const { _characterJoinerService: joiner, buffers } = insidesOf(term);
  // The public way to join characters takes the text of each line apart at every frame, whether it has emoji or not.
  joiner.getJoinedCharacters = (row) => {
    const line = buffers.active.lines.get(row);
    return line && mayHaveJoined(line) ? findJoined(line) : [];
  };
}

function mayHaveJoined(line: LineInsides): boolean {
  for (let column = 0; column < line.length; column++) {
    const code = line.getCodePoint(column);
    if (code === ZERO_WIDTH_JOINER || code >= FIRST_LETTER_OF_FLAGS) return true;
  }
  return false;
}

function findJoined(line: LineInsides): [number, number][] {
  const columns: number[] = [];
  const text = line.translateToString(true, 0, line.length, columns);
  const joined: [number, number][] = [];
  for (const { 0: emoji, index } of text.matchAll(EMOJI)) {
    const end = index + emoji.length;
    // What shares a cell is drawn as one anyway.
    if (columns[index] !== columns[end - 1]) joined.push([columns[index]!, columns[end]!]);
  }
  return joined;
}
