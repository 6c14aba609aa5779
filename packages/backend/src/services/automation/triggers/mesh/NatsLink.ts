import type { NatsConnection, Status } from '@nats-io/transport-node';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import {
  type NatsBusOptions,
  type NatsLibrary,
  toConnectionOptions,
  withoutCredentials,
} from './natsOptions.ts';

const log = logger('nats');

const DEFAULT_PREFIX = 'tovrel';

export type MessageHeaders = Record<string, string>;

/** The one connection of a node to its NATS servers. The client library is loaded with the first attempt. */
export class NatsLink {
  protected readonly options: NatsBusOptions;
  /** False while the client is trying to get its connection back. */
  protected isReachable = false;
  readonly #newConnections = new Listeners();
  #library: NatsLibrary | undefined;
  #connection: NatsConnection | undefined;
  #attempt: Promise<void> | undefined;

  constructor(options: NatsBusOptions) {
    this.options = options;
  }

  get connection(): NatsConnection | undefined {
    return this.#connection?.isClosed() ? undefined : this.#connection;
  }

  get connected(): boolean {
    return this.connection !== undefined;
  }

  /** Called for each new connection, which has no subscriptions yet; one that the client got back has kept its own. */
  onConnected(listener: () => void): () => void {
    return this.#newConnections.add(listener);
  }

  /** All callers share the attempt that is under way; after a failure the next call tries again. */
  async connect(): Promise<void> {
    if (this.connected) return;
    this.#attempt ??= this.#open().finally(() => {
      this.#attempt = undefined;
    });
    return this.#attempt;
  }

  /** Ends every subscription, consumption and watch, after what was published has gone out. */
  async close(): Promise<void> {
    const connection = this.connection;
    this.#connection = undefined;
    // Draining waits for the server, which may be gone.
    if (this.isReachable) await connection?.drain().catch(() => {});
    await connection?.close();
  }

  async #open(): Promise<void> {
    this.#library ??= await import('@nats-io/transport-node');
    const { connect = this.#library.connect, servers } = this.options;
    const connection = await connect(toConnectionOptions(this.#library, this.options));
    if (connection.isClosed()) throw new Error('NATS connection closed immediately after connect');
    this.#connection = connection;
    this.isReachable = true;
    log.inBackground('Following the status', this.#followStatus(connection));
    this.#log(`connected to ${withoutCredentials(servers)}`);
    this.#newConnections.notify();
  }

  async #followStatus(connection: NatsConnection): Promise<void> {
    for await (const status of connection.status()) {
      log.attempt('A status callback', undefined, () => this.#report(status));
    }
  }

  #report(status: Status): void {
    const { onReconnect, onDisconnect, onError } = this.options;
    if (status.type === 'reconnect' || status.type === 'disconnect') {
      this.isReachable = status.type === 'reconnect';
      this.#log(`${status.type} ${withoutCredentials(status.server)}`);
      (this.isReachable ? onReconnect : onDisconnect)?.(status.server);
    } else if (status.type === 'error') onError?.(status.error);
    else if (status.type === 'ldm') this.#log('lame-duck mode');
  }

  #log(event: string): void {
    this.options.onLog?.(`[nats] ${event}`);
  }

  protected requireConnection(): NatsConnection {
    const { connection } = this;
    if (!connection) throw new Error('NATS not connected');
    return connection;
  }

  /** The subject under the mesh's prefix. */
  protected qualify(subject: string): string {
    const prefix = `${this.options.prefix || DEFAULT_PREFIX}.`;
    return subject.startsWith(prefix) ? subject : prefix + subject;
  }

  protected toHeaders(given: MessageHeaders | undefined) {
    if (!given) return undefined;
    const headers = this.#library?.headers();
    for (const [name, value] of Object.entries(given)) headers?.set(name, value);
    return headers;
  }
}

export function encode(payload: unknown): string {
  return JSON.stringify(payload ?? null);
}

/** Does the work for one message and answers whether that succeeded: no message may end its subscription. */
export function succeeds(work: () => unknown): Promise<boolean> {
  return Promise.try(work).then(
    () => true,
    () => false,
  );
}
