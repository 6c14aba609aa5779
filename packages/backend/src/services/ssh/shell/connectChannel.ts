import { constants } from 'node:os';
import { StringDecoder } from 'node:string_decoder';
import type { ClientChannel } from 'ssh2';
import type { SshSession } from '../SshSession.ts';

/** Makes the channel the session's shell: `receive` gets what it prints, and the session ends with it. */
export function connectChannel(
  session: SshSession,
  channel: ClientChannel,
  receive: (text: string) => void,
): void {
  for (const stream of [channel, channel.stderr]) {
    // A character may be cut in two by the packets, in each stream on its own.
    const decoder = new StringDecoder('utf8');
    stream.on('data', (chunk: Buffer) => receive(decoder.write(chunk)));
  }
  channel.on('error', () => {});
  channel.on('close', (code?: number | null, signal?: string) => {
    const signalNumber = constants.signals[signal as NodeJS.Signals];
    const hasTurnedAway = session.initializationState === 'initializing' && typeof code === 'number';
    const end = session.isDevice || hasTurnedAway ? 'over' : undefined;
    session.end(code ?? 0, code ?? (signalNumber ? 128 + signalNumber : -1), end);
  });
  session.attachChannel(channel);
}
