export type FileTransferMode = 'copy' | 'move';

/** What happens when a name is taken in the target directory. */
export const CONFLICT_STRATEGIES = ['error', 'overwrite', 'rename'] as const;
export type ConflictStrategy = (typeof CONFLICT_STRATEGIES)[number];

/** Who asked for a transfer. */
export type FileTransferOrigin = 'user' | 'agent';

/** The last three are final. */
export type FileTransferStatus = 'queued' | 'scanning' | 'running' | 'success' | 'error' | 'cancelled';

export interface FileTransferProgress {
  transferId?: string;
  mode: FileTransferMode;
  bytesTransferred: number;
  totalBytes: number;
  transferredFiles: number;
  /** Directories do not count. */
  totalFiles: number;
  /** True only in the last report of a transfer that succeeded. */
  eof: boolean;
}

export interface FileTransferResult {
  mode: FileTransferMode;
  totalBytes: number;
  transferredFiles: number;
  totalFiles: number;
  /** A sentence about entries that could not take part; absent when everything was transferred. */
  notice?: string;
}

/** A wish to copy or move entries between the machines of two tabs in the background. */
export interface FileTransferRequest {
  /** The id that the task shall have; one is made when absent or blank. */
  transferId?: string;
  origin: FileTransferOrigin;
  mode: FileTransferMode;
  sourceTerminalId: string;
  sourcePaths: string[];
  targetTerminalId: string;
  /** An existing directory. */
  targetDirPath: string;
  /** Without a strategy: true replaces what is there, anything else refuses. */
  overwrite?: boolean;
  conflictStrategy?: ConflictStrategy;
  /** Refuses two tabs on one machine. */
  requireDistinctMachine?: boolean;
  /** Bytes of one piece where the bytes pass through the host. */
  chunkSize?: number;
  sessionId?: string;
  agentRunId?: string;
  toolMessageId?: string;
}

/** The public record of a background transfer. Times are milliseconds since the epoch. */
export interface FileTransferTaskSnapshot {
  id: string;
  origin: FileTransferOrigin;
  mode: FileTransferMode;
  sourceTerminalId: string;
  sourceTerminalName: string;
  sourceMachineIdentity: string;
  sourcePaths: string[];
  targetTerminalId: string;
  targetTerminalName: string;
  targetMachineIdentity: string;
  targetDirPath: string;
  /** One name a source path. */
  itemNames: string[];
  conflictStrategy: ConflictStrategy;
  status: FileTransferStatus;
  bytesDone: number;
  totalBytes: number;
  transferredFiles: number;
  totalFiles: number;
  /** A whole number up to 100. */
  percent: number;
  /** A sentence for the user. */
  message: string;
  errorMessage: string | null;
  /** A sentence about entries that a successful transfer had to leave out. */
  notice?: string;
  cancelRequested: boolean;
  createdAt: number;
  updatedAt: number;
  sessionId?: string;
  agentRunId?: string;
  toolMessageId?: string;
  /** Present once the task has begun to run. */
  startedAt?: number;
  /** Present once the task has settled. */
  completedAt?: number;
}

export interface FileTransferListOptions {
  /** Settled tasks are left out unless this is true. */
  includeCompleted?: boolean;
  origin?: FileTransferOrigin;
  /** The source or the target tab. */
  terminalId?: string;
  sessionId?: string;
  agentRunId?: string;
}

/** The channels on which every change of a background transfer is pushed. */
export const FILE_TRANSFER_UPDATED = 'filesystem:transferTaskUpdated';
export const FILE_TRANSFER_REMOVED = 'filesystem:transferTaskRemoved';

export const FILE_TRANSFER_TERMINAL_STATUSES: readonly FileTransferStatus[] = [
  'success',
  'error',
  'cancelled',
];

export interface DirectTransferOptions {
  mode?: FileTransferMode;
  transferId?: string;
  overwrite?: boolean;
  conflictStrategy?: ConflictStrategy;
  chunkSize?: number;
}
