import { setTimeout as sleep } from 'node:timers/promises';
import type { CommandTrackingToken, CommandTrackingUpdate, TerminalBackend } from '../TerminalBackend.ts';
import { type CommandOutput, wholeOutput } from './commandOutput.ts';

const POLL_INTERVAL_MS = 250;
/** So many failed polls in a row mean that the channel is lost. */
const MAX_CONSECUTIVE_ERRORS = 8;

const COMMAND_TRACKING_FAILURE_MESSAGE =
  '[Korvash] Hidden command-tracking channel failed; the command may still be running in the terminal.';

/**
 * Follows a command through its backend's hidden channel. Answers its completion, "lost" when the channel fails, or
 * nothing when the command has ended in another way.
 */
export async function followCommand(
  backend: TerminalBackend,
  ptyId: string,
  token: CommandTrackingToken,
  ended: AbortSignal,
): Promise<CommandTrackingUpdate | 'lost' | undefined> {
  let errors = 0;
  while (!ended.aborted) {
    try {
      const update = await backend.pollCommandTracking?.(ptyId, token);
      if (update) return update;
      errors = 0;
    } catch {
      if (++errors >= MAX_CONSECUTIVE_ERRORS) return 'lost';
    }
    await sleep(POLL_INTERVAL_MS, undefined, { signal: ended, ref: false }).catch(() => {});
  }
  return undefined;
}

/** The output of a command whose hidden channel is lost. */
export function withTrackingFailure(output: string): CommandOutput {
  return wholeOutput([output, COMMAND_TRACKING_FAILURE_MESSAGE].filter(Boolean).join('\n\n'));
}
