import type {
  JetStreamClient,
  JetStreamManager,
  PurgeOpts,
  StreamConfig,
  StreamInfo,
} from '@nats-io/jetstream';
import type { KV, KvEntry, Kvm } from '@nats-io/kv';
import type { NatsConnection } from '@nats-io/transport-node';
import { logger } from '@tovrel/shared/util/logger.ts';
import { present } from '../../../../util/present.ts';
import { encode, type MessageHeaders, NatsLink, succeeds } from './NatsLink.ts';

const log = logger('nats');

const DEFAULT_FETCH_BATCH = 10;
const DEFAULT_FETCH_WAIT_MS = 2000;

interface StreamDefinition extends Partial<Pick<StreamConfig, 'retention' | 'storage'>> {
  name: string;
  subjects: string[];
  /** Nanoseconds, as is `duplicates`. */
  maxAge?: number;
  duplicates?: number;
}

/** The streams and key-value buckets of the mesh. Everything here fails without a connection. */
export class NatsStores extends NatsLink {
  readonly #streams = this.#perConnection(
    async (connection): Promise<JetStreamClient> =>
      (await import('@nats-io/jetstream')).jetstream(connection),
  );
  readonly #manager = this.#perConnection(
    async (connection): Promise<JetStreamManager> =>
      (await import('@nats-io/jetstream')).jetstreamManager(connection, { checkAPI: false }),
  );
  readonly #buckets = this.#perConnection(
    async (connection): Promise<Kvm> => new (await import('@nats-io/kv')).Kvm(connection),
  );

  async streamAdd({ maxAge, duplicates, ...stream }: StreamDefinition): Promise<StreamInfo> {
    return (await this.#manager()).streams.add(
      present({ ...stream, max_age: maxAge, duplicate_window: duplicates }),
    );
  }

  async streamInfo(name: string): Promise<StreamInfo> {
    return (await this.#manager()).streams.info(name);
  }

  async streamList(subject?: string): Promise<StreamInfo[]> {
    return Array.fromAsync((await this.#manager()).streams.list(subject));
  }

  async streamPurge(name: string, options?: PurgeOpts) {
    return (await this.#manager()).streams.purge(name, options);
  }

  async streamDelete(name: string): Promise<boolean> {
    return (await this.#manager()).streams.delete(name);
  }

  /** Resolves when the stream has the message; one with the `msgId` of an earlier one is a duplicate. */
  async jsPublish(
    subject: string,
    payload: unknown,
    { msgId, timeout, headers }: { msgId?: string; timeout?: number; headers?: MessageHeaders } = {},
  ) {
    const streams = await this.#streams();
    const options = present({ msgID: msgId, timeout, headers: this.toHeaders(headers) });
    const { stream, seq, duplicate } = await streams.publish(this.qualify(subject), encode(payload), options);
    return { stream, seq, duplicate };
  }

  /** Hands over one message after the other and acknowledges those that were dealt with; answers a function that stops. */
  async jsConsume(
    stream: string,
    handler: (payload: unknown, meta: { subject: string; seq: number }) => unknown,
    { durable, batch }: { durable?: string; batch?: number } = {},
  ): Promise<() => void> {
    const consumer = await (await this.#streams()).consumers.get(stream, durable);
    const messages = await consumer.consume(present({ max_messages: batch }));
    let isStopped = false;
    const consume = async () => {
      for await (const message of messages) {
        if (isStopped) return;
        const { subject, seq } = message;
        if (await succeeds(() => handler(message.json(), { subject, seq }))) message.ack();
        else message.nak();
      }
    };
    log.inBackground(`Consuming ${stream}`, consume());
    return () => {
      isStopped = true;
      messages.stop();
    };
  }

  /** One batch; a message that is no JSON stays unacknowledged. */
  async jsFetch(
    stream: string,
    options: { durable?: string; batch?: number; expires?: number } = {},
  ): Promise<{ payload: unknown; subject: string }[]> {
    const { durable, batch = DEFAULT_FETCH_BATCH, expires = DEFAULT_FETCH_WAIT_MS } = options;
    const consumer = await (await this.#streams()).consumers.get(stream, durable);
    const fetched: { payload: unknown; subject: string }[] = [];
    for await (const message of await consumer.fetch({ max_messages: batch, expires })) {
      if (await succeeds(() => fetched.push({ payload: message.json(), subject: message.subject })))
        message.ack();
    }
    return fetched;
  }

  async kvCreateBucket(
    bucket: string,
    options: { history?: number; ttl?: number; description?: string } = {},
  ): Promise<KV> {
    return (await this.#buckets()).create(bucket, options);
  }

  /** Answers the revision. */
  async kvPut(bucket: string, key: string, value: unknown): Promise<number> {
    return (await this.#bucket(bucket)).put(key, encode(value));
  }

  async kvGet(bucket: string, key: string): Promise<{ value: unknown; revision: number } | null> {
    const entry = await (await this.#bucket(bucket)).get(key);
    if (entry?.operation !== 'PUT') return null;
    return Promise.try(() => ({ value: entry.json(), revision: entry.revision })).catch(() => null);
  }

  async kvDelete(bucket: string, key: string): Promise<void> {
    return (await this.#bucket(bucket)).delete(key);
  }

  async kvKeys(bucket: string, filter?: string): Promise<string[]> {
    return Array.fromAsync(await (await this.#bucket(bucket)).keys(filter));
  }

  /** Tells of each change of one key or of the whole bucket; answers a function that stops. */
  async kvWatch(
    bucket: string,
    handler: (change: Pick<KvEntry, 'key' | 'operation'> & { value?: unknown }) => unknown,
    options: { key?: string } = {},
  ): Promise<() => void> {
    const entries = await (await this.#bucket(bucket)).watch(present(options));
    const watch = async () => {
      for await (const entry of entries) {
        const { key, operation } = entry;
        void succeeds(() => handler({ key, operation, ...(operation === 'PUT' && { value: entry.json() }) }));
      }
    };
    log.inBackground(`Watching ${bucket}`, watch());
    return () => entries.stop();
  }

  async #bucket(name: string): Promise<KV> {
    return (await this.#buckets()).open(name);
  }

  /** A client that is made at its first use and kept as long as its connection. */
  #perConnection<Client>(create: (connection: NatsConnection) => Promise<Client>): () => Promise<Client> {
    const clients = new WeakMap<NatsConnection, Promise<Client>>();
    return () => {
      const connection = this.requireConnection();
      const client = clients.get(connection) ?? create(connection);
      clients.set(connection, client);
      return client;
    };
  }
}
