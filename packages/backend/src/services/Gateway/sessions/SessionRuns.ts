import { randomUUID } from 'node:crypto';
import type { AgentEvent, StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type { UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isAbortError } from '../../../util/async/abort.ts';
import { getRunExperimentalFlagsFromSettings } from '../../AgentHelper/utils/runExperimentalFlags.ts';
import { AgentRunNotifications } from './AgentRunNotifications.ts';
import type { GatewayAgent } from './GatewayAgent.ts';
import type { GatewaySessionContext } from './GatewaySessionContext.ts';
import { RunStateFeed } from './RunStateFeed.ts';

const log = logger('GatewayService');

export interface StopTaskOptions {
  /** Settle only when the run has ended and its conversation is saved. */
  waitForCompletion?: boolean;
  /** Another run follows: the session stays locked and its clients hear of no end. */
  preserveProfileLock?: boolean;
  /** The run that follows takes over the notices and the background work. */
  preserveAgentRun?: boolean;
}

export interface SettingsReader {
  getSettings(): Pick<BackendSettings, 'models' | 'experimental'>;
}

/** Who hears that a session turns busy, and that it is ready again. */
interface RunAudience {
  publishAgentEvent(sessionId: string, event: AgentEvent): void;
  sendUIUpdate(action: UiUpdateAction): void;
  flushChatView(sessionId: string): void;
}

/** Takes a session's context from idle to running and back. Its caller sees to it that one session has one run. */
export class SessionRuns {
  readonly runState: RunStateFeed;
  readonly notifications: AgentRunNotifications;
  readonly #agent: GatewayAgent;
  readonly #settings: SettingsReader;
  readonly #audience: RunAudience;

  constructor(
    sessions: ReadonlyMap<string, GatewaySessionContext>,
    agent: GatewayAgent,
    settings: SettingsReader,
    audience: RunAudience,
  ) {
    this.runState = new RunStateFeed(() =>
      [...sessions.values()].filter(({ status }) => status !== 'idle').map(({ sessionId }) => sessionId),
    );
    this.notifications = new AgentRunNotifications(
      (sessionId, agentRunId) => sessions.get(sessionId)?.metadata.agentRunId === agentRunId,
    );
    this.#agent = agent;
    this.#settings = settings;
    this.#audience = audience;
  }

  lockSessionProfile(context: GatewaySessionContext): void {
    const settings = this.#settings.getSettings();
    context.lockedProfileId = settings.models.activeProfileId;
    context.lockedExperimentalFlags = getRunExperimentalFlagsFromSettings(settings);
    this.#audience.sendUIUpdate({
      type: 'SESSION_PROFILE_LOCKED',
      sessionId: context.sessionId,
      lockedProfileId: context.lockedProfileId || null,
    });
  }

  /** Settles when the run has ended; it fails only when the gateway's own work after the run does. */
  async run(
    context: GatewaySessionContext,
    agentRunId: string,
    input: UserInputPayload,
    startMode: StartMode,
  ): Promise<void> {
    const { sessionId, metadata } = context;
    const runId = randomUUID();
    const abortController = new AbortController();
    const completion = Promise.withResolvers<void>();
    context.status = 'running';
    context.activeRunId = runId;
    context.abortController = abortController;
    metadata.runId = runId;
    metadata.runCompletion = completion.promise;
    metadata.agentRunId = agentRunId;
    this.runState.publish();
    const failure = await this.#agent
      .run(context, input, abortController.signal, startMode)
      .then(() => undefined)
      .catch((error: unknown) => error);
    const hasToldEnd = this.#agent.emittedDoneForRun(runId);
    // A failure that the agent has told its users is in the log as well.
    if (failure !== undefined && !hasToldEnd && !isAbortError(failure)) {
      log.error(`Task execution error (sessionId=${sessionId}):`, failure);
    }
    // Whoever waits goes on only after this function has come to its end: nothing below may wait.
    completion.resolve();
    delete metadata.runCompletion;
    delete metadata.runId;
    // A stop has done the rest already.
    if (context.activeRunId !== runId) return;
    this.#endAgentRun(context);
    this.#clearRunState(context);
    this.releaseSession(context, { hasToldEnd });
  }

  async stop(
    context: GatewaySessionContext,
    { waitForCompletion, preserveProfileLock, preserveAgentRun }: StopTaskOptions,
  ): Promise<void> {
    const { runCompletion } = context.metadata;
    if (context.abortController) {
      context.abortController.abort();
      this.#clearRunState(context);
      if (!preserveAgentRun) this.#endAgentRun(context);
      // Whoever stops hears of the end, also when the run has told it a moment ago and is still saving.
      if (!preserveProfileLock) this.releaseSession(context, { hasToldEnd: false });
    }
    if (waitForCompletion) await runCompletion;
  }

  /** Unlocks the session and tells its clients that it takes the next message. */
  releaseSession(context: GatewaySessionContext, { hasToldEnd }: { hasToldEnd: boolean }): void {
    const { sessionId } = context;
    if (context.lockedProfileId) this.#agent.releaseSessionModelBinding(sessionId);
    context.lockedProfileId = null;
    context.lockedExperimentalFlags = null;
    if (!hasToldEnd) this.#audience.publishAgentEvent(sessionId, { type: 'done' });
    this.#audience.sendUIUpdate({ type: 'SESSION_READY', sessionId });
    // What cannot be written now, as on a full disk, is written later; neither a run's end nor a stop fails for it.
    log.attempt('Storing the chat view', undefined, () => this.#audience.flushChatView(sessionId));
  }

  #clearRunState(context: GatewaySessionContext): void {
    context.status = 'idle';
    context.activeRunId = null;
    context.abortController = null;
    this.runState.publish();
  }

  #endAgentRun({ metadata }: GatewaySessionContext): void {
    this.notifications.cleanupAgentRun(metadata.agentRunId);
    delete metadata.agentRunId;
  }
}
