import { readCommand } from '../../../command-lines/readCommand.ts';
import { PRINTED } from '../../../command-lines/unquote.ts';

const LEADING_PROGRAM = /^(?:\S*\/)?(?:ssh|mosh|su)$/;

/** Whether a command leads to another machine or account and reads lines there, as `ssh db` does and `ssh db uptime` does not. */
export function leadsAway(command: readonly string[]): boolean {
  if (!LEADING_PROGRAM.test(command[0] ?? '')) return false;
  const [reading] = readCommand(command);
  // With -N, ssh only keeps a tunnel open.
  return reading!.inner[0]?.run === PRINTED && !reading!.options.includes('N');
}
