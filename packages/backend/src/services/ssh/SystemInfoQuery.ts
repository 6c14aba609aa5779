import type { RemoteOs, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import type { Client } from 'ssh2';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';
import { querySystemInfo } from './remoteSystem.ts';

const REMOTE_OS_WAIT_MS = 4000;

const RETRY_BASE_MS = 1500;
const RETRY_MAX_MS = 8000;
const RETRY_MAX_ATTEMPTS = 6;

/** What the query reads of its session. */
export interface QueriedSession {
  readonly resources: DisposableStack;
  readonly client: Client | undefined;
  readonly hasEnded: boolean;
  readonly remoteOs: RemoteOs | undefined;
  readonly remoteOsKnown: Promise<RemoteOs | undefined>;
  readonly initializationState: 'initializing' | 'ready' | 'failed';
}

/** What is known of the machine behind a session: asked once, and a few times more when no answer comes. */
export class SystemInfoQuery {
  readonly #session: QueriedSession;
  #answer: TerminalSystemInfo | undefined;
  #underWay: Promise<TerminalSystemInfo | undefined> | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  #retries = 0;

  constructor(session: QueriedSession) {
    this.#session = session;
    session.resources.defer(() => clearTimeout(this.#retryTimer));
  }

  /** Takes over what another query has found out. */
  learn(answer: TerminalSystemInfo): void {
    this.#answer = answer;
  }

  async get(): Promise<TerminalSystemInfo | undefined> {
    if (this.#answer) return this.#answer;
    this.#underWay ??= this.#query().finally(() => {
      this.#underWay = undefined;
      this.#scheduleRetry();
    });
    return this.#underWay;
  }

  async #query(): Promise<TerminalSystemInfo | undefined> {
    const remoteOs = await this.#remoteOs();
    const { client } = this.#session;
    if (!remoteOs || !client || this.#session.hasEnded) return undefined;
    try {
      this.#answer ??= await querySystemInfo(client, remoteOs);
    } catch {
      // A retry follows.
    }
    return this.#answer;
  }

  async #remoteOs() {
    if (this.#session.remoteOs || this.#session.initializationState !== 'initializing') {
      return this.#session.remoteOs;
    }
    return withTimeLimit(this.#session.remoteOsKnown, REMOTE_OS_WAIT_MS, '').catch(() => undefined);
  }

  #scheduleRetry(): void {
    const { hasEnded, initializationState } = this.#session;
    if (this.#answer || hasEnded || this.#retryTimer || initializationState === 'failed') return;
    if (this.#retries >= RETRY_MAX_ATTEMPTS) return;
    const delay = Math.min(RETRY_BASE_MS * 2 ** this.#retries++, RETRY_MAX_MS);
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined;
      void this.get();
    }, delay);
  }
}
