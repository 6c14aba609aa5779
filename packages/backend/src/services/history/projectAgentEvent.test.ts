/*
 * Runs short sequences of agent events through projectAgentEvent and compares two results: the
 * types of the returned actions, joined in order, and chosen fields of the message that stands
 * last in the session afterwards. The table holds the input and the expectations, and the loop at
 * the end turns an entry into a test of its own. Events of one case share a session, so an event
 * meets the messages its predecessors left; between cases nothing is shared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import type { AgentEventFields } from './agentEventMessages.ts';
import { LiveUiSession } from './LiveUiSession.ts';
import { projectAgentEvent } from './projectAgentEvent.ts';

/**
 * The actions are compared as one string, so their order and number count as well as their kinds.
 * A case without `last` checks the actions alone.
 */
interface Case {
  title: string;
  /** Events as they may come: fields can be missing. */
  events: AgentEventFields[];
  /** The kinds of the resulting actions. */
  actions: string;
  /** What the last message shows, field by field. */
  last?: Partial<UiMessage>;
}

/**
 * Message id and command id are both 'c': the first lets the event settle a question asked under
 * 'c', the second lets command_finished find the message again.
 */
const started: AgentEventFields = { type: 'command_started', messageId: 'c', commandId: 'c', isNowait: true };

/**
 * In the token count case, 'a' becomes a streaming answer and the count is added without closing
 * it. When 'b' comes, the last message is the count, so 'a' is closed (UPDATE_MESSAGE) and 'b'
 * starts a message of its own (ADD_MESSAGE). In the case of the answer taken back, 'partial' and
 * 'whole' share the id 'a'; the search runs from the end, so 'whole' goes, and the later
 * remove_message for 'u' does nothing because that message is the user's.
 */
const cases: Case[] = [
  {
    title: 'pieces of one answer are one message',
    events: [
      { type: 'say', messageId: 'a', content: 'one ' },
      { type: 'say', messageId: 'a', content: 'two' },
    ],
    actions: 'ADD_MESSAGE APPEND_CONTENT',
    last: { content: 'one two', streaming: true, backendMessageId: 'a' },
  },
  {
    title: 'a token count parts an answer',
    events: [
      { type: 'say', content: 'a' },
      { type: 'tokens_count', messageId: 't' },
      { type: 'say', content: 'b' },
    ],
    actions: 'ADD_MESSAGE ADD_MESSAGE UPDATE_MESSAGE ADD_MESSAGE',
    last: { content: 'b' },
  },
  {
    title: 'the answer of a call takes the place of what has shown it at work',
    events: [
      { type: 'sub_tool_started', messageId: 'c', title: 'search' },
      { type: 'tool_call', messageId: 'c', toolName: 'search', input: '{}', output: 'found' },
    ],
    actions: 'ADD_MESSAGE UPDATE_MESSAGE',
    last: {
      type: 'tool_call',
      content: '{}',
      streaming: false,
      metadata: { toolName: 'search', output: 'found' },
    },
  },
  {
    title: 'a command takes the place of the question that allowed it',
    events: [{ type: 'command_ask', messageId: 'c' }, started],
    actions: 'ADD_MESSAGE REMOVE_MESSAGE ADD_MESSAGE',
    last: { type: 'command' },
  },
  {
    title: 'a step that has asked is still at work when it is answered',
    events: [
      { type: 'sub_tool_started', messageId: 'c', title: 'Fleet' },
      { type: 'command_ask', messageId: 'c' },
      { type: 'sub_tool_delta', messageId: 'c', outputDelta: 'up' },
    ],
    actions: 'ADD_MESSAGE ADD_MESSAGE APPEND_OUTPUT',
  },
  {
    title: 'a failed command tells why, and keeps what its end does not mention',
    events: [
      started,
      { type: 'command_finished', commandId: 'c', exitCode: -1, outputDelta: 'out', message: 'lost' },
      { type: 'command_finished', commandId: 'unknown', exitCode: 0 },
    ],
    actions: 'ADD_MESSAGE UPDATE_MESSAGE',
    last: {
      streaming: false,
      metadata: {
        commandId: 'c',
        tabName: 'Terminal',
        isNowait: true,
        collapsed: false,
        exitCode: -1,
        output: 'out\nError: lost',
      },
    },
  },
  {
    title: 'without an id, the newest running command is the one that ended',
    events: [started, { type: 'tokens_count' }, { type: 'command_finished', exitCode: 0 }],
    actions: 'ADD_MESSAGE ADD_MESSAGE UPDATE_MESSAGE',
  },
  {
    title: 'a block named after its tool, closed without an id',
    events: [
      { type: 'sub_tool_started', toolName: 'read_terminal_tab' },
      { type: 'sub_tool_delta', outputDelta: 'text' },
      { type: 'sub_tool_delta', messageId: 'unknown', outputDelta: 'lost' },
      { type: 'sub_tool_finished' },
    ],
    actions: 'ADD_MESSAGE APPEND_OUTPUT UPDATE_MESSAGE',
    last: {
      type: 'sub_tool',
      streaming: false,
      metadata: { subToolTitle: 'read_terminal_tab', output: 'text', subToolLevel: 'info', collapsed: true },
    },
  },
  {
    title: 'the heading tells a compaction',
    events: [{ type: 'sub_tool_started', title: ' COMPACTION of history' }],
    actions: 'ADD_MESSAGE',
    last: { type: 'compaction' },
  },
  {
    title: 'a file that could not be read is a warning',
    events: [{ type: 'file_read', tabName: 'web-01', output: 'Error: no such file' }],
    actions: 'ADD_MESSAGE',
    last: {
      metadata: {
        subToolTitle: 'Read: unknown',
        tabName: 'web-01',
        subToolLevel: 'warning',
        output: 'Error: no such file',
        collapsed: true,
      },
    },
  },
  {
    title: 'taking back an answer spares the partial one before it',
    events: [
      { type: 'say', messageId: 'a', content: 'partial' },
      { type: 'alert', message: 'again' },
      { type: 'say', messageId: 'a', content: 'whole' },
      { type: 'remove_message', messageId: 'a' },
      { type: 'user_input', messageId: 'u' },
      { type: 'remove_message', messageId: 'u' },
    ],
    actions: 'ADD_MESSAGE UPDATE_MESSAGE ADD_MESSAGE ADD_MESSAGE REMOVE_MESSAGE ADD_MESSAGE',
    last: { role: 'user' },
  },
  {
    title: 'a failure ends the run',
    events: [{ type: 'say', content: 'a' }, { type: 'error' }],
    actions: 'ADD_MESSAGE UPDATE_MESSAGE ADD_MESSAGE DONE',
    last: { content: 'Unknown error', metadata: { details: '' } },
  },
  {
    title: 'nothing is said to be tried again once the run is over',
    events: [
      { type: 'user_input' },
      { type: 'alert', message: 'Retrying...', level: 'info' },
      { type: 'alert', message: 'Careful', level: 'warning' },
      { type: 'alert', message: 'Retrying...', level: 'info' },
      { type: 'done' },
    ],
    actions: 'ADD_MESSAGE ADD_MESSAGE ADD_MESSAGE ADD_MESSAGE REMOVE_MESSAGE REMOVE_MESSAGE DONE',
    last: { content: 'Careful' },
  },
  {
    title: 'a compaction is marked once, before the message that it kept',
    events: [
      { type: 'user_input', messageId: 'u' },
      { type: 'compaction_boundary', boundaryTargetMessageId: 'u', summaryMessageId: 's' },
      { type: 'compaction_boundary', boundaryPreviousMessageId: 'u', summaryMessageId: 's' },
      { type: 'compaction_boundary', boundaryTargetMessageId: ' ' },
    ],
    actions: 'ADD_MESSAGE INSERT_MESSAGE',
    last: { role: 'user' },
  },
  { title: 'a debug record shows nothing', events: [{ type: 'debug_history' }], actions: '' },
];

for (const { title, events, actions, last } of cases) {
  test(title, () => {
    // The projection changes the session in place, so one shared between tests would carry
    // messages over into the next case.
    const live = new LiveUiSession({ id: 's', title: '', messages: [], updatedAt: 0 });
    // Projects the events in list order, on which the results depend, and flattens the lists, so
    // an event without actions leaves no trace in the result. The cast lets cases leave out
    // fields.
    const happened = events.flatMap((event) => projectAgentEvent(live, event as AgentEvent));
    // No actions at all join to '', which is what the debug record case expects.
    assert.equal(happened.map((action) => action.type).join(' '), actions);
    // Taken from the session and not from the actions, so the case also shows that the session
    // itself was changed.
    const message = live.messages.at(-1);
    // Fields not named in `last` go unchecked, among them the random id and the timestamp, which
    // differ from run to run.
    for (const [field, value] of Object.entries(last ?? {})) {
      // The comparison is strict and deep: a named metadata object must match as a whole, so a
      // leftover subToolTitle on an answered tool call would fail. The field's name becomes the
      // failure message.
      assert.deepEqual(message?.[field as keyof UiMessage], value, field);
    }
  });
}
