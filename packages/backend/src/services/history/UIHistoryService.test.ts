/*
 * Runs the chat-view history service against real SQLite files in temporary directories and
 * compares three views of a session: the service's list in memory, the rows in the store, and the
 * list a window builds from the returned actions. A seeded generator feeds long random event
 * sequences to all three; the tests after it pin down single rules, such as what survives a killed
 * process, how failed writes are retried, and when sessions leave memory. Faked timers and mocked
 * store methods stand in for waiting and disk errors. Services are disposed in the test body,
 * before the store is closed in an `after` hook.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { type TestContext, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import type { UiMessage, UiUpdateAction } from '@tovrel/shared/chat/chatView.ts';
import { normalizeCompactionBoundaryMarkers } from '@tovrel/shared/chat/compactionBoundaries.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openSqliteDatabase } from '../../util/disk/openSqliteDatabase.ts';
import { HistorySqliteStore } from './HistorySqliteStore.ts';
import { UIHistoryService } from './UIHistoryService.ts';
import { buildUiSessionSummary } from './uiHistoryHelpers.ts';

/**
 * Gives each caller a database of its own; the hook closes it even when the test fails.
 */
function openStore(t: TestContext): HistorySqliteStore {
  const store = new HistorySqliteStore({ filePath: join(temporaryDirectory(t), 'history.sqlite') });
  t.after(() => store.close());
  return store;
}

/** The list of a window: it knows nothing but the actions, as they arrive over the wire. */
class ClientView {
  messages: UiMessage[];

  constructor(messages: UiMessage[]) {
    // Copied, so that the view shares no object with the service and cannot be right merely
    // because the service changed it.
    this.messages = overTheWire(messages);
  }

  apply(action: UiUpdateAction): void {
    const { messages } = this;
    switch (action.type) {
      case 'ADD_MESSAGE':
        messages.push(action.message);
        break;
      case 'INSERT_MESSAGE': {
        const anchor = messages.findIndex((message) => message.id === action.anchorMessageId);
        messages.splice(action.placement === 'after' ? anchor + 1 : anchor, 0, action.message);
        // An insertion can move messages around the compaction markers. The service keeps its list
        // normalized, so the client has to do the same to end up with an equal one.
        this.messages = normalizeCompactionBoundaryMarkers(messages);
        break;
      }
      case 'REMOVE_MESSAGE':
        this.messages = messages.filter((message) => message.id !== action.messageId);
        break;
      case 'APPEND_CONTENT':
        // Carries only the new piece, so an action that is lost or applied twice shows up as a
        // different text.
        this.#change(action.messageId, ({ content }) => ({ content: content + action.content }));
        break;
      case 'APPEND_OUTPUT':
        // The first piece may arrive before there is any output, or any metadata; it then starts
        // from an empty string.
        this.#change(action.messageId, ({ metadata }) => ({
          metadata: { ...metadata, output: (metadata?.output ?? '') + action.outputDelta },
        }));
        break;
      case 'UPDATE_MESSAGE':
        // The merge is shallow: a patch that holds `metadata` replaces the whole object, so the
        // service must send it complete.
        this.#change(action.messageId, () => action.patch);
        break;
      case 'ROLLBACK': {
        // Looks for the backend's id, not the view's own, and drops the found message with
        // everything after it. The message must be there: an index of -1 would make `slice` cut
        // off just the last one.
        const cut = messages.findIndex((message) => message.backendMessageId === action.messageId);
        this.messages = normalizeCompactionBoundaryMarkers(messages.slice(0, cut));
        break;
      }
    }
  }

  #change(messageId: string, changes: (message: UiMessage) => Partial<UiMessage>): void {
    const index = this.messages.findIndex((message) => message.id === messageId);
    // Puts a changed copy in place of the message, as the service does with its own list.
    this.messages[index] = { ...this.messages[index]!, ...changes(this.messages[index]!) };
  }
}

function overTheWire<Value>(value: Value): Value {
  // JSON drops keys whose value is undefined, and the strict `deepEqual` tells a missing key from
  // an undefined one. A message of the service that holds such a key would therefore differ from
  // the client's.
  return JSON.parse(JSON.stringify(value));
}

/** Approvals are taken out by whoever answers them, and never stored. */
function withoutApprovals(messages: readonly UiMessage[]): UiMessage[] {
  return messages.filter((message) => message.type !== 'ask');
}

/** A small generator of pseudo-random numbers, so that a failing sequence can be run again by its seed. */
function createRandom(seed: number) {
  let state = seed;
  return (limit: number) => {
    // `Math.imul` keeps the product within 32 bits, and `>>> 0` makes the sum unsigned; a negative
    // state would give negative indexes. Seed 1 leads to 1,015,568,748, which is about 0.236 of 2
    // ** 32, so `random(6)` gives 1.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

/** Any event, about any message of the session so far, in any order. */
function createEvent(random: (limit: number) => number, step: number): AgentEvent {
  // Ranges from 0 to the current step. Many steps create no message under their id, so events also
  // point at messages that do not exist.
  const conversationId = () => `message-${random(step + 1)}`;
  // A small pool that grows slowly, so that starts, deltas and ends often meet on one id: 0 to 3
  // at step 0, 0 to 13 at step 40. A fractional limit is fine, as the result is rounded down.
  const toolId = () => `tool-${random(4 + step / 4)}`;
  const messageId = `message-${step}`;
  const command = { command: 'uptime', tabName: 'web-1' };
  // Functions rather than ready events, so that only the chosen one draws further numbers.
  const events: (() => AgentEvent)[] = [
    () => ({ type: 'user_input', messageId, content: `input ${step}`, inputKind: 'normal' }),
    () => ({ type: 'say', messageId: random(2) ? messageId : conversationId(), content: `word ${step} ` }),
    () => ({ type: 'say', messageId, content: `word ${step} ` }),
    () => {
      // Drawn once and used for both ids; two draws would mostly give a message and a command that
      // do not belong together.
      const id = toolId();
      return { type: 'command_started', messageId: id, commandId: id, isNowait: random(2) === 1, ...command };
    },
    () => {
      // Independent of any start, so a command may end that never began, or end twice.
      const id = toolId();
      return {
        type: 'command_finished',
        messageId: id,
        commandId: id,
        exitCode: 0,
        outputDelta: 'up',
        ...command,
      };
    },
    () => ({
      type: 'command_ask',
      messageId: toolId(),
      approvalId: 'a',
      command: 'reboot',
      toolName: 'exec',
    }),
    () => ({ type: 'sub_tool_started', messageId: toolId(), title: random(2) ? 'Reasoning...' : 'Wait' }),
    () => ({ type: 'sub_tool_delta', messageId: random(4) ? toolId() : '', outputDelta: `line ${step}\n` }),
    () => ({ type: 'sub_tool_finished', messageId: toolId() }),
    () => ({ type: 'tool_call', messageId: toolId(), toolName: 'search', input: '{}', output: 'found' }),
    () => ({ type: 'alert', messageId: `retry-${step}`, message: 'again', level: 'info' }),
    () => ({ type: 'tokens_count', modelName: 'm', totalTokens: step, maxTokens: 1000 }),
    () => ({
      type: 'compaction_boundary',
      messageId,
      boundaryTargetMessageId: random(3) ? conversationId() : '',
      boundaryPreviousMessageId: conversationId(),
      summaryMessageId: `summary-${random(step + 1)}`,
      protectedNormalRounds: 2,
    }),
    () => ({ type: 'remove_message', messageId: conversationId() }),
    () => ({ type: 'done' }),
    () => ({ type: 'error', message: 'failed' }),
    () => ({ type: 'rollback', messageId: `message-${Math.max(0, step - random(20))}` }),
  ];
  // The choice is the first number drawn for an event, and those inside the event follow. Changing
  // the list or the order of draws changes what each seed stands for.
  return events[random(events.length)]!();
}

test('clients that replay the actions, and the store after a flush, hold the list of the service', (t) => {
  t.mock.method(console, 'warn', () => {});
  const store = openStore(t);
  // The seeds share one store, so each writes to a session of its own.
  for (let seed = 1; seed <= 150; seed++) {
    const random = createRandom(seed);
    const sessionId = `generated-${seed}`;
    let service = new UIHistoryService({ store });
    let client = new ClientView([]);
    const history: unknown[] = [];
    for (let step = 0; step < 80; step++) {
      const event = createEvent(random, step);
      // Flushes and restarts are noted here as well, because they are part of what must be
      // repeated to reach a failure again.
      history.push(event);
      for (const action of service.recordEvent(sessionId, event)) client.apply(overTheWire(action));
      const live = withoutApprovals(service.getMessages(sessionId));
      const trace = () => `seed ${seed}: ${JSON.stringify(history, null, 1)}`;
      assert.deepEqual(withoutApprovals(client.messages), live, trace());
      // Normalizing must change nothing, which shows that the service's list already is in the
      // form that clients arrive at.
      assert.deepEqual(normalizeCompactionBoundaryMarkers(live), live, trace());

      if (random(6) === 0) {
        history.push('flush');
        service.flush();
        // The session may be unknown to the store if no event so far has created it.
        const stored = store.loadUiSession(sessionId)?.messages ?? [];
        assert.deepEqual(
          stored,
          live.map((message) => ({ streaming: false, ...message })),
          trace(),
        );
      }
      if (random(25) === 0) {
        history.push('restart');
        service.dispose();
        service = new UIHistoryService({ store });
        // A window that connects after a restart begins with the list of the new service and
        // follows the actions from there.
        client = new ClientView(service.getMessages(sessionId));
      }
    }
    service.dispose();
  }
});

test('a process that is killed while an answer streams in leaves what it flushed; any other end leaves all', async (t) => {
  // `column` chooses the number in the child's last line that the stored words must reach: the
  // second after SIGKILL, which leaves the process no chance to write, the first for the other
  // endings.
  const endings: { signal?: NodeJS.Signals; exitAt?: number; column: number }[] = [
    { signal: 'SIGKILL', column: 1 },
    { signal: 'SIGTERM', column: 0 },
    { exitAt: 530, column: 0 },
  ];
  for (const { signal = null, exitAt = Infinity, column } of endings) {
    const filePath = join(temporaryDirectory(t), 'history.sqlite');
    const fixture = fileURLToPath(import.meta.resolve('@tovrel/testing/model/streamEvents.ts'));
    // Without `exitAt` the child is given "Infinity" and goes on until the signal ends it.
    const child = spawn(process.execPath, [fixture, filePath, `${exitAt}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Listened for before the output is read, since the child may exit while the loop below is
    // still busy.
    const exited = once(child, 'exit');
    let lastLine: string[] = [];
    for await (const line of createInterface({ input: child.stdout })) {
      lastLine = line.split(' ');
      // Lines that were already in the pipe are still read after the signal, so `lastLine` ends up
      // as the last thing the child managed to report.
      if (signal && Number(lastLine[1]) >= 500) child.kill(signal);
    }
    // Node gives either an exit code or a signal. A child that caught SIGTERM and then left with a
    // code of its own would fail here.
    assert.deepEqual(await exited, [signal ? null : 1, signal]);

    // Checked on the bare file, before a store opens it. The row is spread into a plain object
    // because strict equality also compares prototypes.
    const database = openSqliteDatabase(filePath);
    assert.deepEqual(
      { ...database.prepare<{ integrity_check: string }>('PRAGMA integrity_check').get() },
      { integrity_check: 'ok' },
    );
    database.close();
    const store = new HistorySqliteStore({ filePath });
    // The second message is the streamed answer, whose words are the numbers 1, 2, 3 and so on.
    const words = store.loadUiSession('s')!.messages[1]!.content.trim().split(' ');
    const promised = Number(lastLine[column]);
    // More may be left than was promised, since the child can write once more after its last line.
    assert.ok(words.length >= promised, `${words.length} words are left of ${promised}`);
    // Counting up without a gap proves that no piece was lost or written twice in the middle.
    assert.deepEqual(
      words,
      words.map((_, index) => `${index + 1}`),
    );
    // Asks for one stored backend message for each full 50 of the second number: a last line with
    // 520 there needs at least 10.
    assert.ok(store.loadChatSession('s')!.messages.length >= Math.floor(Number(lastLine[1]) / 50));
    store.close();
  }
});

test('a history whose list of chats is damaged is named, with the way out', (t) => {
  const filePath = join(temporaryDirectory(t), 'history.sqlite');
  // Creates the tables and indexes, then lets go of the file.
  new HistorySqliteStore({ filePath }).close();
  const database = openSqliteDatabase(filePath);
  // SQLite numbers its pages from 1, hence the minus one: root page 5 with pages of 4096 bytes
  // covers the bytes from 16,384 up to 20,480.
  const { start, end } = database
    .prepare<{ start: number; end: number }>(
      `SELECT (rootpage - 1) * page_size AS start, rootpage * page_size AS end
       FROM sqlite_master, pragma_page_size WHERE name = 'idx_ui_sessions_updated_at'`,
    )
    .get()!;
  database.close();
  // Overwrites the page of this one index and leaves the rest alone, after the connection is
  // closed, so that nothing writes over the damage.
  writeFileSync(filePath, readFileSync(filePath).fill('x', start, end));

  // Stands outside `assert.throws`: opening the store must still work, and the failure must come
  // from the service when it reads the list of chats.
  const store = new HistorySqliteStore({ filePath });
  t.after(() => store.close());
  assert.throws(() => new UIHistoryService({ store }), /history\.sqlite cannot be opened: .* Move it away/);
});

/**
 * With the default id, repeated calls add to the same message, which is how a streamed answer
 * arrives.
 */
const say = (content: string, messageId = 'answer'): AgentEvent => ({ type: 'say', messageId, content });
const ask = (messageId: string, content: string): AgentEvent => ({
  type: 'user_input',
  messageId,
  content,
  inputKind: 'normal',
});
/**
 * Shared by the approval and the start of the command, so that the service can tell that they
 * belong together.
 */
const step = { messageId: 'step', commandId: 'step', command: 'reboot', tabName: 'web-1' };
const approval: AgentEvent = { type: 'command_ask', approvalId: 'step', toolName: 'exec_command', ...step };

test('a pending approval outlives a flush in memory only, and goes with its answer or its run', (t) => {
  const store = openStore(t);
  const service = new UIHistoryService({ store });
  const endings: AgentEvent[] = [
    { type: 'command_started', isNowait: false, ...step },
    { type: 'done' },
    ask('next', 'Never mind'),
  ];
  // Each ending gets a session of its own, named after the type of the event.
  for (const ending of endings) {
    const types = () => service.getMessages(ending.type).map((message) => message.type);
    service.recordEvent(ending.type, approval);
    service.flush();
    assert.deepEqual(types(), ['ask']);
    // The session itself has been stored, only without its approval.
    assert.deepEqual(store.loadUiSession(ending.type)!.messages, []);
    const actions = service.recordEvent(ending.type, ending);
    assert.ok(!types().includes('ask'), ending.type);
    // The removal must come first, so that a window drops the question before it shows what came
    // of it.
    assert.equal(actions[0]?.type, 'REMOVE_MESSAGE', ending.type);
  }
  service.dispose();
});

test('a failed incremental write is made good by a full one, also for what is still being written', (t) => {
  const store = openStore(t);
  const service = new UIHistoryService({ store });
  service.recordEvent('s', say('half'));
  // Only the incremental write is broken; `saveUiSessions`, the full one, still works.
  const append = t.mock.method(store, 'appendUiSessionMessages', () => {
    throw new Error('disk I/O error');
  });
  service.flush();
  append.mock.restore();
  service.recordEvent('s', say(' and half'));
  service.recordEvent('s', { type: 'done' });
  service.flush();
  // Both halves must be there: the failed flush may not count the first one as stored.
  assert.equal(store.loadUiSession('s')!.messages[0]!.content, 'half and half');
  service.dispose();
});

test('a stream without a pause is written all the same', (t) => {
  // Enabled before the service exists, so that its timers are the faked ones.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const store = openStore(t);
  const service = new UIHistoryService({ store });
  for (let second = 0; second < 12; second++) {
    service.recordEvent('s', say('x'));
    t.mock.timers.tick(1000);
  }
  // Ten of the twelve pieces are stored, so the last write fell between the tenth event and the
  // eleventh. A delay that began again with each event could be put off for as long as the stream
  // goes on.
  assert.equal(store.loadUiSession('s')?.messages[0]?.content, 'x'.repeat(10));
  service.dispose();
});

test('a session that cannot be written holds up no other, and is written as soon as it can be', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  // Keeps the expected error out of the output and lets the test count it.
  const logged = t.mock.method(console, 'error', () => {});
  const store = openStore(t);
  const service = new UIHistoryService({ store });
  service.recordEvent('bad', say('text'));
  service.recordEvent('good', say('text'));
  // Fetched before the mock takes its place. It is a bare function now, which is why it is called
  // below with the store as `this`.
  const { appendUiSessionMessages } = store;
  const fail = () => {
    throw new Error('disk I/O error');
  };
  // The full write fails too, so that "bad" has no second way into the store, while "good" passes
  // through to the real method.
  const mocks = [
    t.mock.method(store, 'appendUiSessionMessages', (...args: Parameters<typeof appendUiSessionMessages>) =>
      args[0] === 'bad' ? fail() : appendUiSessionMessages.apply(store, args),
    ),
    t.mock.method(store, 'saveUiSessions', fail),
  ];
  t.mock.timers.tick(1500);
  assert.equal(logged.mock.callCount(), 1);
  assert.deepEqual(
    store.listUiSessionSummaries().map(({ id }) => id),
    ['good'],
  );
  for (const { mock } of mocks) mock.restore();
  // No further event is recorded, so the service has to try again of its own accord.
  t.mock.timers.tick(5000);
  assert.ok(store.loadUiSession('bad'));
  service.dispose();
});

test('sessions can be renamed, branched, rolled back and deleted, in memory and in the store', (t) => {
  const store = openStore(t);
  const service = new UIHistoryService({ store });
  // Compares memory with the store each time. Nothing here calls `flush()`, so renaming,
  // branching, rolling back and deleting must write by themselves.
  const contents = (id: string) => {
    const live = service.getMessages(id).map((message) => message.content);
    assert.deepEqual(store.loadUiSession(id)?.messages.map((message) => message.content) ?? [], live);
    return live;
  };
  for (const event of [ask('q1', 'First\n question'), say('A', 'a1'), ask('q2', 'Second'), say('B', 'a2')]) {
    service.recordEvent('s', event);
  }

  service.renameSession('s', 'Mine');
  assert.equal(store.loadUiSession('s')!.title, 'Mine');
  // A blank name takes the given title back, and that of the first question returns, with its line
  // break folded into a space.
  service.renameSession('s', ' ');
  assert.equal(store.loadUiSession('s')!.title, 'First question');

  // The branch includes the message it is made from, here `q1` and `a1`; a blank title becomes
  // "Branch".
  assert.deepEqual(service.branchFromMessage('s', 'b', 'a1', ' '), {
    ok: true,
    sessionId: 'b',
    title: 'Branch',
    messageCount: 2,
  });
  assert.deepEqual(contents('b'), ['First\n question', 'A']);
  assert.deepEqual(service.branchFromMessage('s', 'c', 'gone', ''), {
    ok: false,
    reason: 'Branch target UI message not found.',
  });

  // The result is the number of removed messages: 0 for an unknown id, 2 for `q2` with the answer
  // after it.
  assert.equal(service.rollbackToMessage('s', 'gone'), 0);
  assert.equal(service.rollbackToMessage('s', 'q2'), 2);
  assert.deepEqual(contents('s'), ['First\n question', 'A']);
  service.recordEvent('s', { type: 'rollback', messageId: 'a1' });
  assert.deepEqual(contents('s'), ['First\n question']);

  service.deleteSessions(['s', ' ']);
  // The end of a command may arrive after its chat was deleted, and must not bring the chat back,
  // either as a session or in the list of summaries.
  const lateEnd = { messageId: 'a1', command: 'sleep 9', commandId: 'a1', tabName: 'Local', exitCode: 0 };
  service.recordEvent('s', { type: 'command_finished', ...lateEnd, outputDelta: '' });
  assert.deepEqual(contents('s'), []);
  assert.deepEqual(
    service.getAllSessionSummaries().map(({ id, lastMessagePreview }) => [id, lastMessagePreview]),
    [['b', 'A']],
  );
  service.dispose();
});

test('a chat loses the name that its first message gave it with that message, and no other', (t) => {
  const service = new UIHistoryService({ store: openStore(t) });
  // Named before it has any message, so the first question must not overwrite the name.
  service.renameSession('named before', 'Mine');
  for (const id of ['unnamed', 'named', 'named before']) service.recordEvent(id, ask('q1', 'First'));
  service.renameSession('named', 'Mine');
  const titles = () => ['unnamed', 'named', 'named before'].map((id) => service.getSession(id)!.title);
  // Each round checks the titles and then records an event: "First" is followed by the rollback of
  // `q1`, which leaves "New Chat", and `q2` then gives the title "Second".
  for (const title of ['First', 'New Chat', 'Second']) {
    assert.deepEqual(titles(), [title, 'Mine', 'Mine']);
    const event = title === 'First' ? ({ type: 'rollback', messageId: 'q1' } as const) : ask('q2', 'Second');
    for (const id of ['unnamed', 'named', 'named before']) service.recordEvent(id, event);
  }
  service.dispose();
});

test('a chat that was stored without a title has that of its first question before anybody opens it', (t) => {
  const store = openStore(t);
  const messages: UiMessage[] = [
    { id: 'q', role: 'user', type: 'text', content: 'Check\nthe disks', timestamp: 0 },
  ];
  const session = { id: 's', title: 'New Chat', messages, updatedAt: 0 };
  // Session and summary both go in with the placeholder title, so the better one can only come
  // from the service.
  store.saveUiSessions([{ session, summary: buildUiSessionSummary(session) }]);
  const service = new UIHistoryService({ store });
  // Asks for the summary alone; the messages have not been requested through the service.
  assert.equal(service.getSessionSummary('s')?.title, 'Check the disks');
  service.dispose();
});

test('a branch does not say for ever that a command goes on, of whose end only its own chat is told', (t) => {
  const service = new UIHistoryService({ store: openStore(t) });
  const command = { messageId: 'c', command: 'sleep 9', commandId: 'c', tabName: 'Local', isNowait: true };
  service.recordEvent('s', { type: 'command_started', ...command });
  // Branched while the command is running, so the copy holds a command without an end.
  service.branchFromMessage('s', 'branch', 'c', '');
  service.recordEvent('s', { type: 'command_finished', ...command, exitCode: 0, outputDelta: '' });
  const ends = ['s', 'branch'].map((id) => service.getMessages(id)[0]!.metadata);
  // The end is recorded for "s" only. The branch has to mark its copy as unreported, or it would
  // show a running command for good.
  assert.deepEqual([ends[0]!.exitCode, ends[1]!.unseen], [0, 'unreported']);
  service.dispose();
});

test('a long-running host lets go of resting sessions and reads them again when needed', (t) => {
  const store = openStore(t);
  const service = new UIHistoryService({ store });
  const load = t.mock.method(store, 'loadUiSession');
  const ids = Array.from({ length: 100 }, (_, index) => `s${index}`);
  for (const id of ids) {
    service.recordEvent(id, say(`Answer of ${id}`));
    // "s0" is left without an end, so it still counts as being written and must stay in memory.
    if (id !== 's0') service.recordEvent(id, { type: 'done' });
    service.flush();
  }
  // Loads made while the sessions were being recorded do not matter here.
  load.mock.resetCalls();
  service.recordEvent('s0', say(', still being written'));
  assert.equal(load.mock.callCount(), 0);
  assert.equal(service.getMessages('s1')[0]!.content, 'Answer of s1');
  // One load shows that "s1" had been let go and was read from the store when it was asked for.
  assert.equal(load.mock.callCount(), 1);
  // The summaries stay complete, whether or not the sessions themselves are in memory.
  assert.equal(service.getAllSessionSummaries().length, ids.length);

  service.recordEvent('s1', ask('q', 'Not written yet'));
  // Reading the other sessions would push "s1" out if it were at rest. Its new message is not
  // stored yet, so letting go of it here would lose the message.
  for (const id of ids) service.getMessages(id);
  service.flush();
  assert.equal(store.loadUiSession('s1')!.messages.at(-1)!.content, 'Not written yet');
  service.dispose();
});
