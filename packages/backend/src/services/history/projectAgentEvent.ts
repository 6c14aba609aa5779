/*
 * Turns an agent event into changes of one live chat session and into the actions that describe
 * these changes to clients. An event first removes the questions and retry hints it settles, then
 * goes to the handler listed for its type, which edits the session and returns matching actions.
 * Handlers keep no state of their own: they find their message by backend id, by command id or as
 * the newest one still streaming, so events must arrive in the order in which they happened. Two
 * exported functions change the session without an event, one dropping a question, the other
 * cutting the history at a message.
 */
import { randomUUID } from 'node:crypto';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { titleAfterCut, titleAfterInput } from '@tovrel/shared/chat/chatTitles.ts';
import { isRetryHint, type UiMessage, type UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import {
  boundaryAnchors,
  isBoundaryMarker,
  normalizeBoundaryBackendId,
  normalizeCompactionBoundaryMarkers,
} from '@tovrel/shared/chat/compactionBoundaries.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { present } from '../../util/present.ts';
import {
  type AgentEventFields,
  finishCommand,
  MESSAGE_DRAFTS,
  type MessageDraft,
} from './agentEventMessages.ts';
import type { LiveUiSession } from './LiveUiSession.ts';

const log = logger('UIHistoryService');

type Projection = (live: LiveUiSession, event: AgentEventFields) => UiUpdateAction[];

/** How each event changes the chat view; events without an entry leave it as it is. */
const PROJECTIONS: Partial<Record<AgentEvent['type'], Projection>> = {
  user_input: addUserInput,
  say: appendAnswer,
  command_started: startMessage,
  command_waits: showWait,
  command_finished: finishCommandMessage,
  command_ask: askUser,
  tool_call: showToolCall,
  file_edit: startMessage,
  file_read: startMessage,
  sub_tool_started: startMessage,
  sub_tool_delta: appendOutput,
  sub_tool_finished: finishProgressBlock,
  compaction_boundary: placeBoundaryMarker,
  remove_message: removeAnswer,
  alert: startMessage,
  tokens_count: addMessage,
  // DONE comes after the error message, so an error during an answer yields UPDATE_MESSAGE,
  // ADD_MESSAGE, DONE.
  error: (live, event) => [...startMessage(live, event), { type: 'DONE', sessionId: live.session.id }],
  done: finishRun,
  rollback: rollBack,
};

/** By these, a step tells that the question it asked the user is answered. */
const ANSWERING_EVENTS: ReadonlySet<AgentEvent['type']> = new Set([
  'command_started',
  'command_finished',
  'command_ask',
  'tool_call',
  'file_edit',
  'file_read',
  'sub_tool_started',
  'sub_tool_finished',
]);

/** Between two runs nobody waits for an answer and nothing is tried again, whatever became of the last run. */
const RUN_BOUNDARIES: ReadonlySet<AgentEvent['type']> = new Set(['user_input', 'done', 'error']);

/**
 * Changes the session as the event tells, and returns the actions by which every client changes its own copy in the
 * same way.
 */
export function projectAgentEvent(live: LiveUiSession, event: AgentEvent): UiUpdateAction[] {
  // The order matters: spreads are evaluated left to right, so settled messages are gone before
  // the handler searches for an index. A command_started for 'c' after a command_ask for 'c' thus
  // yields REMOVE_MESSAGE, then ADD_MESSAGE.
  return [...dropSettled(live, event), ...(PROJECTIONS[event.type]?.(live, event) ?? [])];
}

/** Every client hears that a question is gone: the answer may have come from another one, or from none. */
function dropSettled(live: LiveUiSession, { type, messageId }: AgentEventFields): UiUpdateAction[] {
  const endsAll = RUN_BOUNDARIES.has(type);
  if (!endsAll && !ANSWERING_EVENTS.has(type)) return [];
  // With questions open for 'c' and 'd', a command_started for 'c' settles the first alone, while
  // user_input, done or error settles both. Retry hints go at these run boundaries and not when a
  // step answers.
  const isSettled = (message: UiMessage) =>
    message.type === 'ask'
      ? endsAll || message.backendMessageId === messageId
      : endsAll && isRetryHint(message);
  return drop(live, isSettled);
}

/**
 * Finds the question by its approval id, not by the backend id that events carry. The result is
 * empty if no such question is open.
 */
export function dropQuestion(live: LiveUiSession, approvalId: string): UiUpdateAction[] {
  return drop(live, ({ type, metadata }) => type === 'ask' && metadata?.approvalId === approvalId);
}

/**
 * The predicate runs twice for a message and must give the same answer both times. Dropped
 * messages are collected before the session is rearranged, because their ids are needed for the
 * actions; with nothing to drop, the session is left untouched.
 */
function drop(live: LiveUiSession, isDropped: (message: UiMessage) => boolean): UiUpdateAction[] {
  const dropped = live.messages.filter(isDropped);
  if (dropped.length === 0) return [];
  live.rearrange(live.messages.filter((message) => !isDropped(message)));
  return dropped.map((message) => removal(live, message));
}

function addUserInput(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  // Runs before the input is added, so the title is worked out from the messages that preceded it.
  live.session.title = titleAfterInput(live.session.title, live.messages, event.content ?? '');
  return addMessage(live, event);
}

/**
 * Leaves a streaming message open, unlike startMessage. An event type without a draft, or a draft
 * function that returns nothing, changes nothing.
 */
function addMessage(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const draft = MESSAGE_DRAFTS[event.type]?.(event);
  return draft ? [append(live, draft, event)] : [];
}

/** Adds a message that closes what was being written before it. */
function startMessage(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  // Closing must come first: a new message that streams would otherwise be the newest one
  // streaming and be closed at once.
  return [...stopLatestStreaming(live), ...addMessage(live, event)];
}

/** A question does not end the step that asks it, which goes on once it is answered. */
function askUser(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  // The check for undefined keeps a question without an id from matching a streaming message that
  // has none either.
  const isFromStep = ({ streaming, backendMessageId }: UiMessage) =>
    streaming && backendMessageId !== undefined && backendMessageId === event.messageId;
  return live.messages.some(isFromStep) ? addMessage(live, event) : startMessage(live, event);
}

function appendAnswer(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  // An empty content falls through to outputDelta, since `||` skips '' as well as undefined.
  const chunk = event.content || event.outputDelta || '';
  const last = live.messages.at(-1);
  // Just the very last message can be continued; anything added after it, even a token count,
  // makes the next piece a new message. The ids of the pieces are not compared.
  if (last?.role === 'assistant' && last.type === 'text' && last.streaming) {
    // The session stores the whole text, while the action carries the new piece: after 'one ' and
    // 'two' the session holds 'one two' and the action 'two'.
    live.update(live.messages.length - 1, { content: last.content + chunk });
    return [{ type: 'APPEND_CONTENT', sessionId: live.session.id, messageId: last.id, content: chunk }];
  }
  const draft: MessageDraft = { role: 'assistant', type: 'text', content: chunk, streaming: true };
  return [...stopLatestStreaming(live), append(live, draft, event)];
}

/** The answer of a call takes the place of the block that has shown the call at work. */
function showToolCall(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const index = event.messageId ? findBackendMessage(live, event.messageId) : -1;
  // An index of -1 reads undefined here, so a call without a matching block becomes a new message.
  // The subToolTitle tells a progress block from other messages with the same backend id.
  if (!live.messages[index]?.metadata?.subToolTitle) return startMessage(live, event);
  const { metadata, ...draft } = MESSAGE_DRAFTS.tool_call!(event);
  // The message keeps its id and place, but its metadata is replaced as a whole, so the block's
  // title does not survive in the finished call.
  return [patch(live, index, { ...draft, metadata: present(metadata!) })];
}

/**
 * A given id that matches nothing yields -1 and does not fall back to the newest running command,
 * so the end of an unknown command cannot close another one.
 */
function findCommand(live: LiveUiSession, { commandId }: AgentEventFields): number {
  return commandId
    ? live.messages.findIndex((message) => message.metadata?.commandId === commandId)
    : live.messages.findLastIndex((message) => message.type === 'command' && message.streaming);
}

function showWait(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const index = findCommand(live, event);
  if (index === -1) return [];
  // A false becomes undefined and is spread in after the old metadata, so it overrides an earlier
  // true.
  const isLineAwaited = event.isLineAwaited || undefined;
  return [patch(live, index, { metadata: present({ ...live.messages[index]!.metadata, isLineAwaited }) })];
}

function finishCommandMessage(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const index = findCommand(live, event);
  if (index === -1) return [];
  // The old metadata goes in because the patch replaces the whole object: tab name and isNowait
  // survive the end of a command this way.
  const metadata = present(finishCommand(live.messages[index]!.metadata, event));
  return [patch(live, index, { metadata, streaming: false })];
}

function appendOutput(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const index = findProgressBlock(live, event);
  if (index === -1) return [];
  const { id: messageId, metadata } = live.messages[index]!;
  const outputDelta = event.outputDelta ?? '';
  // A block without output starts from '', so a first delta 'text' gives 'text'. The action
  // carries the delta alone.
  live.update(index, { metadata: { ...metadata, output: (metadata?.output ?? '') + outputDelta } });
  return [{ type: 'APPEND_OUTPUT', sessionId: live.session.id, messageId, outputDelta }];
}

function finishProgressBlock(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const index = findProgressBlock(live, event);
  return index === -1 ? [] : [patch(live, index, { streaming: false })];
}

function findProgressBlock(live: LiveUiSession, { messageId }: AgentEventFields): number {
  // Given an id, neither type nor streaming is checked, and the first match wins. After
  // sub_tool_started and command_ask, both for 'c', a delta for 'c' therefore reaches the step and
  // not the question.
  if (messageId) return findBackendMessage(live, messageId);
  const types: UiMessage['type'][] = ['sub_tool', 'reasoning', 'compaction'];
  return live.messages.findLastIndex((message) => message.streaming && types.includes(message.type));
}

function finishRun(live: LiveUiSession): UiUpdateAction[] {
  const actions = stopLatestStreaming(live);
  // stopLatestStreaming closes one message and reports it; others still streaming are closed here
  // in the session without an UPDATE_MESSAGE of their own.
  live.messages.forEach((message, index) => {
    if (message.streaming) live.update(index, { streaming: false });
  });
  return [...actions, { type: 'DONE', sessionId: live.session.id }];
}

function removeAnswer(live: LiveUiSession, { messageId }: AgentEventFields): UiUpdateAction[] {
  // Searches from the end, so of two answers with the same id the later one goes. Without an id it
  // is the newest assistant message of whatever type.
  const index = live.messages.findLastIndex(
    (message) => message.role === 'assistant' && (!messageId || message.backendMessageId === messageId),
  );
  if (index === -1) return [];
  // The former list is kept for comparison: normalizing can remove markers too, and whatever is
  // missing afterwards gets its own REMOVE_MESSAGE.
  const before = live.messages;
  live.rearrange(normalizeCompactionBoundaryMarkers(before.toSpliced(index, 1)));
  // A marker that stood at the message goes with it.
  const remaining = new Set(live.messages.map((message) => message.id));
  return before.filter((message) => !remaining.has(message.id)).map((message) => removal(live, message));
}

function rollBack(live: LiveUiSession, { messageId }: AgentEventFields): UiUpdateAction[] {
  // The cut happens inside this condition. The id in the ROLLBACK action is the backend id,
  // whereas the other actions built here name a message by its own id.
  if (!messageId || cutAtMessage(live, messageId) === 0) return [];
  return [{ type: 'ROLLBACK', sessionId: live.session.id, messageId }];
}

/** Removes the first message with that backend id and everything after it; answers how many messages went. */
export function cutAtMessage(live: LiveUiSession, backendMessageId: string): number {
  const index = findBackendMessage(live, backendMessageId);
  if (index === -1) return 0;
  // With five messages and a match at index 3, two go. Markers that normalizing then takes from
  // the remaining part are not counted.
  const removedCount = live.messages.length - index;
  // Must precede the cut, because the title is derived from the uncut list and the index.
  live.session.title = titleAfterCut(live.session.title, live.messages, index);
  live.rearrange(normalizeCompactionBoundaryMarkers(live.messages.slice(0, index)));
  return removedCount;
}

function placeBoundaryMarker(live: LiveUiSession, event: AgentEventFields): UiUpdateAction[] {
  const targetId = normalizeBoundaryBackendId(event.boundaryTargetMessageId);
  const previousId = normalizeBoundaryBackendId(event.boundaryPreviousMessageId);
  const summaryId = normalizeBoundaryBackendId(event.summaryMessageId);
  // The target wins if both ids are given, and then decides the placement too; the previous
  // message counts only without a target.
  const anchorBackendMessageId = targetId || previousId;
  if (!anchorBackendMessageId) return [];

  const message = createMessage(
    {
      role: 'system',
      type: 'compaction_boundary',
      content: '',
      metadata: {
        compactionBoundaryTargetBackendMessageId: targetId || undefined,
        compactionBoundaryPreviousBackendMessageId: previousId || undefined,
        compactionBoundarySummaryBackendMessageId: summaryId || undefined,
        compactionBoundaryProtectedNormalRounds: event.protectedNormalRounds,
      },
      streaming: false,
    },
    event,
  );
  if (live.messages.some((existing) => marksSameBoundary(existing, message))) return [];

  const anchorIndex = findBackendMessage(live, anchorBackendMessageId);
  if (anchorIndex === -1) {
    log.warn(
      `Dropped compaction boundary marker because its UI anchor was not found (target=${targetId || 'none'}, previous=${previousId || 'none'}).`,
    );
    return [];
  }
  // Read before the marker is inserted: placed before its anchor, the marker takes over this very
  // index.
  const anchorMessageId = live.messages[anchorIndex]!.id;
  const placement = targetId ? 'before' : 'after';
  // For an anchor at index 3 the marker goes to 3 if it is the target, and to 4 if it is the
  // previous message.
  const position = targetId ? anchorIndex : anchorIndex + 1;
  live.rearrange(normalizeCompactionBoundaryMarkers(live.messages.toSpliced(position, 0, message)));
  const sessionId = live.session.id;
  return [{ type: 'INSERT_MESSAGE', sessionId, message, anchorMessageId, anchorBackendMessageId, placement }];
}

/**
 * One shared id is enough: the backend id, the summary or the target. Empty ids are excluded, or
 * two markers without a summary would count as the same boundary.
 */
function marksSameBoundary(existing: UiMessage, marker: UiMessage): boolean {
  if (!isBoundaryMarker(existing)) return false;
  const [old, added] = [boundaryAnchors(existing), boundaryAnchors(marker)];
  return (
    (marker.backendMessageId !== undefined && existing.backendMessageId === marker.backendMessageId) ||
    (added.summaryId !== '' && old.summaryId === added.summaryId) ||
    (added.targetId !== '' && old.targetId === added.targetId)
  );
}

/** Ends the newest message that is still being written, if there is one. */
function stopLatestStreaming(live: LiveUiSession): UiUpdateAction[] {
  const index = live.messages.findLastIndex((message) => message.streaming);
  return index === -1 ? [] : [patch(live, index, { streaming: false })];
}

function findBackendMessage(live: LiveUiSession, backendMessageId: string): number {
  return live.messages.findIndex((message) => message.backendMessageId === backendMessageId);
}

/**
 * The same changes go to the session and into the action, which keeps both sides alike. Metadata
 * is not merged, so a caller that wants to keep old fields must include them.
 */
function patch(live: LiveUiSession, index: number, changes: Partial<Omit<UiMessage, 'id'>>): UiUpdateAction {
  live.update(index, changes);
  const { id: messageId } = live.messages[index]!;
  return { type: 'UPDATE_MESSAGE', sessionId: live.session.id, messageId, patch: changes };
}

function removal(live: LiveUiSession, { id: messageId }: UiMessage): UiUpdateAction {
  return { type: 'REMOVE_MESSAGE', sessionId: live.session.id, messageId };
}

function append(live: LiveUiSession, draft: MessageDraft, event: AgentEventFields): UiUpdateAction {
  const message = createMessage(draft, event);
  live.append(message);
  return { type: 'ADD_MESSAGE', sessionId: live.session.id, message };
}

/**
 * The random id identifies one message; the backend id comes from the event and can repeat, as
 * with a step and the question it asks.
 */
function createMessage(draft: MessageDraft, { type, messageId }: AgentEventFields): UiMessage {
  return present({
    ...draft,
    metadata: draft.metadata && present(draft.metadata),
    id: randomUUID(),
    timestamp: Date.now(),
    // Token counts belong to no step of the agent.
    backendMessageId: type === 'tokens_count' ? undefined : messageId,
  });
}
