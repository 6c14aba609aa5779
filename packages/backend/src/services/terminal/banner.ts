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

/** In a narrower tab its lines would wrap. */
export const BANNER_COLS = Math.max(...LETTERS.map((line) => line.length));

/** Greets the user in the first local tab. A prompt that stands there already moves below the greeting. */
export function bannerAbove(prompt: string): string {
  return prompt ? `\r\x1b[K${BANNER}${prompt}` : BANNER;
}
