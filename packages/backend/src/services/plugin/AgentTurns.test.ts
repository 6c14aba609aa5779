import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { AgentTurns } from './AgentTurns.ts';

test('turns that overlap each keep their own answer, and clients see every event once', async (t) => {
  const { host, model } = await startAgentHost(t);
  const turns = new AgentTurns(host.agent, host.gateway);
  const [first, second] = [new Pause(), new Pause()];
  model.expect(['one ', first, 'two']).expect(['three ', second, 'four']);
  const early = turns.run('Count', { sessionId: 'early' });
  await first.reached;
  const late = turns.run('Count on');
  await second.reached;
  first.release();
  assert.deepEqual(await early, { ok: true, answer: 'one two', sessionId: 'early' });
  second.release();
  const { answer, sessionId } = await late;
  assert.equal(answer, 'three four');
  assert.match(sessionId, /^mesh-invoke-\d+-[0-9a-z]{6}$/);
  assert.equal(
    host
      .eventsOf(sessionId, 'say')
      .map(({ content }) => content)
      .join(''),
    answer,
  );
});

test('the time limit is held between five seconds and ten minutes', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const agent = { getEventPublisher: () => null, setEventPublisher() {} };
  const turns = new AgentTurns(agent, { dispatchTask: () => new Promise(() => {}) });
  for (const [timeoutMs, limit] of [
    [1000, 5000],
    [undefined, 170_000],
    [900_000, 600_000],
  ] as const) {
    const turn = turns.run('Wait', { timeoutMs });
    t.mock.timers.tick(limit);
    await assert.rejects(turn, { message: `agent turn timed out after ${limit}ms` });
  }
});
