import type { AgentEvent, AgentEventSender } from '@tovrel/shared/chat/agentEvents.ts';
import type { FeedbackWaiter } from '@tovrel/shared/chat/messageFeedback.ts';
import type {
  SavedProxy,
  SavedSerialConnection,
  SavedSshConnection,
  SavedTunnel,
  SavedWinrmConnection,
} from '@tovrel/shared/settings/settings.ts';
import type { FileTransferStatus } from '@tovrel/shared/terminals/fileTransfers.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyMode } from '@tovrel/shared/tools/commandPolicy.ts';
import type { AutomationCollaborators } from '../automation/AutomationCollaborators.ts';
import type { FileTransferService } from '../files/FileTransferService.ts';
import type { ObservabilityCollaborators } from '../observability/ObservabilityCollaborators.ts';
import type { OperationsCollaborators } from '../ops/OperationsCollaborators.ts';
import type { OwnFiles } from '../security/OwnFiles.ts';
import type { ConnectionManager } from '../settings/ConnectionManager.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';
import type { CommandPolicy } from './tools/commands/CommandPolicy.ts';

/** A notice that reaches the model with its next request. */
export interface QueuedInsertionInput {
  kind: 'exec_command_nowait_completed' | 'file_transfer_finished';
  content: string;
  /** A second insertion with the same key is dropped while the first is queued. */
  dedupeKey: string;
  /** The agent run that started the work; the context fills in its own when absent. */
  originAgentRunId?: string;
}

/** A command that goes on after its tool call has been answered. */
export interface BackgroundExecCommandInput {
  terminalId: string;
  terminalName: string;
  historyCommandMatchId: string;
  command: string;
  /** Set on completion, unless it was not seen. */
  exitCode?: number;
  originAgentRunId?: string;
}

/** A file transfer that goes on after its tool call has been answered. */
export interface BackgroundFileTransferInput {
  transferId: string;
  sourceTerminalId: string;
  sourceTerminalName: string;
  targetTerminalId: string;
  targetTerminalName: string;
  sourcePaths: string[];
  targetDirPath: string;
  itemNames: string[];
  /** Set on completion, as is `error`. */
  status?: FileTransferStatus;
  error?: string;
  originAgentRunId?: string;
}

/**
 * By these the work that a call leaves running reports to its run. Such work may last for days and must hold nothing else
 * of its call, which would keep the run's whole conversation in memory.
 */
export interface BackgroundReports {
  enqueueQueuedInsertion?: (insertion: QueuedInsertionInput) => void;
  registerBackgroundExecCommand?: (command: BackgroundExecCommandInput) => void;
  completeBackgroundExecCommand?: (command: BackgroundExecCommandInput) => void;
  /** Tells the session's users, who see the work go on also when the run is over. */
  sendEvent: (event: AgentEvent) => void;
  registerBackgroundFileTransfer?: (transfer: BackgroundFileTransferInput) => void;
  completeBackgroundFileTransfer?: (transfer: BackgroundFileTransferInput) => void;
}

/** Runs the nodes of a tool graph. */
export interface GraphToolExecutor {
  /** Answers the tool's result text; fails when the tool fails or when it may not run. */
  executeToolByName(
    toolCall: { name: string; args: Record<string, unknown> },
    context: ToolExecutionContext,
  ): Promise<string>;
}

/** Runs prompts in chat sessions of their own. */
export interface SubAgentBridge {
  createSession(): Promise<{ sessionId: string }>;
  /** Resolves with the final answer, or with a record that holds it, when the task has ended. */
  startTask(task: { sessionId: string; userInput: string }): Promise<unknown>;
}

/**
 * A tool's whole view of the system for one call. An optional service or hook is absent when the host did not
 * wire it; a tool then skips that step or says what is missing.
 */
export interface ToolExecutionContext
  extends AutomationCollaborators,
    OperationsCollaborators,
    ObservabilityCollaborators {
  sessionId: string;
  /** The id of the call's tool-result message: events carry it, and the user's feedback arrives under it. */
  messageId: string;
  terminalService: TerminalService;
  /** Whether the chat has run something in the tab before, also in an earlier run of the program. */
  hasUsedTab: (tab: Pick<TerminalRecord, 'id' | 'title'>) => boolean;
  sendEvent: AgentEventSender;
  /** Resolves with null when nothing was submitted in time (120 seconds when not given). */
  waitForFeedback?: FeedbackWaiter;
  commandPolicyService: CommandPolicy;
  commandPolicyMode: CommandPolicyMode;
  fileTransferService?: FileTransferService;
  /** What no tool writes to without asking. */
  ownFiles: Pick<OwnFiles, 'includes'>;
  connectionManager?: ConnectionManager;
  agentRunId?: string;
  /** The saved connections as they stand when the call starts. */
  savedSshConnections: readonly SavedSshConnection[];
  savedWinrmConnections: readonly SavedWinrmConnection[];
  savedSerialConnections: readonly SavedSerialConnection[];
  savedProxies: readonly SavedProxy[];
  savedTunnels: readonly SavedTunnel[];
  /** Resolves with true when a notice for the run is queued, with false when none can come any more. */
  waitForQueuedInsertion?: (signal?: AbortSignal) => Promise<boolean>;
  background: BackgroundReports;
  /** Has the value erased from what is kept of the conversation. */
  onSecretStored?: (value: string) => void;
  /** Fires when the run is stopped. */
  signal?: AbortSignal;
  /** Present for the tools that change files: what the model has read through its tools, latest first. */
  listReadTexts?: () => string[];
  /** Present for the wait tool only: a queued notice ended the wait, so the rest of the batch must not run. */
  markWaitInterruptedByQueuedInsertion?: () => void;
  /** Runs none of the further calls of the model's answer, which were decided before it could read this one's. */
  dropFurtherCalls?: () => void;
  /** Present for tool graphs only. */
  __graphToolExecutor?: GraphToolExecutor;
  /** Present for the sub-agent tool only, where a host can run child sessions. */
  agentService?: Partial<SubAgentBridge>;
}
