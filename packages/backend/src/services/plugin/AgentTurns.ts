import type { AgentEvent, AgentEventSender } from '@tovrel/shared/chat/agentEvents.ts';
import { clamp } from '@tovrel/shared/util/clamp.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';
import { randomSuffix } from '../../util/randomSuffix.ts';
import type { AgentTaskResult } from './pluginRecords.ts';

const log = logger('AgentTurns');

const DEFAULT_TURN_LIMIT_MS = 170_000;
const MIN_TURN_LIMIT_MS = 5000;
const MAX_TURN_LIMIT_MS = 600_000;

export interface TurnAgent {
  getEventPublisher(): AgentEventSender | null;
  setEventPublisher(publisher: AgentEventSender): void;
}

export interface TurnGateway {
  /** Settles when the run has ended. */
  dispatchTask(sessionId: string, prompt: string): Promise<void>;
}

/** Runs prompts of plugins as ordinary agent runs and collects what the agent says. */
export class AgentTurns {
  readonly #agent: TurnAgent;
  readonly #gateway: TurnGateway;
  readonly #collectors = new Listeners<[sessionId: string, event: AgentEvent]>();
  #isListening = false;

  constructor(agent: TurnAgent, gateway: TurnGateway) {
    this.#agent = agent;
    this.#gateway = gateway;
  }

  /** Fails at the time limit; the run itself goes on. */
  async run(
    prompt: string,
    options: { sessionId?: string; timeoutMs?: number } = {},
  ): Promise<AgentTaskResult> {
    const sessionId = options.sessionId ?? `mesh-invoke-${Date.now()}-${randomSuffix()}`;
    const limitMs = clampLimit(options.timeoutMs);
    let answer = '';
    this.#listen();
    const stopCollecting = this.#collectors.add((from, event) => {
      if (from === sessionId && event.type === 'say') answer += event.content;
    });
    try {
      const run = this.#gateway.dispatchTask(sessionId, prompt);
      await withTimeLimit(run, limitMs, `agent turn timed out after ${limitMs}ms`);
    } finally {
      stopCollecting();
    }
    return { ok: answer.trim() !== '', answer, sessionId };
  }

  /** Steps in front of the agent's publisher for good: turns overlap, so none could put "the previous one" back. */
  #listen(): void {
    if (this.#isListening) return;
    this.#isListening = true;
    const publish = this.#agent.getEventPublisher();
    this.#agent.setEventPublisher((sessionId, event) => {
      this.#collectors.notify(sessionId, event);
      log.attempt('publish', undefined, () => publish?.(sessionId, event));
    });
  }
}

function clampLimit(timeoutMs = DEFAULT_TURN_LIMIT_MS): number {
  if (Number.isNaN(timeoutMs)) return DEFAULT_TURN_LIMIT_MS;
  return clamp(timeoutMs, MIN_TURN_LIMIT_MS, MAX_TURN_LIMIT_MS);
}
