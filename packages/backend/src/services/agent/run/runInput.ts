import type { RunExperimentalFlags } from '../../AgentHelper/utils/runExperimentalFlags.ts';

/** What a run reads of its session's context at the gateway. */
export interface AgentRunContext {
  sessionId: string;
  lockedProfileId?: string | null;
  lockedExperimentalFlags?: RunExperimentalFlags | null;
  metadata?: {
    /** The gateway's id of this run. */
    runId?: unknown;
    /** The id of the logical run, which a restart for an inserted message keeps. */
    agentRunId?: unknown;
  };
}
