/*
 * Takes one task from its locked profile to a stored conversation. `runAgent` does the bookkeeping
 * around `carryOut`, which binds the models, restores the history into an `AgentRun`, hands it to
 * `runGraph` and saves what comes out. The run marker is set just before the graph starts and
 * cleared after the save, so a later run that finds one takes the last run for interrupted. Errors
 * pass upward: `carryOut` stores the unfinished state and rethrows, and `runAgent` decides whether
 * it was a stop or a failure.
 */
import type { StartMode } from '@tovrel/shared/agentEvents.ts';
import type { ChatMessage } from '@tovrel/shared/chatMessages.ts';
import type { ChatSession } from '@tovrel/shared/chatSessions.ts';
import { isAbortError } from '../../util/abort.ts';
import { createRecordId } from '../../util/createRecordId.ts';
import type { MemorySaver } from '../AgentHelper/utils/MemorySaver.ts';
import { resolveRunExperimentalFlags } from '../AgentHelper/utils/runExperimentalFlags.ts';
import { sanitizeStoredMessagesForChatRuntime } from '../AgentHelper/utils/storedMessages.ts';
import type { AgentRun } from './AgentRun.ts';
import type { AgentRuntime } from './AgentRuntime.ts';
import { createInterruptionNotice } from './interruptionNotice.ts';
import { runGraph } from './runGraph.ts';
import { type AgentRunContext, textOfInput, type UserInputPayload } from './runInput.ts';
import { getEffectiveMaxTokensFromBinding } from './SessionModelBindings.ts';
import { withMessageId } from './toolMessages.ts';
import { messageOf } from './toolResultText.ts';
import { updateSessionFromMessages } from './updateSessionFromMessages.ts';

/** Steps of a run when the settings name no limit. */
const DEFAULT_STEP_LIMIT = 200;

/** Characters of the request by which a marker of an interrupted run recalls it. */
const INPUT_PREVIEW_LENGTH = 500;

export interface AgentTask {
  context: AgentRunContext;
  input: UserInputPayload;
  signal: AbortSignal;
  startMode: StartMode;
}

/**
 * `runId` and `agentRunId` may be missing, but `ledgerRunId` has a value in every case, so the
 * ledger and the run marker can rely on it.
 */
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
  const { context, signal } = task;
  const ids = readRunIds(context);
  const { sessionId, ledgerRunId } = ids;
  // Checked before the ledger entry is opened, so a refused task leaves none unfinished.
  // `carryOut` relies on this check when it asserts that the profile is set.
  if (!context.lockedProfileId) {
    const error = new Error(`Missing locked profile for session ${sessionId}`);
    reportFailure(runtime, ids, error);
    throw error;
  }
  const ledger = runtime.collaborators.agentRunLedger;
  ledger?.startRun({
    runId: ledgerRunId,
    sessionId,
    profileId: context.lockedProfileId,
    inputPreview: textOfInput(task.input),
  });
  // This state is kept by session, not by run. It is cleared on both sides of the run so that an
  // instruction queued for one task does not steer the next.
  runtime.selfCorrection.clearSession(sessionId);
  let failure: unknown;
  let status: 'completed' | 'aborted' | 'failed' = 'completed';
  try {
    await carryOut(runtime, checkpointer, task, ids);
  } catch (error) {
    // Whatever a stopped run fails with, it fails because of the stop.
    status = signal.aborted || isAbortError(error) ? 'aborted' : 'failed';
    // Kept instead of thrown at once, so that the bookkeeping below runs for all three outcomes.
    failure = error;
  }
  runtime.selfCorrection.clearSession(sessionId);
  ledger?.finishRun(ledgerRunId, status, status === 'failed' ? messageOf(failure) : undefined);
  // A checkpoint that cannot be deleted must not turn a completed run into a failed one.
  await checkpointer.deleteThread(sessionId).catch(() => undefined);
  // Nobody asks how a stopped run has told its end.
  if (signal.aborted && ids.runId) runtime.doneEmittedForRunIds.delete(ids.runId);
  // A stop ends in a normal return; only a failure is reported and thrown on.
  if (status === 'aborted') {
    console.log(`[AgentService_v2] Run abort trigger received (sessionId=${sessionId}).`);
  } else if (status === 'failed') {
    console.error(`[AgentService_v2] Run task failed (sessionId=${sessionId}):`, failure);
    reportFailure(runtime, ids, failure);
    throw failure;
  }
}

/**
 * With only `runId` "a", all three ids are "a". With `agentRunId` "b" as well, the ledger uses "b"
 * while `runId` stays "a". With neither, just the ledger gets an id, a newly created one.
 */
function readRunIds({ sessionId, metadata }: AgentRunContext): RunIds {
  const runId = readText(metadata?.runId);
  const agentRunId = readText(metadata?.agentRunId) ?? runId;
  return { sessionId, runId, agentRunId, ledgerRunId: agentRunId ?? createRecordId('run') };
}

/**
 * The metadata is untyped. An empty string counts as missing, so that the `??` chain in
 * `readRunIds` moves on to the next id.
 */
function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/**
 * Swallows its own failures, because both callers go on to throw the error that really matters.
 */
function reportFailure(runtime: AgentRuntime, { sessionId, runId }: RunIds, error: unknown): void {
  try {
    runtime.helpers.sendEvent(sessionId, {
      type: 'error',
      message: messageOf(error),
      details: runtime.helpers.extractErrorDetails(error),
    });
    // Reached only when sending did not throw, so a run whose error event failed to go out is not
    // recorded as having told its end.
    if (runId) runtime.doneEmittedForRunIds.add(runId);
  } catch (failure) {
    console.warn('[AgentService_v2] Failed to tell the user of a failed run:', failure);
  }
}

async function carryOut(
  runtime: AgentRuntime,
  checkpointer: MemorySaver,
  { context, input, signal, startMode }: AgentTask,
  ids: RunIds,
): Promise<void> {
  const { sessionId, ledgerRunId } = ids;
  const { services, settings, modelBindings } = runtime;
  const history = services.chatHistoryService;
  // A session that is already bound to this profile gets its existing binding back, with the
  // models it started with.
  const binding = modelBindings.ensure(sessionId, context.lockedProfileId!, settings);
  const maxTokens = getEffectiveMaxTokensFromBinding(binding);
  const stored = history.loadSession(sessionId);
  const session = stored ?? createSession(sessionId, maxTokens);

  // A step left behind after a stop still holds this run's `publish`. The flag mutes it, so that
  // its late events do not mix with those of the next run.
  let isSilenced = false;
  const run: AgentRun = {
    ...ids,
    runtime,
    input,
    startMode,
    flags: resolveRunExperimentalFlags(context, settings),
    binding,
    maxTokens,
    signal,
    interruptionNotice: stored ? takeInterruptionNotice(runtime, sessionId) : undefined,
    publish: (event) => {
      if (!isSilenced) runtime.helpers.sendEvent(sessionId, event);
    },
    messages: restoreMessages(session),
  };
  const inputPreview = textOfInput(input).slice(0, INPUT_PREVIEW_LENGTH);
  // Must come after `takeInterruptionNotice`, which reads and clears the marker of the run before;
  // the other way round, this run would find its own marker and report itself as interrupted.
  history.setRunMarker(sessionId, { runId: ledgerRunId, startedAt: Date.now(), inputPreview });
  try {
    await runGraph(run, {
      stepLimit: settings?.recursionLimit ?? DEFAULT_STEP_LIMIT,
      checkpointer,
      onLeftBehind: () => {
        isSilenced = true;
      },
    });
    save(run, session, run.messages);
  } catch (error) {
    // Stored before the rethrow, so the work done so far is already kept when `runAgent` learns of
    // the failure.
    saveUnfinished(run, session);
    throw error;
  } finally {
    // Runs after the save and also for stops and failures, so the marker survives only if the
    // process ends before this point.
    clearRunMarker(run);
  }
}

/**
 * Called from a `finally` block, where a throw would replace the run's own outcome; hence the
 * warning only.
 */
function clearRunMarker({ runtime, sessionId }: AgentRun): void {
  try {
    runtime.services.chatHistoryService.clearRunMarker(sessionId);
  } catch (error) {
    console.warn(`[AgentService_v2] Failed to clear the run marker of session ${sessionId}:`, error);
  }
}

/**
 * Lives only in memory until `save` stores it.
 */
function createSession(id: string, lastProfileMaxTokens: number): ChatSession {
  return { id, title: 'New Session', messages: new Map(), lastCheckpointOffset: 0, lastProfileMaxTokens };
}

function restoreMessages(session: ChatSession): readonly ChatMessage[] {
  const { messages, removedCount } = sanitizeStoredMessagesForChatRuntime([...session.messages.values()]);
  if (removedCount > 0) {
    console.warn(
      `[AgentService_v2] Dropped ${removedCount} invalid stored message(s) before restoring session history (sessionId=${session.id}).`,
    );
  }
  // Matches by object identity: a message stays only if the sanitizer handed back the very object
  // that is stored. Going through the map again recovers the key, which the sanitizer's list no
  // longer has.
  const usable = new Set(messages);
  // Old conversations name some messages only here, and the chat view knows them by these names.
  return [...session.messages].flatMap(([id, message]) =>
    usable.has(message) ? withMessageId(message, id) : [],
  );
}

/** What the model must know when the process ended during the session's last run. */
function takeInterruptionNotice({ services }: AgentRuntime, sessionId: string): ChatMessage | undefined {
  const marker = services.chatHistoryService.getRunMarker(sessionId);
  if (!marker) return undefined;
  // Cleared as soon as it is read, so the notice is given to one run only.
  services.chatHistoryService.clearRunMarker(sessionId);
  console.warn(
    `[AgentService_v2] Restored session ${sessionId} after an interrupted run (${marker.runId}); injected interruption notice into context.`,
  );
  return createInterruptionNotice(marker);
}

function save(run: AgentRun, session: ChatSession, messages: readonly ChatMessage[]): void {
  const { services, settings } = run.runtime;
  updateSessionFromMessages(session, messages, run.maxTokens, {
    keepRawResponses: settings?.debugMode === true,
  });
  services.chatHistoryService.saveSession(session);
}

/** Stores what a stopped or failed run has done up to its last finished step, and the answer it was writing. */
function saveUnfinished(run: AgentRun, session: ChatSession): void {
  // The partial answer is not part of `run.messages`, which holds finished steps, so it is put at
  // the end here.
  const messages = run.partialAnswer ? [...run.messages, run.partialAnswer] : run.messages;
  // A run that ended before it had any message stores nothing, so a new session does not appear
  // empty in the history.
  if (messages.length === 0) return;
  try {
    session.lastCheckpointOffset = messages.length;
    save(run, session, messages);
  } catch (error) {
    // Only logged, because `carryOut` is about to rethrow the error that ended the run, and this
    // one must not take its place.
    console.warn('[AgentService_v2] Failed to save session from checkpoint:', error);
  }
}
