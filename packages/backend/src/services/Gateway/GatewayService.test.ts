/*
 * Tests in which order the gateway runs, stops, deletes and cuts sessions, and how it carries
 * replies, background work and notices between clients and runs. startGateway joins a
 * GatewayService and a history store on disk with a scripted agent and a recording transport,
 * which write into one shared log. Several tests keep the promises of their dispatches and await
 * them later, because such a promise lasts as long as its run. The order of the log entries is
 * then what proves the rule.
 */
import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import type { AgentEventSender } from '@tovrel/shared/chat/agentEvents.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { createAbortError } from '../../util/async/abort.ts';
import type { ToolExecutionContext } from '../AgentHelper/ToolExecutionContext.ts';
import { CommandApprovals } from '../AgentHelper/tools/commands/CommandApprovals.ts';
import { listenForSkip } from '../AgentHelper/tools/commands/execCommandRun.ts';
import type { GatewayHooks } from '../agent/GatewayHooks.ts';
import { HistorySqliteStore } from '../history/HistorySqliteStore.ts';
import { UIHistoryService } from '../history/UIHistoryService.ts';
import { GatewayService } from './GatewayService.ts';
import type { GatewayAgent } from './sessions/GatewayAgent.ts';

/**
 * The work of one agent run as a test scripts it; what it throws passes through the agent's run to
 * the gateway.
 */
type ScriptedRun = (run: {
  runId: string;
  signal: AbortSignal;
  sendEvent: AgentEventSender;
}) => Promise<void>;

/** Runs until it is stopped, and then takes its time to save. */
const workUntilStopped: ScriptedRun = async ({ signal }) => {
  // The listener hears only an abort that is still to come, so the signal must not be aborted yet
  // when the run begins.
  const stopped = Promise.withResolvers<void>();
  signal.addEventListener('abort', () => stopped.resolve());
  await stopped.promise;
  // These turns of the event loop keep the run alive after the abort. A gateway that did not wait
  // for it would delete, cut or start something before the "end" entry, and the log would show it.
  for (let turn = 0; turn < 5; turn++) await setImmediate();
  throw createAbortError();
};

/**
 * Each call has its own database, log and gateway, so tests share no sessions. The default run
 * ends only when it is stopped; a test that uses it must stop, replace or delete its runs, or shut
 * the gateway down, before it can await them.
 */
function startGateway(t: TestContext, run: ScriptedRun = workUntilStopped) {
  const store = new HistorySqliteStore({ filePath: join(temporaryDirectory(t), 'history.sqlite') });
  const uiHistory = new UIHistoryService({ store });
  // The history service is disposed of before the store that it uses is closed.
  t.after(() => {
    uiHistory.dispose();
    store.close();
  });

  /** What happened, in order: runs, changes of the stored conversation, and what clients saw. */
  const log: string[] = [];
  const agentRunIds: string[] = [];
  // Emits the input's text as the event name when its run starts. The event is not kept, so a test
  // has to call once before the run can begin.
  const runStarts = new EventEmitter();
  // Ids of runs that have already told clients of their end. A scripted run adds its own id when
  // it has sent a final event itself.
  const doneRunIds = new Set<string>();
  const hooks: GatewayHooks = {};
  // Makes a setter that stores the hook under its name, so a test can call what the gateway hands
  // to the agent just as a running agent would.
  const keep =
    <Name extends keyof GatewayHooks>(name: Name) =>
    (hook: GatewayHooks[Name]) => {
      hooks[name] = hook;
    };
  let sendEvent: AgentEventSender = () => {};
  const agent: GatewayAgent = {
    setEventPublisher: (publisher) => {
      sendEvent = publisher;
    },
    setFeedbackWaiter: keep('waitForFeedback'),
    setQueuedInsertionProvider: keep('queuedInsertionProvider'),
    setQueuedInsertionAcknowledger: keep('queuedInsertionAcknowledger'),
    setQueuedInsertionAvailabilityWaiter: keep('queuedInsertionAvailabilityWaiter'),
    setQueuedInsertionEnqueuer: keep('queuedInsertionEnqueuer'),
    setBackgroundExecCommandRegistrar: keep('backgroundExecCommandRegistrar'),
    setBackgroundExecCommandCompleter: keep('backgroundExecCommandCompleter'),
    setUnfinishedBackgroundExecCommandProvider: keep('unfinishedBackgroundExecCommandProvider'),
    setBackgroundFileTransferRegistrar: keep('backgroundFileTransferRegistrar'),
    setBackgroundFileTransferCompleter: keep('backgroundFileTransferCompleter'),
    setUnfinishedBackgroundFileTransferProvider: keep('unfinishedBackgroundFileTransferProvider'),
    async run({ sessionId, metadata }, input, signal, startMode) {
      log.push(`start ${input} ${startMode}`);
      agentRunIds.push(metadata.agentRunId!);
      runStarts.emit(String(input));
      // The message id is derived from the input, so a test can name a message before it exists:
      // input "b" becomes "m-b", the target of the rollback test.
      sendEvent(sessionId, {
        type: 'user_input',
        messageId: `m-${input}`,
        content: String(input),
        inputKind: startMode,
      });
      // The finally logs the end of failed and stopped runs as well; without it the log could not
      // show that a run was over before the next step.
      try {
        await run({ signal, runId: metadata.runId!, sendEvent });
      } finally {
        log.push(`end ${input}`);
      }
    },
    // The delete answers true once for a run that was marked and false after that, so a question
    // about the end also clears the mark.
    emittedDoneForRun: (runId) => doneRunIds.delete(runId),
    releaseSessionModelBinding: () => log.push('release'),
    listStoredChatSessionSummaries: () => store.listChatSessionSummaries(),
    exportChatSession: (sessionId) => store.loadChatSession(sessionId),
    deleteChatSession: (sessionId) => agent.deleteChatSessions([sessionId]),
    async deleteChatSessions(sessionIds) {
      // The pause makes the deletion truly asynchronous, so a caller that did not await it would
      // be found out.
      await setImmediate();
      uiHistory.deleteSessions(sessionIds);
      log.push(`delete ${sessionIds}`);
    },
    renameChatSession: (sessionId, title) => uiHistory.renameSession(sessionId, title),
    // Two entries with a pause between them show whether a run starts in the middle of a cut and
    // not just after its beginning.
    async rollbackToMessage() {
      log.push('cut');
      await setImmediate();
      log.push('cut done');
      return { ok: true, removedCount: 1 };
    },
    branchFromMessage: (source, messageId, branch) =>
      uiHistory.branchFromMessage(source, branch, messageId, 'Branch'),
  };

  // The tests need just the active profile from the settings; its id "p" is what a locked session
  // must show later.
  const settings = { models: { activeProfileId: 'p' }, experimental: {} } as BackendSettings;
  const gateway = new GatewayService(
    { setRawEventPublisher: () => {} },
    agent,
    uiHistory,
    { getSettings: () => settings },
    { updated: new Listeners() },
  );
  gateway.registerTransport({
    id: 'client',
    type: 'test',
    send: () => {},
    // The log holds two kinds of messages: updates for the interface in capitals and agent events
    // in small letters. "DONE" and "done" are therefore separate signals and not a doubled one.
    // Updates of messages are left out to keep the expected lists short.
    sendUIUpdate: ({ type }) => {
      if (/^(SESSION|DONE|ROLLBACK)/.test(type)) log.push(type);
    },
    emitEvent: ({ payload }) => {
      if (payload.type === 'done' || payload.type === 'error') log.push(payload.type);
    },
  });
  // sendEvent is read here by value, so the gateway must have set its publisher while it was
  // constructed; a later one would leave the tests with the empty function.
  return { gateway, log, agentRunIds, runStarts, hooks, sendEvent, doneRunIds, uiHistory };
}

test('messages sent back to back run one after the other, and only the newest stays', async (t) => {
  const { gateway, log, agentRunIds } = startGateway(t);
  const sent = [
    gateway.dispatchTask('s', 'a'),
    gateway.dispatchTask('s', 'b'),
    gateway.dispatchTask('s', 'c', { startMode: 'inserted' }),
  ];
  // The first two dispatches settle although nobody has stopped the session, because each newer
  // message ends the run before it. The third run is then the one that keeps the session busy.
  await Promise.all(sent.slice(0, 2));
  assert.equal(gateway.getSessionSnapshot('s')?.isBusy, true);
  await gateway.stopTask('s', { waitForCompletion: true });
  await sent[2];

  // Runs that were replaced end without a word to the client; only the last one brings "DONE" and
  // "SESSION_READY". These come before "end c", since a stop is reported at once while the run is
  // still saving. The profile is locked once for all three messages.
  assert.deepEqual(log, [
    'SESSION_PROFILE_LOCKED',
    'start a normal',
    'end a',
    'start b normal',
    'end b',
    'start c inserted',
    ...['release', 'DONE', 'done', 'SESSION_READY'],
    'end c',
  ]);
  const [first, second, third] = agentRunIds;
  assert.notEqual(first, second);
  assert.equal(second, third, 'an inserted message goes on with the same agent run');
});

test('of two messages after a stop the newer one wins', async (t) => {
  const { gateway, log, runStarts } = startGateway(t);
  const newestStarts = once(runStarts, 'c');
  const sent = [gateway.dispatchTask('s', 'a')];
  // The stop is not awaited on purpose: both messages must arrive while the first run is still
  // busy ending.
  gateway.stopTask('s');
  sent.push(gateway.dispatchTask('s', 'b'), gateway.dispatchTask('s', 'c'));
  await newestStarts;
  // The older message still gets its run, but that run is stopped for the newer one, whose run
  // starts only after it has ended.
  assert.deepEqual(
    log.filter((entry) => /^(start|end)/.test(entry)),
    ['start a normal', 'end a', 'start b normal', 'end b', 'start c normal'],
  );
  // The stop accounts for the one "SESSION_READY"; the change from b to c does not report the
  // session as ready in between.
  assert.equal(log.filter((entry) => entry === 'SESSION_READY').length, 1);
  await gateway.stopTask('s');
  await Promise.all(sent);
});

test('a session is deleted once its run has saved it, and a message that waits for it starts nothing', async (t) => {
  // The second round has a message waiting behind the running one. Its run must not start after
  // the deletion, yet its dispatch has to settle, or the await below would hang.
  for (const inputs of [['a'], ['a', 'b']]) {
    const { gateway, log, uiHistory } = startGateway(t);
    const sent = inputs.map((input) => gateway.dispatchTask('s', input));
    await setImmediate();
    // The blank id is dropped and the repeated one is taken once, so the agent is asked to delete
    // "s" a single time.
    await gateway.deleteChatSessions(['s', ' ', 's']);
    await Promise.all(sent);
    assert.deepEqual(
      log.filter((entry) => /^(start|end|delete)/.test(entry)),
      ['start a normal', 'end a', 'delete s'],
    );
    assert.equal(log.filter((entry) => entry === 'SESSION_READY').length, 1);
    // The stopped run finished after the deletion was asked for, so an empty list and a null
    // session prove that its end did not bring the conversation back.
    assert.deepEqual(gateway.listSessionSummaries(), []);
    assert.equal(uiHistory.getSession('s'), null);
  }
});

test('a conversation is cut only when no run can save the old one any more', async (t) => {
  const { gateway, log } = startGateway(t);
  const earlier = [gateway.dispatchTask('s', 'a'), gateway.dispatchTask('s', 'b')];
  // Neither the rollback nor the next message is awaited here, so the gateway alone has to put
  // them in order: both old runs end, the cut finishes, clients hear of it, and only then does c
  // start.
  const rollback = gateway.rollbackSessionToMessage('s', 'm-b');
  const later = gateway.dispatchTask('s', 'c');
  assert.deepEqual(await rollback, { ok: true, removedCount: 1 });
  await Promise.all(earlier);
  assert.deepEqual(
    log.filter((entry) => /^(start|end|cut|ROLLBACK)/.test(entry)),
    ['start a normal', 'end a', 'start b normal', 'end b', 'cut', 'cut done', 'ROLLBACK', 'start c normal'],
  );
  assert.equal(gateway.getSessionSnapshot('s')?.lockedProfileId, 'p');
  await gateway.stopTask('s');
  await later;
});

test('every run ends with exactly one word of its end', async (t) => {
  // Keeps the errors that these runs throw on purpose out of the test output.
  t.mock.method(console, 'error', () => {});
  // Each case builds its run from the context, because the last one has to mark its run id in
  // doneRunIds. The lists name the signals expected between the lock of the profile and the return
  // to ready.
  const outcomes: [string, (context: ReturnType<typeof startGateway>) => ScriptedRun, string[]][] = [
    ['silent', () => async () => {}, ['DONE', 'done']],
    ['failed before its first event', () => () => Promise.reject(new Error('no model')), ['DONE', 'done']],
    [
      'with an error event',
      ({ doneRunIds }) =>
        async ({ runId, sendEvent }) => {
          sendEvent('s', { type: 'error', message: 'wrong key' });
          // The mark tells the gateway that clients know of the end already, so no "done" follows
          // the "error".
          doneRunIds.add(runId);
          throw new Error('wrong key');
        },
      ['DONE', 'error'],
    ],
  ];
  for (const [name, createRun, end] of outcomes) {
    // The callback refers to the context that this very call returns. That works because the run
    // begins with the dispatch below, when the variable has been set; the written type is needed
    // because TypeScript cannot infer one that depends on itself.
    const context: ReturnType<typeof startGateway> = startGateway(t, (options) =>
      createRun(context)(options),
    );
    await context.gateway.dispatchTask('s', 'a');
    const seen = context.log.filter((entry) => !/^(start|end|release)/.test(entry));
    assert.deepEqual(seen, ['SESSION_PROFILE_LOCKED', ...end, 'SESSION_READY'], name);
  }
});

test('background work reaches the run that an inserted message restarts, and no later one', async (t) => {
  const { gateway, agentRunIds, hooks, runStarts } = startGateway(t);
  const sent = [gateway.dispatchTask('s', 'a')];
  // The id can be read without waiting, which requires dispatchTask to have started the first run
  // by the time it returns.
  const originAgentRunId = agentRunIds[0]!;
  const work = { terminalId: 't', terminalName: 'T', command: 'make', originAgentRunId };
  for (const historyCommandMatchId of ['1', '2', '3']) {
    hooks.backgroundExecCommandRegistrar?.('s', { ...work, historyCommandMatchId });
  }
  const notice = {
    kind: 'exec_command_nowait_completed',
    content: ' over ',
    dedupeKey: 'k',
    originAgentRunId,
  } as const;
  // This wait begins in the first run and has to outlive it: the inserted message goes on with the
  // same agent run, so the notice queued later must still resolve it with true.
  const waiting = hooks.queuedInsertionAvailabilityWaiter?.('s', originAgentRunId);
  sent.push(gateway.dispatchTask('s', 'b', { startMode: 'inserted' }));
  await sent[0];

  hooks.backgroundExecCommandCompleter?.('s', { ...work, historyCommandMatchId: '1', exitCode: 0 });
  // Registering work again after its completion does not bring it back, which is why the
  // unfinished list below starts with "2".
  hooks.backgroundExecCommandRegistrar?.('s', { ...work, historyCommandMatchId: '1' });
  hooks.queuedInsertionEnqueuer?.('s', notice);
  // The second notice has the same key and is dropped while the first is still queued; the content
  // arrives trimmed, as "over".
  hooks.queuedInsertionEnqueuer?.('s', notice);
  assert.equal(await waiting, true);
  // Asking the provider takes nothing out of the queue, so it can be called repeatedly; a notice
  // leaves when its id is acknowledged.
  const peek = () => hooks.queuedInsertionProvider?.('s', originAgentRunId) ?? [];
  assert.deepEqual(
    peek().map(({ content }) => content),
    ['over'],
  );
  const unfinished = () =>
    hooks
      .unfinishedBackgroundExecCommandProvider?.('s', originAgentRunId)
      .map(({ historyCommandMatchId }) => historyCommandMatchId);
  assert.deepEqual(unfinished(), ['2', '3']);
  assert.deepEqual(unfinished(), [], 'each is named once');
  hooks.queuedInsertionAcknowledger?.('s', originAgentRunId, [peek()[0]!.id]);
  hooks.queuedInsertionEnqueuer?.('s', notice);
  assert.equal(peek().length, 1, 'a key is free again once its notice was taken');
  hooks.queuedInsertionAcknowledger?.('s', originAgentRunId, [peek()[0]!.id]);

  const gaveUp = AbortSignal.abort();
  // With a signal that is aborted already, the wait gives up at once with false instead of
  // rejecting.
  assert.equal(await hooks.queuedInsertionAvailabilityWaiter?.('s', originAgentRunId, gaveUp), false);
  const waitingForEver = hooks.queuedInsertionAvailabilityWaiter?.('s', originAgentRunId);
  const nextStarts = once(runStarts, 'c');
  // A normal message begins a new agent run. The wait of the old one therefore ends with false,
  // and the notice queued below for the old run is discarded.
  sent.push(gateway.dispatchTask('s', 'c'));
  assert.equal(await waitingForEver, false);
  await nextStarts;
  hooks.queuedInsertionEnqueuer?.('s', notice);
  assert.deepEqual(peek(), []);
  // The shutdown ends the run of c, so the dispatches can settle; after that a new message is
  // refused with an error.
  await gateway.shutdown();
  await Promise.all(sent);
  await assert.rejects(gateway.dispatchTask('s', 'd'), /shutting down/);
});

test('two clients that allow one command leave the wish to skip its wait alone', async (t) => {
  t.mock.method(console, 'info', () => {});
  const { gateway } = startGateway(t);
  const approvals = new CommandApprovals({ waitForFeedback: (id) => gateway.waitForFeedback(id) });
  const request = { sessionId: 's', messageId: 'm', command: 'make', toolName: 'exec_command' };
  const allowed = approvals.request({ ...request, sendEvent: () => {} });
  gateway.submitFeedback('m', { decision: 'allow' });
  assert.equal(await allowed, true);
  // The command has not begun to wait when all of this arrives.
  gateway.submitFeedback('m', { type: 'SKIP_WAIT' });
  // The second client's approval arrives behind the wish to skip while nobody is waiting for
  // either. If the later reply simply replaced the earlier one, the wish would be gone.
  gateway.submitFeedback('m', { decision: 'allow' });
  const skip = listenForSkip({
    messageId: 'm',
    waitForFeedback: (id, timeoutMs) => gateway.waitForFeedback(id, timeoutMs),
  } as ToolExecutionContext);
  // The kept reply comes through a promise, so the listener needs a turn of the event loop before
  // it can know of it.
  await setImmediate();
  assert.equal(skip.isRequested, true);
});

test('no client goes on asking what another one has answered, however long the step works then', (t) => {
  const { gateway, sendEvent, uiHistory } = startGateway(t);
  const updates: string[] = [];
  const colleague = { id: 'colleague', type: 'test', send: () => {}, emitEvent: () => {} };
  gateway.registerTransport({ ...colleague, sendUIUpdate: ({ type }) => updates.push(type) });
  const question = { approvalId: 'm', messageId: 'm', command: 'reboot', toolName: 'run_fleet_command' };
  sendEvent('s', { type: 'command_ask', ...question });
  gateway.submitFeedback('m', { type: 'SKIP_WAIT' });
  // A wish to skip the wait is no answer to the question, so the question stays open until a
  // decision comes.
  assert.equal(uiHistory.getQuestions('s').length, 1);
  gateway.submitFeedback('m', { decision: 'allow' });
  // Nothing waits for feedback in this test, so the question must be closed by the reply itself
  // and not by the step that would take it.
  assert.equal(uiHistory.getQuestions('s').length, 0);
  assert.deepEqual(updates, ['ADD_MESSAGE', 'REMOVE_MESSAGE']);
});

test('replies and questions wait for each other for two minutes', async (t) => {
  // Only setTimeout is mocked, so time moves by the ticks below and the two minutes pass at once.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  t.mock.method(console, 'info', () => {});
  const { gateway } = startGateway(t);
  gateway.submitFeedback('early', { decision: 'deny' });
  // Nobody has taken the first reply yet, so this one replaces it and "early" is answered with
  // "allow".
  gateway.submitFeedback('early', { decision: 'allow' });
  gateway.submitFeedback('late', { decision: 'allow' });
  assert.deepEqual(await gateway.waitForFeedback('early'), { decision: 'allow' });
  // The first wait has used the reply up, so a second one finds nothing and ends with null after
  // its own millisecond.
  const again = gateway.waitForFeedback('early', 1);
  t.mock.timers.tick(1);
  assert.equal(await again, null);

  const unanswered = gateway.waitForFeedback('never');
  t.mock.timers.tick(120_000);
  assert.equal(await unanswered, null);
  // The reply was given at time 0 and the clock now stands at 1 + 120,000 ms, just past the two
  // minutes for which it is kept.
  const late = gateway.waitForFeedback('late', 5);
  t.mock.timers.tick(5);
  assert.equal(await late, null, 'a reply that nobody took is dropped');
});

test('sessions are listed and opened from whatever is known of them', async (t) => {
  const { gateway, uiHistory, sendEvent } = startGateway(t);
  const text = `one\n\n${'x'.repeat(300)}`;
  // The gateway has run nothing for this session; it is known from the stored history alone and
  // must be listed all the same.
  sendEvent('viewed', { type: 'user_input', messageId: 'm', content: text, inputKind: 'normal' });
  uiHistory.renameSession('viewed', 'Disks');
  const created = await gateway.createSession();
  // Renaming an unknown session must not create it, so it is absent from the three entries
  // expected below.
  await gateway.renameSession('deleted elsewhere', 'Renamed too late');
  const branch = await gateway.branchSessionFromMessage('viewed', 'm');
  assert.ok(branch.ok);
  assert.deepEqual(await gateway.branchSessionFromMessage('viewed', 'x'), {
    ok: false,
    reason: 'Branch target UI message not found.',
  });

  const summaries = gateway.listSessionSummaries();
  assert.deepEqual(
    new Set(summaries.map(({ id, title, messagesCount }) => `${id} ${title} ${messagesCount}`)),
    new Set(['viewed Disks 1', `${created} New Chat 0`, `${branch.sessionId} Branch 1`]),
  );
  const viewed = summaries.find(({ id }) => id === 'viewed');
  // The line breaks shrink to one space and the preview ends at 160 characters: four for "one "
  // and 156 of the 300 x. The snapshot below still has the full text.
  assert.equal(viewed?.lastMessagePreview, `one ${'x'.repeat(156)}`);
  assert.equal(gateway.getSessionSnapshot('viewed')?.messages[0]?.content, text);
  assert.deepEqual(gateway.getSessionSnapshot(created)?.messages, []);
  assert.equal(gateway.getSessionSnapshot('nobody'), null);
});

test('listeners hear of every change of the busy sessions and of nothing else', async (t) => {
  const { gateway } = startGateway(t);
  const heard: string[] = [];
  const stopListening = gateway.onRunStateChanged(({ activeSessionIds, activeCount }) =>
    heard.push(`${activeCount}:${activeSessionIds}`),
  );
  const sent = ['b', 'a'].map((sessionId) => gateway.dispatchTask(sessionId, 'x'));
  await gateway.stopTask('b');
  await gateway.stopTask('b');
  stopListening();
  await gateway.stopTask('a');
  await Promise.all(sent);
  // The first entry is the state at the time of subscribing. The ids come sorted although b was
  // sent first, the second stop of b changes nothing and is not reported, and the stop of a comes
  // after the listener has left.
  assert.deepEqual(heard, ['0:', '1:b', '2:a,b', '1:a']);
});
