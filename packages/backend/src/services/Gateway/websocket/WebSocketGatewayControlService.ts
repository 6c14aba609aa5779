/*
 * Turns a wanted access policy into at most one listening adapter and keeps a state that tells
 * what is in force. A policy is normalized, compared with the state, and then replaces the old
 * adapter: that one is stopped first, and the new one is started after it. Both public changes,
 * applying and stopping, go through the same queue, so their steps do not interleave. Each
 * replacement of the state notifies the listeners of `changed`, who read the news through
 * `getState`.
 */
import type { GatewayAccessMode } from '@tovrel/shared/settings/settings.ts';
import { DEFAULT_GATEWAY_PORT } from '@tovrel/shared/settings/settingsDefaults.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import type { GatewayIpFilter } from './ClientAdmission.ts';
import { normalizeWsGatewayPolicy, resolveWsGatewayHost, type WsGatewayPolicy } from './gatewayPolicy.ts';
import type { GatewayLogger } from './gatewayServer.ts';

export interface WsGatewayState {
  running: boolean;
  access: GatewayAccessMode;
  port: number;
  /** The address listened on, while running. */
  host?: string;
  allowedCidrs?: string[];
}

export interface ControlledGatewayAdapter {
  /** Resolves once the port is bound. */
  start(): Promise<unknown>;
  stop(): Promise<void>;
}

export interface WebSocketGatewayControlServiceOptions {
  createAdapter(host: string, port: number, ipFilter?: GatewayIpFilter): ControlledGatewayAdapter;
  logger?: GatewayLogger;
}

/** Holds the access policy in force and the one adapter that serves it. */
export class WebSocketGatewayControlService {
  /** Tells that another state is in force. */
  readonly changed = new Listeners();
  readonly #createAdapter: WebSocketGatewayControlServiceOptions['createAdapter'];
  readonly #logger: GatewayLogger;
  #adapter: ControlledGatewayAdapter | null = null;
  #state: WsGatewayState = { running: false, access: 'disabled', port: DEFAULT_GATEWAY_PORT };
  /** Policies take effect one after another, in the order in which they were asked for. */
  readonly #changes = new TurnQueue();

  constructor({ createAdapter, logger = console }: WebSocketGatewayControlServiceOptions) {
    this.#createAdapter = createAdapter;
    this.#logger = logger;
  }

  getState(): WsGatewayState {
    // Callers get a copy, so nothing they do to it can upset the comparison in `applyPolicy`.
    return structuredClone(this.#state);
  }

  /** Puts a policy in force; one that is in force already changes nothing. */
  applyPolicy(policy: WsGatewayPolicy): Promise<WsGatewayState> {
    return this.#changes.run(async () => {
      // Normalizing comes before anything is stopped: a policy that fails here rejects the promise
      // and leaves the running adapter and its state as they were.
      const wanted = normalizeWsGatewayPolicy(policy);
      if (wanted.access === 'disabled') {
        await this.#stopAdapter();
        this.#setState({ running: false, access: 'disabled', port: wanted.port });
        return this.getState();
      }
      const host = wanted.hostOverride || resolveWsGatewayHost(wanted.access);
      const { access, port, allowedCidrs } = wanted;
      const next = { running: true, access, port, host, allowedCidrs };
      // The state is the very object built here on the last successful start, so its keys have the
      // same order and equal texts mean equal policies. After a failed start there is no adapter,
      // and the same policy is tried again.
      if (this.#adapter && JSON.stringify(next) === JSON.stringify(this.#state)) return this.getState();
      await this.#stopAdapter();
      await this.#startAdapter(next);
      return this.getState();
    });
  }

  stop(): Promise<void> {
    return this.#changes.run(async () => {
      if (!this.#adapter) return;
      await this.#stopAdapter();
      this.#logger.info('[WebSocketGatewayControlService] Stopped.');
    });
  }

  #setState(state: WsGatewayState): void {
    this.#state = state;
    this.changed.notify();
  }

  async #startAdapter(next: WsGatewayState & { host: string; allowedCidrs: string[] }): Promise<void> {
    const { access, port, host, allowedCidrs } = next;
    const adapter = this.#createAdapter(host, port, ipFilterFor(access, allowedCidrs));
    try {
      await adapter.start();
    } catch (error) {
      this.#logger.error(
        `[WebSocketGatewayControlService] Cannot listen on ${host}:${port}.`,
        messageOf(error),
      );
      // A failed start does not reject: the caller learns of it from `running: false`. The state
      // keeps the wanted access and port but has no host.
      this.#setState({ running: false, access, port, allowedCidrs });
      return;
    }
    this.#adapter = adapter;
    this.#setState(next);
    this.#logger.info(`[WebSocketGatewayControlService] Active ws://${host}:${port} (${access})`);
  }

  async #stopAdapter(): Promise<void> {
    const adapter = this.#adapter;
    if (!adapter) return;
    // The adapter is let go and the state announced before the wait, so listeners read "not
    // running" while the port is still closing.
    this.#adapter = null;
    this.#setState({ running: false, access: 'disabled', port: this.#state.port });
    await adapter.stop();
  }
}

function ipFilterFor(access: GatewayAccessMode, allowedCidrs: string[]): GatewayIpFilter | undefined {
  if (access === 'lan') return { mode: 'lan', allowedCidrs: [] };
  if (access === 'custom') return { mode: 'custom', allowedCidrs };
  return undefined;
}
