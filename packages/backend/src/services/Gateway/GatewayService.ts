import { randomUUID } from 'node:crypto';
import type { AgentEvent, StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type { BranchResult, RollbackResult } from '@tovrel/shared/chat/chatSessions.ts';
import type {
  ChatOutline,
  GatewaySessionSnapshot,
  GatewaySessionSummary,
} from '@tovrel/shared/chat/chatView.ts';
import type { MessageFeedback } from '@tovrel/shared/chat/messageFeedback.ts';
import type { PushChannel, Pushes, RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { KeyedTurns } from '../../util/async/KeyedTurns.ts';
import { createInterruptionAlert } from '../agent/run/interruptionNotice.ts';
import type { UIHistoryService } from '../history/UIHistoryService.ts';
import type { GatewayEvent, GatewayTransport } from './GatewayTransport.ts';
import { FeedbackReplies } from './sessions/FeedbackReplies.ts';
import type { GatewayAgent } from './sessions/GatewayAgent.ts';
import { createEmptySessionContext, type GatewaySessionContext } from './sessions/GatewaySessionContext.ts';
import { offerNotifications } from './sessions/offerNotifications.ts';
import type { GatewayRunStateSnapshot } from './sessions/RunStateFeed.ts';
import { SessionRuns, type SettingsReader, type StopTaskOptions } from './sessions/SessionRuns.ts';
import { buildSessionSummaries, describeSession, type SessionSources } from './sessions/sessionSummaries.ts';
import { TransportHub } from './TransportHub.ts';

export interface StartTaskOptions {
  /** "inserted": the message belongs to the run in progress, which goes on as the same agent run. */
  startMode?: StartMode;
}

interface TerminalEventSource {
  setRawEventPublisher(publisher: RawEventPublisher): void;
}

interface McpUpdates {
  readonly updated: Listeners<[McpServerSummary[]]>;
}

/**
 * Stands between the agent and every client. It starts and stops the agent's runs, at most one a session, and hands
 * whatever the backend has to tell to all transports.
 */
export class GatewayService {
  /** A client has renamed a chat; the title is the one that is stored now. */
  readonly sessionRenamed = new Listeners<[sessionId: string, title: string]>();
  /** Somebody stops what a chat's agent does, or deletes the chat; its clients have yet to hear that it is ready again. */
  readonly sessionStopping = new Listeners<[sessionId: string]>();
  /** A client has deleted chats. */
  readonly sessionsDeleted = new Listeners<[sessionIds: readonly string[]]>();
  readonly #agent: GatewayAgent;
  readonly #uiHistory: UIHistoryService;
  readonly #sessions = new Map<string, GatewaySessionContext>();
  /** Whatever starts a session's run or changes its stored conversation takes a turn. */
  readonly #turns = new KeyedTurns();
  readonly #runs: SessionRuns;
  readonly #feedback = new FeedbackReplies();
  readonly #transportHub = new TransportHub();
  readonly #eventBus = { 'agent:event': new Listeners<[GatewayEvent]>() };
  #isShutDown = false;

  constructor(
    terminalService: TerminalEventSource,
    agentService: GatewayAgent,
    uiHistoryService: UIHistoryService,
    settingsService: SettingsReader,
    mcpToolService: McpUpdates,
  ) {
    this.#agent = agentService;
    this.#uiHistory = uiHistoryService;
    this.#runs = new SessionRuns(this.#sessions, agentService, settingsService, {
      publishAgentEvent: (sessionId, event) => this.#publishAgentEvent(sessionId, event),
      sendUIUpdate: (action) => this.#transportHub.sendUIUpdate(action),
      flushChatView: (sessionId) => uiHistoryService.flush(sessionId),
    });

    terminalService.setRawEventPublisher((channel, data) => this.broadcastRaw(channel, data));
    mcpToolService.updated.add((summaries) => this.broadcastRaw('tools:mcpUpdated', summaries));
    agentService.setEventPublisher((sessionId, event) => this.#publishAgentEvent(sessionId, event));
    agentService.setFeedbackWaiter((messageId, timeoutMs) => this.waitForFeedback(messageId, timeoutMs));
    offerNotifications(agentService, this.#runs.notifications);
    this.subscribe('agent:event', (event) => this.#distribute(event));
  }

  // Sessions

  async createSession(): Promise<string> {
    return this.#addContext(randomUUID()).sessionId;
  }

  /** Every known session, latest update first. */
  listSessionSummaries(): GatewaySessionSummary[] {
    return buildSessionSummaries({
      views: this.#uiHistory.getAllSessionSummaries(),
      stored: this.#agent.listStoredChatSessionSummaries(),
      contexts: this.#sessions,
    });
  }

  getSessionSnapshot(sessionId: string): GatewaySessionSnapshot | null {
    const view = this.#uiHistory.getSession(sessionId);
    const head = this.#describe(sessionId, view);
    return head && { ...head, messages: [...(view?.messages ?? [])] };
  }

  /** What can be told of a session without reading its transcript. */
  outlineSession(sessionId: string): ChatOutline | null {
    const view = this.#uiHistory.getSessionSummary(sessionId);
    const head = this.#describe(sessionId, view);
    const questions = this.#uiHistory.getQuestions(sessionId);
    return head && { ...head, messagesCount: view?.messagesCount ?? 0, questions };
  }

  async renameSession(sessionId: string, newTitle: string): Promise<void> {
    await this.#agent.renameChatSession(sessionId, newTitle);
    this.sessionRenamed.notify(sessionId, this.#uiHistory.getSession(sessionId)?.title ?? newTitle);
  }

  deleteChatSession(sessionId: string): Promise<void> {
    return this.#delete([sessionId], () => this.#agent.deleteChatSession(sessionId));
  }

  async deleteChatSessions(sessionIds: readonly string[]): Promise<void> {
    const ids = [...new Set(sessionIds.filter((id) => id.trim() !== ''))];
    if (ids.length > 0) await this.#delete(ids, () => this.#agent.deleteChatSessions(ids));
  }

  /** Takes the conversation back to before the message; a run of the session ends first. */
  rollbackSessionToMessage(sessionId: string, messageId: string): Promise<RollbackResult> {
    return this.#turns.take([sessionId], async () => {
      await this.stopTask(sessionId, { waitForCompletion: true });
      // The agent first: a message that it has not stored is found through the view, which the event then cuts.
      const result = await this.#agent.rollbackToMessage(sessionId, messageId);
      this.#publishAgentEvent(sessionId, { type: 'rollback', messageId });
      return result;
    });
  }

  /** Copies the conversation up to the message into a new session. */
  branchSessionFromMessage(sessionId: string, messageId: string): Promise<BranchResult> {
    return this.#turns.take([sessionId], async () => {
      if (this.#sessions.get(sessionId)?.activeRunId) {
        return { ok: false, reason: 'Cannot branch a session while it is running.' };
      }
      // A run that was stopped a moment ago may still have to save the message.
      await this.waitForRunCompletion(sessionId);
      const branchSessionId = randomUUID();
      const result = await this.#agent.branchFromMessage(sessionId, messageId, branchSessionId);
      if (result.ok) this.#addContext(branchSessionId);
      return result;
    });
  }

  // Runs

  /**
   * Has the agent answer a message; settles when that run has ended, however it ends. A run of the session that is
   * still going on is stopped and has ended before the new one starts.
   */
  async dispatchTask(
    sessionId: string,
    input: UserInputPayload,
    { startMode = 'normal' }: StartTaskOptions = {},
  ): Promise<void> {
    const context = this.#sessions.get(sessionId) ?? this.#addContext(sessionId);
    // Before any waiting, so that clients see the session busy at once.
    if (!context.lockedProfileId) this.#runs.lockSessionProfile(context);

    const started = await this.#turns.take([sessionId], async () => {
      const { metadata } = context;
      const isInserted = startMode === 'inserted' && context.activeRunId !== null;
      const agentRunId = (isInserted && metadata.agentRunId) || randomUUID();
      if (context.activeRunId) {
        await this.#runs.stop(context, {
          waitForCompletion: true,
          preserveProfileLock: true,
          preserveAgentRun: isInserted,
        });
      } else if (metadata.runCompletion) {
        await metadata.runCompletion;
      }
      if (this.#isShutDown) throw new Error('The server is shutting down; it starts no new task.');
      // Deleted while the message waited.
      if (this.#sessions.get(sessionId) !== context) return undefined;
      // Somebody else's stop may have released it meanwhile.
      if (context.lockedProfileId === null) this.#runs.lockSessionProfile(context);
      return { end: this.#runs.run(context, agentRunId, input, startMode) };
    });
    await started?.end;
  }

  async stopTask(sessionId: string, options: StopTaskOptions = {}): Promise<void> {
    this.sessionStopping.notify(sessionId);
    const context = this.#sessions.get(sessionId);
    if (context) await this.#runs.stop(context, options);
  }

  /** Settles when the session's latest run has ended and its conversation is saved. */
  async waitForRunCompletion(sessionId: string): Promise<void> {
    await this.#sessions.get(sessionId)?.metadata.runCompletion;
  }

  /** Stops every run, starts none any more, and settles when all conversations are saved. */
  async shutdown(): Promise<void> {
    this.#isShutDown = true;
    const contexts = [...this.#sessions.values()];
    for (const { sessionId, activeRunId } of contexts) {
      if (activeRunId) this.#publishAgentEvent(sessionId, createInterruptionAlert(activeRunId));
    }
    await Promise.all(contexts.map((context) => this.#runs.stop(context, { waitForCompletion: true })));
  }

  /** Tells the listener which sessions are busy, now and at every change; answers a function that removes it. */
  onRunStateChanged(listener: (snapshot: GatewayRunStateSnapshot) => void): () => void {
    return this.#runs.runState.add(listener);
  }

  // Users' answers to what a run asks

  submitFeedback(messageId: string, payload: unknown): { ok: true } {
    // Only the asking side knows what it looks for in the reply.
    const reply = (payload ?? {}) as MessageFeedback;
    this.#feedback.submit(messageId, reply);
    if (reply.decision !== undefined) {
      for (const update of this.#uiHistory.settleQuestion(messageId)) this.#transportHub.sendUIUpdate(update);
    }
    return { ok: true };
  }

  waitForFeedback(messageId: string, timeoutMs?: number): Promise<MessageFeedback | null> {
    return this.#feedback.wait(messageId, timeoutMs);
  }

  // Events

  registerTransport(transport: GatewayTransport): void {
    this.#transportHub.register(transport);
  }

  unregisterTransport(transportId: string): void {
    this.#transportHub.unregister(transportId);
  }

  broadcast(event: Pick<GatewayEvent, 'type' | 'sessionId' | 'payload'>): void {
    this.#eventBus[event.type].notify({ ...event, id: randomUUID(), timestamp: Date.now() });
  }

  broadcastRaw<Channel extends PushChannel>(channel: Channel, data: Pushes[Channel]): void {
    this.#transportHub.send(channel, data);
  }

  /** Calls the handler with every event of the type; answers a function that removes it. */
  subscribe(type: GatewayEvent['type'], handler: (event: GatewayEvent) => void): () => void {
    return this.#eventBus[type].add(handler);
  }

  /** Clients see what an event changes in the chat view before they see the event. */
  #distribute(event: GatewayEvent): void {
    const updates = this.#uiHistory.recordEvent(event.sessionId, event.payload);
    for (const update of updates) this.#transportHub.sendUIUpdate(update);
    this.#transportHub.emitEvent(event);
  }

  #publishAgentEvent(sessionId: string, payload: AgentEvent): void {
    this.broadcast({ type: 'agent:event', sessionId, payload });
  }

  #describe(
    sessionId: string,
    view: SessionSources['view'],
  ): Omit<GatewaySessionSnapshot, 'messages'> | null {
    // The stored conversation can be long, and the chat view mostly says everything.
    const stored = view?.title.trim() ? null : this.#agent.exportChatSession(sessionId);
    const context = this.#sessions.get(sessionId);
    if (!view && !stored && !context) return null;
    return { id: sessionId, ...describeSession({ view, stored, context }) };
  }

  #addContext(sessionId: string): GatewaySessionContext {
    const context = createEmptySessionContext(sessionId);
    this.#sessions.set(sessionId, context);
    return context;
  }

  async #delete(sessionIds: readonly string[], deleteStored: () => void | Promise<void>): Promise<void> {
    for (const id of sessionIds) this.sessionStopping.notify(id);
    // From now on a message that waits for its turn finds no session and starts nothing.
    const contexts = sessionIds.flatMap((id) => this.#sessions.get(id) ?? []);
    for (const id of sessionIds) this.#sessions.delete(id);
    await this.#turns.take(sessionIds, async () => {
      await Promise.all(contexts.map((context) => this.#runs.stop(context, { waitForCompletion: true })));
      // The lock of such a message.
      for (const context of contexts) {
        if (context.lockedProfileId !== null) this.#runs.releaseSession(context, { hasToldEnd: false });
      }
      await deleteStored();
      for (const id of sessionIds) this.#runs.notifications.cleanupSessionAgentRuns(id);
    });
    this.sessionsDeleted.notify(sessionIds);
  }
}
