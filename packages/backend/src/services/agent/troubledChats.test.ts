/*
 * Drives chats through ten random steps each, in which they are asked, stopped, interrupted,
 * rolled back or branched, and after each step compares what the model's history holds with what
 * the user is shown. Eight such chats run at once on one host and one scripted model; the marker
 * in a chat's requests ties them to the answers queued for it. Every choice comes from the chat's
 * seed, and the list of actions so far is the message of a failing assertion.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { type AgentHost, startAgentHost } from '@tovrel/testing/agentHost.ts';
import type { AnswerPart } from '@tovrel/testing/model/scriptedModel.ts';

/** A small generator of pseudo-random numbers, so that a failing sequence can be run again by its seed. */
function createRandom(seed: number) {
  let state = seed;
  return (limit: number) => {
    // Math.imul keeps the low 32 bits and the shift makes them unsigned, so the quotient below
    // stays under 1 and the result runs from 0 to limit - 1. A limit of 0 gives 0.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * limit);
  };
}

/** The numbered requests and answers, in the order in which they stand. */
const wordsIn = (texts: readonly unknown[]) =>
  texts.flatMap((text) => String(text).match(/(ask|word)-\d+/g) ?? []);

/** The models and the users know the same of a chat, and no call of it waits for a result. */
function assertSound({ chatHistory, uiHistory }: AgentHost, sessionId: string, course: string): void {
  const stored = [...(chatHistory.loadSession(sessionId)?.messages.values() ?? [])];
  const shown = uiHistory.getMessages(sessionId).filter(({ type }) => type === 'text');
  assert.deepEqual(
    wordsIn(stored.filter(({ type }) => type === 'human' || type === 'ai').map(({ data }) => data.content)),
    wordsIn(shown.map(({ content }) => content)),
    course,
  );
  // Ids of calls still without a result. A result takes its id out before the next message is
  // looked at, so an id like call_0 may come back in a later answer.
  const waiting = new Set<string>();
  for (const { data } of stored) {
    if (data.tool_call_id !== undefined) waiting.delete(data.tool_call_id);
    else assert.equal(waiting.size, 0, course);
    for (const { id = '' } of data.tool_calls ?? []) waiting.add(id);
  }
  assert.equal(waiting.size, 0, course);
}

test('whenever it is stopped, interrupted, cut back or branched, a chat keeps every word once', async (t) => {
  for (const method of ['log', 'warn'] as const) t.mock.method(console, method, () => {});
  const { host, model } = await startAgentHost(t, {
    settings: { experimental: { taskFinishGuardEnabled: false } },
    models: { main: { maxTokens: 20_000 } },
  });
  const pass = async (turns: number) => {
    for (let turn = 0; turn < turns; turn++) await setImmediate();
  };
  // Twenty turns of the event loop leave room for a stop or a second request to fall into a
  // running call.
  host.agent.setPluginTools([{ name: 'look', handler: () => pass(20).then(() => 'nothing') }]);

  async function live(seed: number): Promise<void> {
    const random = createRandom(seed);
    const marker = `chat-of-${seed}:`;
    let count = 0;
    const answer = (): AnswerPart[] => [
      `word-${++count} `,
      // Some servers number the calls of every answer anew.
      ...Array.from({ length: random(3) }, (_, n) => ({ call: 'look', args: { count, n }, id: `call_${n}` })),
      // Now and then the context is full, and the history is summed up.
      { usage: { prompt: random(3) === 0 ? 15_000 : 10, completion: 1 } },
    ];
    // All answers are built before the first step, so they take word-1 to word-200 and the first
    // request is ask-201.
    for (let index = 0; index < 200; index++) model.expect(answer(), { session: marker });
    const ask = (sessionId: string, startMode: 'normal' | 'inserted' = 'normal') =>
      host.gateway.dispatchTask(sessionId, `${marker} ask-${++count}`, { startMode });

    let sessionId = `${seed}`;
    const course = [`seed ${seed}`];
    for (let step = 0; step < 10; step++) {
      const texts = host.uiHistory.getMessages(sessionId).filter(({ type }) => type === 'text');
      // An empty chat gives index 0 of an empty list, hence no target, and the draw below is then
      // limited to the three actions that need none.
      const target = texts[random(texts.length)]?.backendMessageId;
      const action = random(target ? 5 : 3);
      course.push(['ask', 'stop', 'interrupt', 'roll back', 'branch'][action]!);
      if (action <= 2) {
        const run = ask(sessionId);
        // A wait of 0 to 149 turns lets the disturbance hit the run at different stages.
        await pass(action === 0 ? 0 : random(150));
        if (action === 1) await host.gateway.stopTask(sessionId, { waitForCompletion: true });
        if (action === 2) await ask(sessionId, random(2) === 0 ? 'normal' : 'inserted');
        await run;
      } else if (action === 3) {
        host.agent.rollbackToMessage(sessionId, target!);
        host.uiHistory.rollbackToMessage(sessionId, target!);
      } else {
        // The later steps go on in the branch, and the chat it came from is not looked at again.
        const branchId = `${sessionId}+`;
        assert.ok(host.agent.branchFromMessage(sessionId, target!, branchId).ok);
        sessionId = branchId;
      }
      assertSound(host, sessionId, course.join(', '));
    }
  }
  await Promise.all(Array.from({ length: 8 }, (_, seed) => live(seed + 1)));
});
