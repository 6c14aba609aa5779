import type { AgentEventSender, StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type {
  BranchResult,
  ChatSessionSummary,
  RollbackResult,
  StoredChatSession,
} from '@tovrel/shared/chat/chatSessions.ts';
import type { GatewayHooks } from '../../agent/GatewayHooks.ts';
import type { GatewaySessionContext } from './GatewaySessionContext.ts';

type Awaitable<T> = T | Promise<T>;
type Hook<Name extends keyof GatewayHooks> = NonNullable<GatewayHooks[Name]>;

/** What the gateway needs of the agent service. */
export interface GatewayAgent {
  setEventPublisher(publisher: AgentEventSender): void;
  setFeedbackWaiter(hook: Hook<'waitForFeedback'>): void;
  setQueuedInsertionProvider(hook: Hook<'queuedInsertionProvider'>): void;
  setQueuedInsertionAcknowledger(hook: Hook<'queuedInsertionAcknowledger'>): void;
  setQueuedInsertionAvailabilityWaiter(hook: Hook<'queuedInsertionAvailabilityWaiter'>): void;
  setQueuedInsertionEnqueuer(hook: Hook<'queuedInsertionEnqueuer'>): void;
  setBackgroundExecCommandRegistrar(hook: Hook<'backgroundExecCommandRegistrar'>): void;
  setBackgroundExecCommandCompleter(hook: Hook<'backgroundExecCommandCompleter'>): void;
  setUnfinishedBackgroundExecCommandProvider(hook: Hook<'unfinishedBackgroundExecCommandProvider'>): void;
  setBackgroundFileTransferRegistrar(hook: Hook<'backgroundFileTransferRegistrar'>): void;
  setBackgroundFileTransferCompleter(hook: Hook<'backgroundFileTransferCompleter'>): void;
  setUnfinishedBackgroundFileTransferProvider(hook: Hook<'unfinishedBackgroundFileTransferProvider'>): void;

  /** Settles when the run has ended and its conversation is saved, also after an abort. */
  run(
    context: GatewaySessionContext,
    input: UserInputPayload,
    signal: AbortSignal,
    startMode: StartMode,
  ): Promise<void>;
  /** Whether the run has told its end itself; true at most once a run. */
  emittedDoneForRun(runId: string): boolean;
  releaseSessionModelBinding(sessionId: string): void;

  listStoredChatSessionSummaries(): ChatSessionSummary[];
  exportChatSession(sessionId: string): StoredChatSession | null;
  deleteChatSession(sessionId: string): Awaitable<void>;
  deleteChatSessions(sessionIds: readonly string[]): Awaitable<void>;
  renameChatSession(sessionId: string, newTitle: string): Awaitable<void>;
  rollbackToMessage(sessionId: string, messageId: string): Awaitable<RollbackResult>;
  branchFromMessage(sessionId: string, messageId: string, branchSessionId: string): Awaitable<BranchResult>;
}
