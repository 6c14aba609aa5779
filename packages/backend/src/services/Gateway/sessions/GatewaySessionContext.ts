import type { RunExperimentalFlags } from '../../AgentHelper/utils/runExperimentalFlags.ts';

/** What the gateway knows of one chat session while the process lives; the agent reads it when a run starts. */
export interface GatewaySessionContext {
  readonly sessionId: string;
  /** "running" exactly while there are an active run and its abort controller. */
  status: 'idle' | 'running';
  activeRunId: string | null;
  abortController: AbortController | null;
  /** The model profile of the session's runs: empty when none was active, null while nothing is locked. */
  lockedProfileId: string | null;
  lockedExperimentalFlags: RunExperimentalFlags | null;
  metadata: {
    /** Milliseconds since the epoch. */
    createdAt: number;
    /** The latest started run, until it has ended: longer than it is active when it was stopped. */
    runId?: string;
    /** Settles when that run has ended; never fails. */
    runCompletion?: Promise<void>;
    /** The logical run, which goes on when an inserted message restarts it. */
    agentRunId?: string;
  };
}

export function createEmptySessionContext(sessionId: string): GatewaySessionContext {
  return {
    sessionId,
    status: 'idle',
    activeRunId: null,
    abortController: null,
    lockedProfileId: null,
    lockedExperimentalFlags: null,
    metadata: { createdAt: Date.now() },
  };
}
