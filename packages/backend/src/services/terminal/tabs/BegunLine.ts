import { TERMINAL_REPLY } from '../commands/CommandLine.ts';

/** What is kept of a line that somebody types, in UTF-16 code units. */
const MAX_LENGTH = 100_000;
const PASTE_MARK = /\x1b\[20[01]~/g;
const LINE_END = /[\r\n\x03]/;

/** The part of a tab's line that has been typed but not sent off, by whomever. */
export interface BegunLine {
  /** All keys, also those that change the line; a NUL in front stands for a part that was too long to keep. */
  keys: string;
  /** Whether it goes on with a command of which the shell has other lines already. */
  isContinued: boolean;
}

/** The keys of the line after further input. */
export function typeOn(keys: string, input: string): string {
  const typed = keys + input.replace(TERMINAL_REPLY, '').replace(PASTE_MARK, '');
  const line = typed.split(LINE_END).at(-1)!;
  return line.length > MAX_LENGTH ? `\0${line.slice(-MAX_LENGTH)}` : line;
}
