const LETTERS = [
  ' _____                            _ ',
  '|_   _|  ___  __   __ _ __   ___ | |',
  "  | |   / _ \\ \\ \\ / /| '__| / _ \\| |",
  '  | |  | (_) | \\ V / | |   |  __/| |',
  '  |_|   \\___/   \\_/  |_|    \\___||_|',
];

/** Greets the user in the first local tab. */
export const BANNER = ['', `\x1b[36m${LETTERS[0]}`, ...LETTERS.slice(1), `${' '.repeat(36)}\x1b[0m`, ''].join(
  '\r\n',
);
