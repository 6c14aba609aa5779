import type { FeedbackWaiter } from '@tovrel/shared/chat/messageFeedback.ts';
import type {
  BackgroundExecCommandInput,
  BackgroundFileTransferInput,
  QueuedInsertionInput,
} from '../AgentHelper/ToolExecutionContext.ts';

/** A notice that waits for its run to take it in. */
export interface QueuedInsertion extends QueuedInsertionInput {
  /** Becomes the id of the conversation message made from the notice. */
  id: string;
  sessionId: string;
  agentRunId: string;
  /** Milliseconds since the epoch, as are all times here. */
  createdAt: number;
}

/** What the gateway adds to each piece of work that a run leaves going. */
export interface BackgroundWork {
  id: string;
  sessionId: string;
  agentRunId: string;
  createdAt: number;
  /** Absent while the work goes on. */
  completedAt?: number;
  /** When the run was told that the work is unfinished. */
  guardNotifiedAt?: number;
}

export type BackgroundExecCommand = BackgroundExecCommandInput & BackgroundWork;
export type BackgroundFileTransfer = BackgroundFileTransferInput & BackgroundWork;

/** What the agent asks of the gateway; a hook that is absent only disables what uses it. */
export interface GatewayHooks {
  waitForFeedback?: FeedbackWaiter;
  /** The notices that wait for a run, oldest first; they stay queued until they are acknowledged. */
  queuedInsertionProvider?: (sessionId: string, agentRunId: string) => QueuedInsertion[];
  queuedInsertionAcknowledger?: (sessionId: string, agentRunId: string, insertionIds: string[]) => void;
  queuedInsertionAvailabilityWaiter?: (
    sessionId: string,
    agentRunId: string,
    signal?: AbortSignal,
  ) => Promise<boolean>;
  queuedInsertionEnqueuer?: (sessionId: string, insertion: QueuedInsertionInput) => void;
  backgroundExecCommandRegistrar?: (sessionId: string, command: BackgroundExecCommandInput) => void;
  backgroundExecCommandCompleter?: (sessionId: string, command: BackgroundExecCommandInput) => void;
  /** Names each unfinished command once, as the next does with transfers. */
  unfinishedBackgroundExecCommandProvider?: (
    sessionId: string,
    agentRunId: string,
  ) => BackgroundExecCommand[];
  backgroundFileTransferRegistrar?: (sessionId: string, transfer: BackgroundFileTransferInput) => void;
  backgroundFileTransferCompleter?: (sessionId: string, transfer: BackgroundFileTransferInput) => void;
  unfinishedBackgroundFileTransferProvider?: (
    sessionId: string,
    agentRunId: string,
  ) => BackgroundFileTransfer[];
}
