import { setTimeout as sleep } from 'node:timers/promises';
import type { ClientChannel } from 'ssh2';
import { stripTerminalControlSequences } from '../../terminal/output/outputText.ts';
import type { SshTiming } from '../sshTiming.ts';

const LOOK_INTERVAL_MS = 50;
/** By this a program takes the whole screen. */
export const ALTERNATE_SCREEN = '\x1b[?1049h';

/**
 * The line on which a new shell falls silent; empty where a program fills the screen. All that it has printed stays in the
 * channel, to be read later.
 */
export async function peekPrompt(
  channel: ClientChannel,
  { firstInjectionMs, shellInitRetryMs }: SshTiming,
): Promise<string> {
  let line = '';
  let length = 0;
  let silentSinceMs = performance.now();
  while (performance.now() - silentSinceMs < (line ? firstInjectionMs : shellInitRetryMs)) {
    await sleep(LOOK_INTERVAL_MS);
    if (channel.readableLength === length) continue;
    length = channel.readableLength;
    const printed: Buffer = channel.read(length);
    // In the same turn, or the channel could end before anybody listens.
    channel.unshift(printed);
    const text = printed.toString();
    line = text.includes(ALTERNATE_SCREEN) ? '' : stripTerminalControlSequences(text).split('\n').at(-1)!;
    silentSinceMs = performance.now();
  }
  return line;
}
