import type { Client, SFTPWrapper } from 'ssh2';
import { withTimeLimit } from '../../../util/async/withTimeLimit.ts';
import { NO_ANSWER } from './AnswerWatch.ts';
import { openSftpChannel, type SharedSftp } from './SharedSftp.ts';

/** Servers allow ten sessions a connection by default; the shell, the file panel and probes need theirs. */
const MAX_CHANNELS = 5;

/** A busy line delays the answer, but a server may also never give one. */
const OPENING_LIMIT_MS = 30_000;

/** How long a channel waits for the next copy: many small files must not open one each. */
const IDLE_LIMIT_MS = 5000;

/** A channel that serves one copy alone until it is given back. */
export interface DedicatedChannel {
  sftp: SFTPWrapper;
  /** One whose copy did not end well is closed, with whatever is still under way on it. */
  giveBack(isSound: boolean): void;
}

/** The SFTP channels on which whole files are copied, each lent to one copy at a time. */
export class TransferChannels {
  readonly #shared: SharedSftp;
  readonly #idle = new Map<SFTPWrapper, NodeJS.Timeout>();
  readonly #waiting: (() => void)[] = [];
  #lent = 0;

  constructor(shared: SharedSftp) {
    this.#shared = shared;
  }

  async lend(client: Client): Promise<DedicatedChannel> {
    if (this.#lent < MAX_CHANNELS) this.#lent++;
    else await new Promise<void>((resolve) => this.#waiting.push(resolve));
    try {
      const sftp = this.#takeIdle() ?? (await this.#open(client));
      return { sftp, giveBack: (isSound) => this.#giveBack(sftp, isSound) };
    } catch (error) {
      this.#passOn();
      // Where a server allows only two or three sessions, copies go along with the other file operations.
      if (this.#shared.channel) return { sftp: this.#shared.channel, giveBack: () => {} };
      throw error;
    }
  }

  async #open(client: Client): Promise<SFTPWrapper> {
    const opening = openSftpChannel(client, 'Failed to open dedicated SFTP channel.');
    const channel = await withTimeLimit(opening, OPENING_LIMIT_MS, NO_ANSWER).catch((error) => {
      opening.then(
        (late) => late.end(),
        () => {},
      );
      throw error;
    });
    return channel.once('close', () => this.#forgetIdle(channel));
  }

  #takeIdle(): SFTPWrapper | undefined {
    const [channel] = this.#idle.keys();
    if (channel) this.#forgetIdle(channel);
    return channel;
  }

  #giveBack(channel: SFTPWrapper, isSound: boolean): void {
    if (isSound) {
      const timer = setTimeout(() => {
        this.#forgetIdle(channel);
        channel.end();
      }, IDLE_LIMIT_MS);
      this.#idle.set(channel, timer.unref());
    } else {
      channel.end();
    }
    this.#passOn();
  }

  #forgetIdle(channel: SFTPWrapper): void {
    clearTimeout(this.#idle.get(channel));
    this.#idle.delete(channel);
  }

  #passOn(): void {
    const next = this.#waiting.shift();
    if (next) next();
    else this.#lent--;
  }
}
