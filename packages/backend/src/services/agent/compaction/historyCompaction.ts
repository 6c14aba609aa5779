/*
 * Shortens what a model sees of a long conversation by inserting a summary message into the
 * history. An insertion index is chosen first, and an obstacle there ends the attempt before
 * anything is published. Otherwise the compaction model is asked about the messages before that
 * index, and a deterministic summary takes over when it fails or answers nothing. The marks on the
 * inserted message matter later: they keep the same place from being compacted twice and let the
 * exports of fallback summaries be found again.
 */
import { randomUUID } from 'node:crypto';
import { type ChatMessage, getMessageId } from '@tovrel/shared/chat/chatMessages.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { abortIfNeeded, isStop } from '../../../util/async/abort.ts';
import { present } from '../../../util/present.ts';
import { clipTextMiddle } from '../../../util/text/clipText.ts';
import { WHAT_HAVE_DONE_IN_THE_PAST_TAG } from '../../AgentHelper/messageTags.ts';
import {
  COMPACTION_SUMMARY_SCHEMA,
  createCompactionSummaryUserPrompt,
} from '../../AgentHelper/prompts/decisionPrompts.ts';
import { listToldSystemInfo, recallSystemInfo } from '../../AgentHelper/prompts/systemInfoPrompt.ts';
import { TokenManager } from '../../AgentHelper/TokenManager.ts';
import { extractText } from '../../AgentHelper/utils/messages/messageText.ts';
import { buildDynamicRequestHistory } from '../../AgentHelper/utils/messages/requestHistory.ts';
import { isNormalUserRound } from '../../AgentHelper/utils/messages/userRounds.ts';
import { getCompactionModelDecision } from '../../AgentHelper/utils/modelDecisions.ts';
import type { AgentRun } from '../run/AgentRun.ts';
import { createHumanMessage } from '../toolCalls/toolMessages.ts';
import { FALLBACK_COMPACTION_FLAG_KEY } from './fallbackExports.ts';
import { buildDeterministicFallbackSummary } from './fallbackSummary.ts';

const log = logger('TokenManager');

/** The newest rounds, of which a summary takes the place only when a model can take nothing else. */
export const COMPACTION_PROTECTED_NORMAL_USER_ROUNDS = 2;

/** Longer requests hold data, of which the summary tells. */
const MAX_QUOTED_REQUEST_CHARS = 8000;

const guardLog = logger('AgentService_v2', 'history_compaction_guard');

/**
 * With changed set, messages is a new list; the given one is not altered.
 */
export interface CompactionResult {
  changed: boolean;
  /** The very list that was given when nothing changed. */
  messages: readonly ChatMessage[];
}

/**
 * The label is for the log alone. The marks end up in the additional_kwargs of the summary
 * message, where a fallback is recognized by them.
 */
interface Summary {
  text: string;
  label: string;
  marks?: Record<string, unknown>;
}

/**
 * Puts a summary of the older history before the protected rounds; without any, before the newest step of the round that
 * runs. Nothing leaves the history: models see it from the newest summary on. Fails only when the run is stopped.
 */
export async function tryCompactHistory(
  run: AgentRun,
  messages: readonly ChatMessage[],
  protectedRounds = COMPACTION_PROTECTED_NORMAL_USER_ROUNDS,
): Promise<CompactionResult> {
  const { sessionId, signal } = run;
  const insertionIndex =
    protectedRounds > 0
      ? findCompactionInsertionIndex(messages, protectedRounds)
      : findNewestStepIndex(messages);
  // Checked before the banner opens, so a skipped compaction leaves no events behind.
  const obstacle = findObstacle(messages, insertionIndex, protectedRounds);
  if (obstacle) {
    log.info(`Overflow remains but compaction skipped: ${obstacle} (sessionId=${sessionId}).`);
    return { changed: false, messages };
  }
  // Shared by the opening and the closing event, which belong together by it.
  const messageId = randomUUID();
  run.publish({ type: 'sub_tool_started', messageId, title: 'Compaction...', level: 'info' });
  try {
    const summary = await summarize(run, messages, insertionIndex, protectedRounds);
    // Catches a stop that came after the summary was ready, before a boundary is published for it.
    abortIfNeeded(signal);
    if (!summary) return { changed: false, messages };
    return {
      changed: true,
      messages: insertCompactionSummaryMessage(run, messages, insertionIndex, summary, protectedRounds),
    };
  } finally {
    // Runs on success, on a missing summary and on a stop, so an opened banner is closed in each
    // case.
    run.publish({ type: 'sub_tool_finished', messageId });
  }
}

/** Where the protected rounds begin; -1 while there is nothing before them. */
function findCompactionInsertionIndex(messages: readonly ChatMessage[], protectedRounds: number): number {
  // Walks back from the end and remembers the oldest protected request. It answers only once one
  // more round is found before it. With requests at 1, 3, 5 and 7 and two protected rounds, 7 and
  // 5 are passed, and the one at 3 makes it answer 5. With requests at 1 and 3 the loop runs out
  // and the answer is -1.
  let roundCount = 0;
  let insertionIndex = -1;
  for (let index = messages.length - 1; index >= 0; index--) {
    if (!isNormalUserRound(messages[index]!)) continue;
    roundCount++;
    if (roundCount > protectedRounds) return insertionIndex;
    insertionIndex = index;
  }
  return -1;
}

/** Where the newest step of the running round begins; -1 while it has no older one. */
function findNewestStepIndex(messages: readonly ChatMessage[]): number {
  // A step begins with a message that calls tools; its results follow it.
  const isStep = ({ data }: ChatMessage) => (data.tool_calls?.length ?? 0) > 0;
  const newest = messages.findLastIndex(isStep);
  // With the request at 1 and calls at 2 and 4 the answer is 4. With a call at 2 alone, or none
  // since the request, it is -1. Without any call newest is -1, so the first comparison already
  // holds.
  const isAlone =
    newest <= messages.findLastIndex(isNormalUserRound) || !messages.slice(0, newest).some(isStep);
  return isAlone ? -1 : newest;
}

function findObstacle(
  messages: readonly ChatMessage[],
  insertionIndex: number,
  protectedRounds: number,
): string | undefined {
  // Has to come first, as the slice below makes sense only for a real index. Both finders answer
  // at least 1 otherwise, so its start is not negative.
  if (insertionIndex === -1) {
    return protectedRounds > 0 ? `fewer than ${protectedRounds + 1} normal user rounds` : 'no older steps';
  }
  // Looks at the message before the insertion point and the one at it. A summary at 5 blocks an
  // insertion at 6 until newer rounds or steps move that point on.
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
  protectedRounds: number,
): Promise<Summary | undefined> {
  // Stays as the reason when the model answers with nothing; an error replaces it below.
  let cause: unknown = 'empty compaction summary';
  try {
    const text = await askCompactionModel(run, messages.slice(0, insertionIndex), protectedRounds);
    if (text) return { text, label: 'Compaction' };
    guardLog.info('Summary generation returned empty content. using deterministic fallback.');
  } catch (error) {
    // A stop must not lead to a fallback, which would write an export for a run that has ended.
    if (isStop(error, run.signal)) {
      guardLog.info('Abort trigger received.');
      throw error;
    }
    guardLog.info('Summary generation unavailable. using deterministic fallback.');
    cause = error;
  }
  // A try of its own: if the fallback fails as well, the history stays unchanged and the run can
  // go on.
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
  protectedRounds: number,
): Promise<string> {
  // The question goes behind the older messages before the view is made. That view starts from the
  // newest earlier summary, so the new one builds on it instead of on the messages it hides.
  const question = createCompactionSummaryUserPrompt({ protectedRounds });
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
  // An answer of mere white space becomes empty and so leads to the fallback.
  return summary.trim();
}

function insertCompactionSummaryMessage(
  run: AgentRun,
  messages: readonly ChatMessage[],
  insertionIndex: number,
  { text, label, marks }: Summary,
  protectedRounds: number,
): readonly ChatMessage[] {
  // With protected rounds the request stands behind the summary and remains visible, so it needs
  // no quote.
  const request = protectedRounds === 0 ? quoteRequest(messages) : '';
  const older = messages.slice(0, insertionIndex);
  const newer = messages.slice(insertionIndex);
  // System info told in the older part goes out of sight with it, so it is collected here, along
  // with what the newer messages still tell.
  const workspace = recallSystemInfo(
    listToldSystemInfo(buildDynamicRequestHistory(older)),
    listToldSystemInfo(newer),
  );
  // The first flag marks the message as a compaction summary, which findObstacle looks for; the
  // marks of a fallback join it.
  const summary = createHumanMessage(`${WHAT_HAVE_DONE_IN_THE_PAST_TAG}${text}${request}${workspace}`, {
    [TokenManager.LAST_COMPACTION_FLAG_KEY]: true,
    ...marks,
  });
  log.info(`${label} inserted summary at index=${insertionIndex} (sessionId=${run.sessionId}).`);
  // Names the messages on both sides of the summary, such as answer-2 and ask-3. Older messages
  // without an id are passed over in the search for the previous one.
  run.publish({
    type: 'compaction_boundary',
    messageId: randomUUID(),
    ...present({
      boundaryTargetMessageId: getMessageId(messages[insertionIndex]!),
      boundaryPreviousMessageId: older.map(getMessageId).findLast((id) => id !== undefined),
    }),
    summaryMessageId: getMessageId(summary)!,
    protectedNormalRounds: protectedRounds,
  });
  // The older messages stay in the list, as later exports and the chat history still refer to
  // them.
  return [...older, summary, ...newer];
}

/** What the model is working on, which then stands before the summary and so out of its sight. */
function quoteRequest(messages: readonly ChatMessage[]): string {
  // Without a normal user round the quote is empty.
  const content = messages.findLast(isNormalUserRound)?.data.content ?? '';
  return `\n\nThe request that is being worked on:\n${clipTextMiddle(extractText(content), MAX_QUOTED_REQUEST_CHARS)}`;
}
