/** Where finished model calls are recorded for observability. */
export interface ModelCallTrace {
  record(
    call: { runId?: string; sessionId: string; operation: string; model: string },
    result: {
      durationMs: number;
      inputTokens?: number;
      outputTokens?: number;
      totalTokens?: number;
      finishReason?: string;
      error?: string;
    },
  ): void;
}
