import type { Msg } from '@nats-io/transport-node';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { present } from '../../../../util/present.ts';
import { encode, type MessageHeaders, succeeds } from './NatsLink.ts';
import { NatsStores } from './NatsStores.ts';

const DEFAULT_REQUEST_TIMEOUT_MS = 5000;

/** What is published waits in memory until the server has read it; beyond this many characters it is dropped. */
const MAX_UNCONFIRMED_LENGTH = 32_000_000;
const CONFIRM_EVERY_LENGTH = 1_000_000;

/** The subjects by which nodes share the events of their triggers. */
const TriggerMesh = {
  termData: 'term.data',
  monitorSnapshot: 'monitor.snapshot',
  triggerFire: 'trigger.fire',
} as const;

type Handler = (payload: unknown, meta: { subject: string; headers?: MessageHeaders }) => unknown;

/** A node's place in the mesh: JSON messages under one prefix, and the events of triggers among them. */
export class NatsEventBus extends NatsStores {
  #publishedLength = 0;
  #askedLength = 0;
  #confirmedLength = 0;

  /** Sends at most once: while the server is away or lags far behind, the message is dropped. */
  publish(subject: string, payload: unknown, headers?: MessageHeaders): void {
    const { connection } = this;
    const isBacklogged = this.#publishedLength - this.#confirmedLength > MAX_UNCONFIRMED_LENGTH;
    if (!connection || !this.isReachable || isBacklogged) return;
    try {
      const body = encode(payload);
      connection.publish(this.qualify(subject), body, { headers: this.toHeaders(headers) });
      this.#publishedLength += body.length;
    } catch {
      // Too large, or the connection is just closing: nobody waits for this message.
    }
    const length = this.#publishedLength;
    if (length - this.#askedLength < CONFIRM_EVERY_LENGTH) return;
    this.#askedLength = length;
    // A connection that is lost takes its backlog along.
    void succeeds(() => connection.flush()).then(() => {
      this.#confirmedLength = Math.max(this.#confirmedLength, length);
    });
  }

  /** Answers a function that ends the subscription. A message that is no JSON, or whose handler fails, is skipped. */
  subscribe(subject: string, handler: Handler, queue?: string): () => void {
    return this.#listen(subject, queue, (message) => handler(message.json(), metaOf(message)));
  }

  async request(
    subject: string,
    payload: unknown,
    options: { timeout?: number; headers?: MessageHeaders } = {},
  ): Promise<unknown> {
    const { timeout = DEFAULT_REQUEST_TIMEOUT_MS, headers } = options;
    const reply = await this.requireConnection().request(this.qualify(subject), encode(payload), {
      timeout,
      headers: this.toHeaders(headers),
    });
    return reply.json();
  }

  /** Replies to one request after the other; one whose handler fails gets no reply. */
  respond(subject: string, handler: Handler, queue?: string): () => void {
    const turns = new TurnQueue();
    return this.#listen(subject, queue, (message) =>
      turns.run(async () => message.respond(encode(await handler(message.json(), metaOf(message))))),
    );
  }

  publishTermData(event: { host: string; data: string }): void {
    this.publish(TriggerMesh.termData, event);
  }

  publishMonitorSnapshot(event: { host: string; metrics: object }): void {
    this.publish(TriggerMesh.monitorSnapshot, event);
  }

  publishTriggerFire(event: { triggerId?: string; reason?: string }): void {
    this.publish(TriggerMesh.triggerFire, event);
  }

  onTermData(handler: Handler): Promise<void> {
    return this.#onEvent(TriggerMesh.termData, handler);
  }

  onMonitorSnapshot(handler: Handler): Promise<void> {
    return this.#onEvent(TriggerMesh.monitorSnapshot, handler);
  }

  onTriggerFire(handler: Handler): Promise<void> {
    return this.#onEvent(TriggerMesh.triggerFire, handler);
  }

  /** Resolves when the server knows of the subscription. */
  async #onEvent(subject: string, handler: Handler): Promise<void> {
    this.subscribe(subject, handler);
    await this.connection?.flush();
  }

  #listen(subject: string, queue: string | undefined, take: (message: Msg) => unknown): () => void {
    const subscription = this.connection?.subscribe(this.qualify(subject), {
      queue: queue || this.options.queue || undefined,
      callback(error, message) {
        if (!error) void succeeds(() => take(message));
      },
    });
    return () => subscription?.unsubscribe();
  }
}

function metaOf({ subject, headers }: Msg): Parameters<Handler>[1] {
  const names = headers?.keys() ?? [];
  const given =
    names.length > 0 ? Object.fromEntries(names.map((name) => [name, headers!.get(name)])) : undefined;
  return present({ subject, headers: given });
}
