const LETTERS = [
  ' _____                            _ ',
  '|_   _|  ___  __   __ _ __   ___ | |',
  "  | |   / _ \\ \\ \\ / /| '__| / _ \\| |",
  '  | |  | (_) | \\ V / | |   |  __/| |',
  '  |_|   \\___/   \\_/  |_|    \\___||_|',
];

const BANNER = ['', `\x1b[36m${LETTERS[0]}`, ...LETTERS.slice(1), `${' '.repeat(36)}\x1b[0m`, ''].join(
  '\r\n',
);

const HEIGHT = BANNER.split('\n').length - 1;

/** In a smaller tab its lines would wrap, or drive the prompt out. */
export const BANNER_SIZE = { cols: Math.max(...LETTERS.map((line) => line.length)), rows: HEIGHT + 2 };

/** Greets the user in the first local tab. A prompt that stands there already moves below the greeting, as it is. */
export function bannerAbove(cursorColumn: number): string {
  if (cursorColumn === 0) return BANNER;
  const makeRoom = `${'\n'.repeat(HEIGHT)}\x1b[${HEIGHT}A\r\x1b[${HEIGHT}L`;
  return `${makeRoom}${BANNER}\x1b[${cursorColumn + 1}G`;
}
