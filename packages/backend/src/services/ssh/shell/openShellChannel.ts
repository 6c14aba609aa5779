import type { Client, ClientChannel } from 'ssh2';
import type { TerminalSize } from '../../terminal/tabs/terminalRuntimeConfig.ts';

/** IUTF8 is on: without it Backspace takes half a letter from programs that read whole lines. ssh2 has no name for it. */
const LINE_MODES = Buffer.from([42, 0, 0, 0, 1, 0]);

const ENVIRONMENT = { LC_ALL: 'en_US.UTF-8', LANG: 'en_US.UTF-8' };

export interface ShellOptions {
  termType: string;
  size: TerminalSize;
  /** For devices that leave a request for variables unanswered, which would hold the shell back. */
  withoutEnvironment: boolean;
}

/** Opens a session channel with a terminal and the user's login shell. */
export function openShellChannel(client: Client, options: ShellOptions): Promise<ClientChannel> {
  const { termType, size, withoutEnvironment } = options;
  return new Promise((resolve, reject) => {
    const done = (error: Error | undefined, channel: ClientChannel) =>
      error ? reject(error) : resolve(channel);
    const isPrepared = !withoutEnvironment && requestWithShell(client, options);
    client.shell(isPrepared ? false : { term: termType, ...size, width: 0, height: 0 }, done);
  });
}

/** Opens a session channel with a terminal and that command in the place of the login shell. */
export function openCommandChannel(
  client: Client,
  command: string,
  { termType, size }: Pick<ShellOptions, 'termType' | 'size'>,
): Promise<ClientChannel> {
  return new Promise((resolve, reject) => {
    client.exec(command, { pty: { term: termType, ...size, width: 0, height: 0 } }, (error, channel) =>
      error ? reject(error) : resolve(channel),
    );
  });
}

/** The part of ssh2's protocol layer that sends the requests of a session channel. */
interface ChannelRequests {
  pty(
    channel: number,
    rows: number,
    cols: number,
    height: number,
    width: number,
    term: string,
    modes: Buffer,
    wantReply: boolean,
  ): void;
  env(channel: number, name: string, value: string, wantReply: boolean): void;
  shell(channel: number, wantReply: boolean): void;
}

/**
 * Lets the requests for a terminal and for variables go out together with the one for the shell. ssh2 offers only to
 * wait for an answer to each, which costs as many round trips, and to give the shell up where a server refuses a
 * variable, as many do. Answers false when the library has changed.
 */
function requestWithShell(client: Client, { termType, size }: ShellOptions): boolean {
  const requests: Partial<ChannelRequests> | undefined = Reflect.get(client, '_protocol');
  const { pty, env, shell } = requests ?? {};
  if (!requests || !pty || !env || !shell) return false;
  requests.shell = (channel, wantReply) => {
    delete requests.shell;
    pty.call(requests, channel, size.rows, size.cols, 0, 0, termType, LINE_MODES, false);
    for (const [name, value] of Object.entries(ENVIRONMENT)) env.call(requests, channel, name, value, false);
    shell.call(requests, channel, wantReply);
  };
  return true;
}
