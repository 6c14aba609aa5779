const SGR_COLORS = { step: 36, success: 32, warning: 33, failure: 31 } as const;

const SYMBOLS = { step: '▹', success: '✔', warning: '⚠', failure: '✘' } as const;

export type StatusKind = keyof typeof SYMBOLS;

/** Clears the screen and puts the cursor into its upper left corner. */
export const CLEAR_SCREEN = '\x1b[2J\x1b[H';

const RESET = '\x1b[0m';

/** A line in which a session reports its progress in the tab's own output. */
export function statusLine(kind: StatusKind, text: string): string {
  return `${head(kind)}${text}${RESET}\r\n`;
}

/** The texts of the failures that a session has reported in this output. */
export function readFailures(output: string): string[] {
  const reports = output.split(head('failure')).slice(1);
  return reports.map((report) => report.split(RESET, 1)[0]!);
}

function head(kind: StatusKind): string {
  return `\x1b[${SGR_COLORS[kind]}m${SYMBOLS[kind]} `;
}
