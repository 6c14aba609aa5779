export interface ModelCall {
  runId?: string;
  sessionId: string;
  /** "chat", "thinking", or "audit." and the name of a decision. */
  operation: string;
  model: string;
  provider?: string;
}

export interface ModelCallResult {
  /** Retries and fallbacks included. */
  durationMs: number;
  inputTokens?: number;
  outputTokens?: number;
  totalTokens?: number;
  finishReason?: string;
  error?: string;
}

/** Where finished model calls are recorded for observability. */
export interface ModelCallTrace {
  record(call: ModelCall, result: ModelCallResult): void;
}
