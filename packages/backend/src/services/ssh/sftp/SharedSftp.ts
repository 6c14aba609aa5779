import { EventEmitter } from 'node:events';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { Client, SFTPWrapper } from 'ssh2';
import { withTimeLimit } from '../../../util/async/withTimeLimit.ts';
import { AnswerWatch, type HungQuestions, NO_ANSWER } from './AnswerWatch.ts';

/** How the library reads a text that stands where a packet should begin. */
const TEXT_AS_LENGTH = /^Packet length \d+ exceeds/;
const NOISY_START =
  'The start files of its shell print something, which SFTP cannot read. Let them do so only in interactive shells';

/** Opens one more SFTP channel on a connection. */
export function openSftpChannel(client: Client, failure: string): Promise<SFTPWrapper> {
  return new Promise((resolve, reject) => {
    client.sftp((error, channel) => {
      if (error) ignoreFurtherErrors(client);
      if (error && TEXT_AS_LENGTH.test(error.message))
        return reject(new Error(NOISY_START, { cause: error }));
      if (!channel) return reject(error ?? new Error(failure));
      // A broken answer fails the requests under way; as an event it would end the process.
      channel.on('error', () => {});
      resolve(channel);
    });
  });
}

/**
 * The library stops listening to a channel that begins with anything but an answer, and then ends the whole connection over
 * whatever else comes there.
 */
function ignoreFurtherErrors(client: Client): void {
  const channels: ChannelList | undefined = Reflect.get(client, '_chanMgr');
  channels?.iterate((_id, channel) => {
    if (channel instanceof EventEmitter) channel.on('error', () => {});
  });
}

/** What the library knows of the channels of one connection. */
interface ChannelList {
  iterate(visit: (id: number, channel: unknown) => void): void;
}

interface SftpServer {
  client: Client;
  openingLimitMs: number;
}

/** The one SFTP channel that all file operations of a session share. */
export class SharedSftp {
  readonly opened = new Listeners<[SFTPWrapper]>();
  readonly #sessionId: string;
  readonly #hung: HungQuestions = new Set();
  #opening: Promise<SFTPWrapper> | undefined;
  #server: SftpServer | undefined;
  #channel: SFTPWrapper | undefined;
  #failure: string | undefined;
  #hasServed = false;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  /** Why the channel could not be opened. */
  get failure(): string | undefined {
    return this.#failure;
  }

  /** The channel while it is open. */
  get channel(): SFTPWrapper | undefined {
    return this.#channel;
  }

  /** Opens the channel on an authenticated connection, or waits for its opening. */
  initialize(client: Client, openingLimitMs: number): Promise<SFTPWrapper> {
    this.#server = { client, openingLimitMs };
    return this.#whenOpen(this.#server);
  }

  #whenOpen(server: SftpServer): Promise<SFTPWrapper> {
    this.#opening ??= this.#open(server);
    return this.#opening;
  }

  /** A server that has not answered within the limit counts as one without files, until it does. */
  async #open({ client, openingLimitMs }: SftpServer): Promise<SFTPWrapper> {
    const opened = openSftpChannel(client, 'Failed to initialize SFTP').then((channel) =>
      this.#take(channel),
    );
    // One that has served files refuses a channel only while all its sessions are taken.
    opened.catch(() => {
      if (this.#hasServed) this.#opening = undefined;
    });
    try {
      return await withTimeLimit(opened, openingLimitMs, NO_ANSWER);
    } catch (error) {
      this.#failure = messageOf(error);
      throw error;
    }
  }

  #take(channel: SFTPWrapper): SFTPWrapper {
    this.#failure = undefined;
    this.#hasServed = true;
    this.#opening = Promise.resolve(channel);
    this.#channel = channel;
    // A server may end the channel alone.
    channel.once('close', () => this.#leave(channel));
    AnswerWatch.start(channel, this.#hung, () => this.#leave(channel));
    this.opened.notify(channel);
    return channel;
  }

  /** The next file operation opens another channel. */
  #leave(channel: SFTPWrapper): void {
    if (this.#channel !== channel) return;
    this.#opening = undefined;
    this.#channel = undefined;
  }

  /** Asks a server that has refused the channel for no other one. */
  leave(): void {
    if (this.#failure !== undefined) this.#server = undefined;
  }

  /** The channel, or a failure that says why there is none. */
  async get(): Promise<SFTPWrapper> {
    if (!this.#server) throw new Error('This device has no files.');
    if (this.#failure === undefined || this.#hasServed) {
      const channel = await this.#whenOpen(this.#server).catch(() => undefined);
      if (channel) return channel;
    }
    throw new Error(`SFTP unavailable for session ${this.#sessionId}: ${this.#failure}`);
  }
}
