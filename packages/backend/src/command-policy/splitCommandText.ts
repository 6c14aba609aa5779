import type { CommandPolicyEntry } from './CommandPolicyEntry.ts';

/** What can start another command inside a piece, be it quoted or not. */
const HIDDEN_COMMAND = /[|&`]|\$\(|[<>]\(/;

/** Splits a command line by its text alone, for when no syntax tree can be had; quoted separators split too. */
export function splitCommandText(command: string): CommandPolicyEntry[] {
  return command
    .split(/&&|\|\||;|\n/)
    .map((piece) => piece.trim())
    .filter((piece) => piece !== '')
    .map((piece) => ({
      patterns: [...new Set([piece, piece.split(/\s/, 1)[0]!])],
      ...(HIDDEN_COMMAND.test(piece) && { uncertain: true }),
    }));
}
