export const AGENT_RUN_STATUSES = ['running', 'completed', 'failed', 'aborted'] as const;
export type AgentRunStatus = (typeof AGENT_RUN_STATUSES)[number];

/** One agent run as the ledger tells it. Times are milliseconds since the epoch. */
export interface AgentRunRecord {
  runId: string;
  sessionId: string;
  profileId?: string;
  /** The model of the run's latest call. */
  model?: string;
  inputPreview?: string;
  startedAt: number;
  endedAt?: number;
  status: AgentRunStatus;
  error?: string;
  /** Token sums over all calls of the run. */
  promptTokens: number;
  completionTokens: number;
  /** What the latest call reported as its total. */
  lastTotalTokens: number;
  usageEvents: number;
}

/** The token usage of one model call. */
export interface AgentRunUsageEvent {
  id: number;
  runId: string;
  at: number;
  model?: string;
  promptTokens: number;
  completionTokens: number;
  totalTokens?: number;
}

export interface AgentRunFilter {
  sessionId?: string;
  status?: AgentRunStatus;
  /** 50 by default, held within 1 and 1000. */
  limit?: number;
  /** How many of the newest are passed over. */
  offset?: number;
}

export interface AgentRunModelUsage {
  model: string;
  runs: number;
  promptTokens: number;
  completionTokens: number;
}

export interface AgentRunSummary {
  totalRuns: number;
  completedRuns: number;
  failedRuns: number;
  abortedRuns: number;
  promptTokens: number;
  completionTokens: number;
  /** Most tokens first; runs without a model stand under "unknown". */
  byModel: AgentRunModelUsage[];
}
