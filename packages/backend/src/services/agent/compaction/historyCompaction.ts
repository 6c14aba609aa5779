import { randomUUID } from 'node:crypto';
import { type ChatMessage, getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { abortIfNeeded, isStop } from '../../../util/async/abort.ts';
import { present } from '../../../util/present.ts';
import { WHAT_HAVE_DONE_IN_THE_PAST_TAG } from '../../AgentHelper/messageTags.ts';
import {
  COMPACTION_SUMMARY_SCHEMA,
  createCompactionSummaryUserPrompt,
} from '../../AgentHelper/prompts/decisionPrompts.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import { buildDynamicRequestHistory } from '../../AgentHelper/utils/messages/requestHistory.ts';
import { isNormalUserRound } from '../../AgentHelper/utils/messages/userRounds.ts';
import { getCompactionModelDecision } from '../../AgentHelper/utils/modelDecisions.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { createHumanMessage } from '../toolCalls/toolMessages.ts';
import { FALLBACK_COMPACTION_FLAG_KEY } from './fallbackExports.ts';
import { buildDeterministicFallbackSummary } from './fallbackSummary.ts';

const log = logger('TokenManager');

/** The newest rounds, which no summary ever takes the place of. */
export const COMPACTION_PROTECTED_NORMAL_USER_ROUNDS = 2;

const guardLog = logger('AgentService_v2', 'history_compaction_guard');

export interface CompactionResult {
  changed: boolean;
  /** The very list that was given when nothing changed. */
  messages: readonly ChatMessage[];
}

interface Summary {
  text: string;
  label: string;
  marks?: Record<string, unknown>;
}

/**
 * Puts a summary of the older history before the protected rounds. Nothing leaves the history: models see it from the
 * newest summary on. Fails only when the run is stopped.
 */
export async function tryCompactHistory(
  run: AgentRun,
  messages: readonly ChatMessage[],
): Promise<CompactionResult> {
  const { sessionId, signal } = run;
  const insertionIndex = findCompactionInsertionIndex(messages);
  const obstacle = findObstacle(messages, insertionIndex);
  if (obstacle) {
    log.info(`Overflow remains but compaction skipped: ${obstacle} (sessionId=${sessionId}).`);
    return { changed: false, messages };
  }
  const messageId = randomUUID();
  run.publish({ type: 'sub_tool_started', messageId, title: 'Compaction...', level: 'info' });
  try {
    const summary = await summarize(run, messages, insertionIndex);
    abortIfNeeded(signal);
    if (!summary) return { changed: false, messages };
    return {
      changed: true,
      messages: insertCompactionSummaryMessage(run, messages, insertionIndex, summary),
    };
  } finally {
    run.publish({ type: 'sub_tool_finished', messageId });
  }
}

/** Where the protected rounds begin; -1 while there is nothing before them. */
function findCompactionInsertionIndex(messages: readonly ChatMessage[]): number {
  let roundCount = 0;
  let insertionIndex = -1;
  for (let index = messages.length - 1; index >= 0; index--) {
    if (!isNormalUserRound(messages[index]!)) continue;
    roundCount++;
    if (roundCount > COMPACTION_PROTECTED_NORMAL_USER_ROUNDS) return insertionIndex;
    insertionIndex = index;
  }
  return -1;
}

function findObstacle(messages: readonly ChatMessage[], insertionIndex: number): string | undefined {
  if (insertionIndex === -1) {
    return `fewer than ${COMPACTION_PROTECTED_NORMAL_USER_ROUNDS + 1} normal user rounds`;
  }
  const isCompacted = messages
    .slice(insertionIndex - 1, insertionIndex + 1)
    .some(TokenManager.hasLastCompactionFlag);
  return isCompacted ? `insertion index=${insertionIndex} already compacted once` : undefined;
}

/** A model's summary, or the one made without a model; nothing when neither could be had. */
async function summarize(
  run: AgentRun,
  messages: readonly ChatMessage[],
  insertionIndex: number,
): Promise<Summary | undefined> {
  let cause: unknown = 'empty compaction summary';
  try {
    const text = await askCompactionModel(run, messages.slice(0, insertionIndex));
    if (text) return { text, label: 'Compaction' };
    guardLog.info('Summary generation returned empty content. using deterministic fallback.');
  } catch (error) {
    if (isStop(error, run.signal)) {
      guardLog.info('Abort trigger received.');
      throw error;
    }
    guardLog.info('Summary generation unavailable. using deterministic fallback.');
    cause = error;
  }
  try {
    return {
      text: await buildDeterministicFallbackSummary(run, messages, insertionIndex, cause),
      label: 'Deterministic fallback compaction',
      marks: { [FALLBACK_COMPACTION_FLAG_KEY]: true },
    };
  } catch (error) {
    if (isStop(error, run.signal)) throw error;
    guardLog.warn('Deterministic fallback compaction failed.', error);
    return undefined;
  }
}

async function askCompactionModel(
  { binding, signal }: AgentRun,
  messages: readonly ChatMessage[],
): Promise<string> {
  const question = createCompactionSummaryUserPrompt({
    protectedRounds: COMPACTION_PROTECTED_NORMAL_USER_ROUNDS,
  });
  const view = buildDynamicRequestHistory([...messages, question], {
    modelSupportsImage: binding.readFileSupport.image,
  });
  const { summary } = await getCompactionModelDecision(
    binding,
    view,
    COMPACTION_SUMMARY_SCHEMA,
    signal,
    'history_compaction',
  );
  return summary.trim();
}

function insertCompactionSummaryMessage(
  run: AgentRun,
  messages: readonly ChatMessage[],
  insertionIndex: number,
  { text, label, marks }: Summary,
): readonly ChatMessage[] {
  const summary = createHumanMessage(`${WHAT_HAVE_DONE_IN_THE_PAST_TAG}${text}`, {
    [TokenManager.LAST_COMPACTION_FLAG_KEY]: true,
    ...marks,
  });
  const older = messages.slice(0, insertionIndex);
  log.info(`${label} inserted summary at index=${insertionIndex} (sessionId=${run.sessionId}).`);
  run.publish({
    type: 'compaction_boundary',
    messageId: randomUUID(),
    ...present({
      boundaryTargetMessageId: getMessageId(messages[insertionIndex]!),
      boundaryPreviousMessageId: older.map(getMessageId).findLast((id) => id !== undefined),
    }),
    summaryMessageId: getMessageId(summary)!,
    protectedNormalRounds: COMPACTION_PROTECTED_NORMAL_USER_ROUNDS,
  });
  return [...older, summary, ...messages.slice(insertionIndex)];
}
