import { randomUUID } from 'node:crypto';
import type {
  BackgroundExecCommandInput,
  BackgroundFileTransferInput,
  QueuedInsertionInput,
} from '../../AgentHelper/ToolExecutionContext.ts';
import type {
  BackgroundExecCommand,
  BackgroundFileTransfer,
  QueuedInsertion,
} from '../../agent/GatewayHooks.ts';
import { BackgroundWorkRegistry } from './BackgroundWorkRegistry.ts';

/** What waits for one agent run. */
interface RunRecords {
  sessionId: string;
  agentRunId: string;
  /** Oldest first. */
  insertions: QueuedInsertion[];
  /** Each settles one wait for an insertion. */
  waiters: Set<(isAvailable: boolean) => void>;
  commands: BackgroundWorkRegistry<BackgroundExecCommandInput>;
  transfers: BackgroundWorkRegistry<BackgroundFileTransferInput>;
}

/**
 * The notices of background work that an agent run has yet to take in, and the work itself. Everything is kept by
 * agent-run id, which survives a restart by an inserted message; what comes for a run that is over is dropped.
 */
export class AgentRunNotifications {
  readonly #runs = new Map<string, RunRecords>();
  readonly #isAgentRunAcceptingEvents: (sessionId: string, agentRunId: string) => boolean;

  constructor(isAgentRunAcceptingEvents: (sessionId: string, agentRunId: string) => boolean) {
    this.#isAgentRunAcceptingEvents = isAgentRunAcceptingEvents;
  }

  enqueueQueuedInsertion(sessionId: string, insertion: QueuedInsertionInput): void {
    const content = insertion.content.trim();
    const run = this.#recordsOf(sessionId, insertion.originAgentRunId);
    if (!content || !run) return;
    const { dedupeKey } = insertion;
    if (dedupeKey && run.insertions.some((queued) => queued.dedupeKey === dedupeKey)) return;
    run.insertions.push({
      ...insertion,
      content,
      id: randomUUID(),
      sessionId,
      agentRunId: run.agentRunId,
      createdAt: Date.now(),
    });
    for (const settle of run.waiters) settle(true);
  }

  /** The queued notices, oldest first; they stay until they are acknowledged. */
  peekQueuedInsertions(sessionId: string, agentRunId: string): QueuedInsertion[] {
    return [...(this.#recordsOf(sessionId, agentRunId)?.insertions ?? [])];
  }

  acknowledgeQueuedInsertions(sessionId: string, agentRunId: string, insertionIds: readonly string[]): void {
    const run = this.#recordsOf(sessionId, agentRunId);
    if (run) run.insertions = run.insertions.filter(({ id }) => !insertionIds.includes(id));
  }

  /** True when a notice is there or arrives; false when none can come any more or the signal fires. */
  async waitForQueuedInsertion(
    sessionId: string,
    agentRunId: string,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const run = this.#recordsOf(sessionId, agentRunId);
    if (!run) return false;
    if (run.insertions.length > 0) return true;
    if (signal?.aborted) return false;
    return new Promise((resolve) => {
      const settle = (isAvailable: boolean) => {
        signal?.removeEventListener('abort', giveUp);
        run.waiters.delete(settle);
        resolve(isAvailable);
      };
      const giveUp = () => settle(false);
      signal?.addEventListener('abort', giveUp);
      run.waiters.add(settle);
    });
  }

  registerBackgroundExecCommand(sessionId: string, command: BackgroundExecCommandInput): void {
    this.#recordsOf(sessionId, command.originAgentRunId)?.commands.register(command);
  }

  completeBackgroundExecCommand(sessionId: string, command: BackgroundExecCommandInput): void {
    this.#recordsOf(sessionId, command.originAgentRunId)?.commands.complete(command);
  }

  /** The commands that still run and of which the run has not been told before. */
  consumeUnfinishedBackgroundExecCommands(sessionId: string, agentRunId: string): BackgroundExecCommand[] {
    return this.#recordsOf(sessionId, agentRunId)?.commands.consumeUnfinished() ?? [];
  }

  registerBackgroundFileTransfer(sessionId: string, transfer: BackgroundFileTransferInput): void {
    this.#recordsOf(sessionId, transfer.originAgentRunId)?.transfers.register(transfer);
  }

  completeBackgroundFileTransfer(sessionId: string, transfer: BackgroundFileTransferInput): void {
    this.#recordsOf(sessionId, transfer.originAgentRunId)?.transfers.complete(transfer);
  }

  /** The transfers that still run and of which the run has not been told before. */
  consumeUnfinishedBackgroundFileTransfers(sessionId: string, agentRunId: string): BackgroundFileTransfer[] {
    return this.#recordsOf(sessionId, agentRunId)?.transfers.consumeUnfinished() ?? [];
  }

  /** Forgets a run that is over; whoever still waits for its notices hears that none will come. */
  cleanupAgentRun(agentRunId: string | undefined): void {
    if (!agentRunId) return;
    const run = this.#runs.get(agentRunId);
    this.#runs.delete(agentRunId);
    for (const settle of run?.waiters ?? []) settle(false);
  }

  cleanupSessionAgentRuns(sessionId: string): void {
    for (const [agentRunId, run] of this.#runs) {
      if (run.sessionId === sessionId) this.cleanupAgentRun(agentRunId);
    }
  }

  /** Nothing for a run that takes no events any more. */
  #recordsOf(sessionId: string, agentRunId: string | undefined): RunRecords | undefined {
    if (!agentRunId || !this.#isAgentRunAcceptingEvents(sessionId, agentRunId)) return undefined;
    const known = this.#runs.get(agentRunId);
    if (known) return known;
    const owner = { sessionId, agentRunId };
    const records: RunRecords = {
      ...owner,
      insertions: [],
      waiters: new Set(),
      commands: new BackgroundWorkRegistry(owner, ({ historyCommandMatchId }) => historyCommandMatchId),
      transfers: new BackgroundWorkRegistry(owner, ({ transferId }) => transferId),
    };
    this.#runs.set(agentRunId, records);
    return records;
  }
}
