import type { AgentEvent, StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import type { RunExperimentalFlags } from '../../AgentHelper/utils/runExperimentalFlags.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import type { SessionModelBinding } from '../sessions/SessionModelBindings.ts';

/** What stays the same while one task is carried out, and what of it must outlive a failure. */
export interface AgentRun {
  readonly runtime: AgentRuntime;
  readonly sessionId: string;
  /** The gateway's id of this run. */
  readonly runId?: string;
  /** The logical run, which a restart for an inserted message continues: notices and background work belong to it. */
  readonly agentRunId?: string;
  readonly ledgerRunId: string;
  readonly input: UserInputPayload;
  readonly startMode: StartMode;
  readonly flags: RunExperimentalFlags;
  /** Kept here because a stop releases the session's binding while the run still winds down. */
  readonly binding: SessionModelBinding;
  readonly maxTokens: number;
  readonly signal: AbortSignal;
  /** Tells the model that the run before this one was cut off. */
  readonly interruptionNotice?: ChatMessage;
  /** Shows an event to the session's users, as long as the run is not over. */
  readonly publish: (event: AgentEvent) => void;
  /** What the run has put into the vault. It stays in the run's own memory, and in nothing that is kept of the session. */
  readonly storedSecrets: Set<string>;
  /** The whole history, as the last finished step left it. */
  messages: readonly ChatMessage[];
  /** What the users have seen of an answer that `messages` does not hold yet. */
  pendingAnswer?: ChatMessage;
}
