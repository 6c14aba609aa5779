/*
 * Runs one agent task in three nested layers: the outer one reports failures to the user, the
 * middle one keeps the ledger, and the inner one loads the history and drives the graph. An error
 * travels outwards, so the conversation is saved first, then the ledger entry is closed, then the
 * user is told. A stop takes the same way but ends quietly in the outer layer. The outer and inner
 * layers share one `RunEvents`, which remembers whether the request has been shown.
 */
import type { StartMode, UserInputPayload } from '@tovrel/shared/chat/agentEvents.ts';
import { DEFAULT_RECURSION_LIMIT } from '@tovrel/shared/settings/settingsDefaults.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isStop } from '../../../util/async/abort.ts';
import { createRecordId } from '../../../util/createRecordId.ts';
import { normalizeInputPayload } from '../../AgentHelper/input/normalizeInputPayload.ts';
import type { MemorySaver } from '../../AgentHelper/utils/MemorySaver.ts';
import { resolveRunExperimentalFlags } from '../../AgentHelper/utils/runExperimentalFlags.ts';
import type { AgentRuntime } from '../AgentRuntime.ts';
import { forgetSecrets } from '../sessions/forgetSecrets.ts';
import { getEffectiveMaxTokensFromBinding } from '../sessions/SessionModelBindings.ts';
import { isRunningGraph, withInterruptedToolCalls } from '../toolCalls/toolMessages.ts';
import type { AgentRun } from './AgentRun.ts';
import { RunEvents } from './RunEvents.ts';
import { RunHistory } from './RunHistory.ts';
import { type EndedRun, recordCompoundingLessons } from './recordCompoundingLessons.ts';
import { runAgentGraph } from './runAgentGraph.ts';
import type { AgentRunContext } from './runInput.ts';

const log = logger('AgentService_v2');

/** Characters of the request by which a marker of an interrupted run recalls it. */
const INPUT_PREVIEW_LENGTH = 500;

/** Only these need a stack in the log; every other failure says in its message what is wrong. */
const PROGRAM_FAULTS = [TypeError, RangeError, ReferenceError];

export interface AgentTask {
  context: AgentRunContext;
  input: UserInputPayload;
  signal: AbortSignal;
  startMode: StartMode;
}

interface RunIds {
  sessionId: string;
  runId?: string;
  agentRunId?: string;
  ledgerRunId: string;
}

/**
 * Carries out one task and keeps its books: the ledger, the marker that a crash leaves behind, and the conversation,
 * which is stored however the run ends. Fails with the run's failure after it has told the user, and never for a stop.
 */
export async function runAgent(
  runtime: AgentRuntime,
  checkpointer: MemorySaver,
  task: AgentTask,
): Promise<void> {
  const { context, input, signal, startMode } = task;
  const ids = readRunIds(context);
  const { sessionId, runId } = ids;
  const events = new RunEvents(runtime, sessionId, runId);
  try {
    // Checked before the ledger starts, so such a task leaves no entry there, and `carryOut` can
    // count on the profile id.
    if (!context.lockedProfileId) {
      throw new Error(`The agent has no model yet. ${runtime.modelAdvice.chooseProfile}`, {
        cause: `Missing locked profile for session ${sessionId}: no model profile is active.`,
      });
    }
    await keepLedger(runtime, ids, task, () => carryOut(runtime, checkpointer, task, ids, events));
  } catch (error) {
    if (isStop(error, signal)) {
      log.info(`Run abort trigger received (sessionId=${sessionId}).`);
      return;
    }
    const isProgramFault = PROGRAM_FAULTS.some((type) => error instanceof type);
    log.error(`Run task failed (sessionId=${sessionId}):`, isProgramFault ? error : messageOf(error));
    // Does nothing when `carryOut` has already shown the request; it matters for failures before
    // the graph's own error handling, such as a missing profile.
    events.showRequest(input, startMode);
    events.tellFailure(error);
    throw error;
  } finally {
    // Nobody asks how a stopped run has told its end.
    if (signal.aborted && runId) runtime.doneEmittedForRunIds.delete(runId);
  }
}

function readRunIds({ sessionId, metadata }: AgentRunContext): RunIds {
  const runId = optionalText(metadata?.runId);
  const agentRunId = optionalText(metadata?.agentRunId) ?? runId;
  // With only `runId` 'a' in the metadata, all three ids are 'a'. With neither id, the ledger gets
  // a fresh one while `agentRunId` stays undefined, so no queued notices are looked up for the
  // run.
  return { sessionId, runId, agentRunId, ledgerRunId: agentRunId ?? createRecordId('run') };
}

async function keepLedger(
  runtime: AgentRuntime,
  { ledgerRunId: runId, sessionId }: RunIds,
  { context, input, signal }: AgentTask,
  work: () => Promise<void>,
): Promise<void> {
  const ledger = runtime.collaborators.agentRunLedger;
  const profileId = context.lockedProfileId ?? undefined;
  const finish = (status: EndedRun['status'], error?: string) => {
    ledger?.finishRun(runId, status, error);
    // Not awaited, so the end of the run does not wait for the memory file; the function catches
    // its own failures.
    void recordCompoundingLessons(runtime, { runId, status, error });
  };
  ledger?.startRun({ runId, sessionId, profileId, inputPreview: normalizeInputPayload(input).text });
  try {
    await work();
    finish('completed');
  } catch (error) {
    if (isStop(error, signal)) finish('aborted');
    else finish('failed', messageOf(error));
    throw error;
  }
}

async function carryOut(
  runtime: AgentRuntime,
  checkpointer: MemorySaver,
  { context, input, signal, startMode }: AgentTask,
  ids: RunIds,
  events: RunEvents,
): Promise<void> {
  const { sessionId, ledgerRunId } = ids;
  const { settings } = runtime;
  const binding = runtime.modelBindings.ensure(
    sessionId,
    context.lockedProfileId!,
    settings,
    runtime.modelAdvice,
  );
  const maxTokens = getEffectiveMaxTokensFromBinding(binding);
  // The history and the run must share this one set: secrets added to it during the run are seen
  // when the history is saved, because its size and content are read only then.
  const storedSecrets = new Set<string>();
  const history = new RunHistory(runtime, sessionId, maxTokens, storedSecrets);
  const run: AgentRun = {
    ...ids,
    runtime,
    input,
    startMode,
    flags: resolveRunExperimentalFlags(context, settings),
    binding,
    maxTokens,
    signal,
    interruptionNotice: history.interruptionNotice,
    publish: events.publish,
    storedSecrets,
    messages: history.messages,
  };
  const inputPreview = normalizeInputPayload(input).text.slice(0, INPUT_PREVIEW_LENGTH);
  // Must come after `RunHistory` is built, which reads and clears the marker of an earlier run.
  // Set sooner, this marker would be taken for an interruption.
  history.setMarker({ runId: ledgerRunId, startedAt: Date.now(), inputPreview });
  runtime.runs.add(run);
  // An audit of an earlier run must not correct this one.
  runtime.selfCorrection.clearSession(sessionId);
  try {
    const stepLimit = settings?.recursionLimit ?? DEFAULT_RECURSION_LIMIT;
    await runAgentGraph(run, {
      stepLimit,
      checkpointer,
      onProgress: () => history.saveProgress(run),
      onLeftBehind: () => events.silence(),
    });
    // Stands inside the `try`, so a failed save counts as a failed run, and the handler below
    // attempts to store the conversation once more.
    history.saveFinished(run.messages);
  } catch (error) {
    const request = events.showRequest(input, startMode);
    // A stop at the first approval question leaves the history as it is, since the tool call has
    // done nothing yet. Other stops pass it through `withInterruptedToolCalls`; a failure without
    // a stop does not.
    const hasDoneNothing = events.awaitsFirstApproval && !isRunningGraph(run.messages);
    const messages =
      signal.aborted && !hasDoneNothing ? withInterruptedToolCalls(run.messages, 'stop') : run.messages;
    // The order is that of the chat: history, then the request if no step had shown it, then an
    // answer not yet merged. With 4 messages, a request already shown and a pending answer, 5 are
    // saved. `runAgentGraph` clears `pendingAnswer` after each merge, so an answer is not stored
    // twice.
    history.saveUnfinished(
      [...messages, request, run.pendingAnswer].filter((message) => message !== undefined),
    );
    throw error;
  } finally {
    runtime.runs.delete(run);
    runtime.selfCorrection.clearSession(sessionId);
    // Comes after the saves above, so a process that ends during one of them still leaves the
    // marker for the next run.
    history.clearMarker();
    forgetSecrets(runtime, sessionId, run.storedSecrets);
    // A rejection here would replace the run's own outcome, so it is swallowed.
    await checkpointer.deleteThread(sessionId).catch(() => undefined);
  }
}
