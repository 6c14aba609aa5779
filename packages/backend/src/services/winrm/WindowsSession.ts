import type { OutputPiece, RunOptions } from './RunLimit.ts';

/** How long a host may take to say what it is called. */
export const HOST_NAME_LIMIT_MS = 15_000;

export interface CommandOptions extends RunOptions {
  /** How many characters a line of the tab has. */
  width: number;
}

export interface CommandResult {
  stdout: string;
  stderr: string;
  exitCode: number;
}

/** What runs the commands of one tab on its host, one at a time, and shows them in the tab. */
export interface WindowsSession {
  /** The directory in which the next command runs, once known. */
  readonly cwd: string | undefined;
  /** What the tab says once it is connected. */
  readonly readyText: { protocol: string; mode: string };
  /** Proves that the host takes sessions from this user. */
  connect(): Promise<void>;
  run(command: string, options: CommandOptions): Promise<CommandResult>;
  /** Asks the host for its name, also while a command runs. */
  readHostName(): Promise<string>;
  /** Ends everything that is still open or running on the host; nothing can be run any more. */
  close(): void;
}

/**
 * The host has no terminal of its own, which would bring the cursor back to the left at each line end. One that comes in
 * two pieces does so twice, which nobody sees.
 */
function forTerminal(text: string): string {
  return text.replaceAll(/\r?\n/g, '\r\n');
}

/** How a tab shows its commands and what they print. */
export const transcript = {
  command: (command: string) => `\r\n\x1b[36m❯ ${forTerminal(command)}\x1b[0m\r\n`,
  output: ({ stream, text }: OutputPiece) =>
    stream === 'stdout' ? forTerminal(text) : `\x1b[33m${forTerminal(text)}\x1b[0m`,
  exit: (exitCode: number) => `\r\n\x1b[2m[exit ${exitCode}]\x1b[0m\r\n`,
};
