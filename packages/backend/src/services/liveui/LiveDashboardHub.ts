import { asRecord } from '@tovrel/shared/util/plainObject.ts';

export interface LiveDashboardSubscriber {
  id: string;
  /** `{ host, sections }`, as the client sent it. */
  filter?: unknown;
  /** Must not wait for the client. */
  send(payload: object): void;
}

export interface LiveDashboardHubOptions<State> {
  getState(): State | Promise<State>;
  getSection?(state: State, name: string): unknown;
  /** Without it a filter's host has no effect. */
  scopeToHost?(state: State, host: string): State;
  /** Whether a newcomer gets the latest state at once; true when absent. */
  replayOnSubscribe?: boolean;
}

/** Sends the dashboard's state to every live client, each through its own filter. */
export class LiveDashboardHub<State extends object> {
  readonly #options: LiveDashboardHubOptions<State>;
  readonly #subscribers = new Map<string, LiveDashboardSubscriber>();
  #lastState: State | undefined;
  #pushes = 0;

  constructor(options: LiveDashboardHubOptions<State>) {
    if (typeof options.getState !== 'function') throw new Error('liveDashboardHub needs getState');
    this.#options = options;
  }

  /** Answers the function that unsubscribes. A failure leaves no subscriber behind. */
  async subscribe(subscriber: LiveDashboardSubscriber): Promise<() => boolean> {
    if (!subscriber?.id) throw new Error('subscriber needs an id');
    if (typeof subscriber.send !== 'function') throw new Error('subscriber needs a send function');
    const { id } = subscriber;
    this.#subscribers.set(id, subscriber);
    try {
      if (this.#options.replayOnSubscribe !== false) {
        this.#send(subscriber, this.#lastState ?? (await this.#options.getState()));
      }
    } catch (error) {
      if (this.#subscribers.get(id) === subscriber) this.unsubscribe(id);
      throw error;
    }
    return () => this.unsubscribe(id);
  }

  unsubscribe(id: string): boolean {
    return this.#subscribers.delete(id);
  }

  /** Builds the state and sends it; answers how many subscribers took it. */
  async publish(): Promise<number> {
    const state = await this.#options.getState();
    this.#lastState = state;
    this.#pushes++;
    let sent = 0;
    for (const subscriber of this.#subscribers.values()) {
      try {
        this.#send(subscriber, state);
        sent++;
      } catch {
        // It misses this state and may take the next one.
      }
    }
    return sent;
  }

  lastState(): State | undefined {
    return this.#lastState;
  }

  subscriberCount(): number {
    return this.#subscribers.size;
  }

  pushes(): number {
    return this.#pushes;
  }

  /** The state itself unless the filter narrows it, so that it is serialised once for all who take it whole. */
  applyFilter(state: State, filter?: unknown): object {
    const { scopeToHost, getSection = ownMember } = this.#options;
    const { host, sections } = asRecord(filter);
    const scoped = scopeToHost && typeof host === 'string' && host ? scopeToHost(state, host) : state;
    if (!Array.isArray(sections) || sections.length === 0) return scoped;
    return Object.fromEntries(
      sections
        .filter((name) => typeof name === 'string')
        .map((name) => [name, getSection(scoped, name)])
        .filter(([, section]) => section !== undefined),
    );
  }

  #send(subscriber: LiveDashboardSubscriber, state: State): void {
    subscriber.send(this.applyFilter(state, subscriber.filter));
  }
}

function ownMember(state: object, name: string): unknown {
  return Object.hasOwn(state, name) ? asRecord(state)[name] : undefined;
}
