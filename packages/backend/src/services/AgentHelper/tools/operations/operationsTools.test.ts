/*
 * Runs the operations tools end to end, from argument validation to the answer text, against real
 * stores in a temporary directory. Each test builds its own set of services, so nothing leaks from
 * one to the next. Some steps go through a tool and others straight to the service behind it,
 * where the test needs a state or a unit that the tool does not offer.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { CompoundingStore } from '../../../learning/CompoundingStore.ts';
import { OpsService } from '../../../ops/OpsService.ts';
import { SessionLogService } from '../../../recording/SessionLogService.ts';
import { toolImplementations } from '../../toolImplementations.ts';
import { validateToolArguments } from '../validateToolArguments.ts';

/**
 * Returns the services next to the call helper, so that a test can prepare or break a store and
 * then watch what the tool answers.
 */
function create(t: TestContext) {
  const directory = temporaryDirectory(t);
  const services = {
    compoundingStore: new CompoundingStore({ filePath: join(directory, 'lessons.sqlite') }),
    opsService: new OpsService({ filePath: join(directory, 'ops.sqlite') }),
    sessionLogger: new SessionLogService({ logDir: directory }),
  };
  const { context, records } = createToolContext(createTerminalService(), services);
  const call = async (name: string, args: object, sessionId = 'session') => {
    // The assertion silences the type only; a misspelt tool name still throws here, as undefined
    // cannot be destructured.
    const { schema, run } = toolImplementations[name]!;
    // Arguments pass through the schema first, so a rejected call may come from validation as well
    // as from the tool. The sessionId is put over the one in the context to let a test act as
    // another session.
    return run(validateToolArguments(schema, args), { ...context, sessionId });
  };
  return { ...services, call, records };
}

test("another session's goal keeps its text, and a failed write is not told as done", async (t) => {
  const { call, compoundingStore } = create(t);
  await call('manage_goal', { action: 'upsert', id: 'g', text: 'Join', blockedBy: 'DNS' });
  // The call comes from session "other" and gives no text, so the text has to be found by id. The
  // listing below runs in the first session and still shows the goal.
  assert.equal(await call('manage_goal', { action: 'abandon', id: 'g' }, 'other'), 'Goal g marked abandon.');
  assert.equal(await call('manage_goal', { action: 'list' }), '- g [abandoned] Join');

  // Closing the store is what makes the writes below fail; the mocked console.warn keeps the
  // expected warnings out of the test output.
  compoundingStore.close();
  t.mock.method(console, 'warn', () => {});
  const writes: Parameters<typeof call>[] = [
    ['manage_goal', { action: 'upsert', text: 'x' }],
    ['estate_facts', { action: 'upsert', name: 'smb' }],
    ['ops_experiment', { tag: 'smb', hypothesis: 'h', probe: 'p' }],
  ];
  for (const write of writes) assert.match(await call(...write), /^Nothing was stored/);
});

test('approvals need distinct people, and end for good', async (t) => {
  const { call, opsService } = create(t);
  // Each case is a lifetime in milliseconds with votes cast in order. Names are compared with
  // their case, so "a" twice stays pending while "A" counts as the second person. A single denial
  // ends the second case, and -5 is over before the first vote.
  const cases: [ttlMs: number, votes: [who: string, approve: boolean, answer: string][]][] = [
    [
      1e30,
      [
        ['a', true, 'pending (need 1 more approver(s))'],
        ['a', true, 'pending (approver "a" already approved — a second person is required)'],
        ['A', true, 'approved'],
        ['b', false, 'approved (already approved)'],
      ],
    ],
    [
      1e9,
      [
        ['a', true, 'pending (need 1 more approver(s))'],
        ['b', false, 'denied (denied)'],
        ['c', true, 'denied (already denied)'],
      ],
    ],
    [-5, [['a', true, 'expired (expired)']]],
  ];
  for (const [ttlMs, votes] of cases) {
    // Asks the service directly, because the tool takes seconds and does not return the id by
    // itself.
    const { id } = opsService.requestApproval('reboot', ttlMs, true);
    for (const [who, approve, answer] of votes) {
      assert.equal(
        await call('manage_approval', { action: 'decide', id, who, approve }),
        `approval ${id}: state=${answer}`,
      );
    }
  }
  // The list runs in reverse order of the requests. It also shows that a lifetime of 1e30 ms, far
  // above the 8.64e15 ms that a Date can hold, does not make the printing of the expiry throw.
  assert.deepEqual((await call('manage_approval', { action: 'list' })).match(/\[\w+\]/g), [
    '[expired]',
    '[denied]',
    '[approved]',
  ]);
});

test('a jump path is usable inside its window only, which new hops leave alone', async (t) => {
  const { call } = create(t);
  const path = (action: string, more = {}) =>
    call('manage_jump_path', { action, name: 'p', hops: [{ host: 'h' }], ...more });
  await assert.rejects(path('breakGlass'), /unknown jump path "p" — define it first/);
  await path('define');
  assert.equal(await path('allowed'), 'p: allowed=false');
  await path('breakGlass');
  // Defining the path again while its window is open must not close that window, which the next
  // line checks.
  await path('define');
  assert.match(await path('allowed'), /^p: allowed=true until /);
  // A lifetime of 0 is kept, not replaced by the default, and the window is over by the next call.
  await path('breakGlass', { ttlSeconds: 0 });
  assert.match(await path('allowed'), /^p: allowed=false \(break-glass expired\) until /);
});

test('failures leave without an event, and long answers are cut for the model', async (t) => {
  const { call, records, sessionLogger, opsService } = create(t);
  await assert.rejects(call('manage_collab', { action: 'takeConn' }), /no session/);
  await assert.rejects(call('manage_incident', { action: 'open', title: {} }), /title/);
  // Both rejections above, one for want of a session and one for a title that is not a string,
  // must leave no event behind.
  assert.deepEqual(records.events, []);

  sessionLogger.start('a', { title: 'a', type: 'ssh' });
  // 120,000 + 5 + 79,995 characters make 200,000. Keeping 4,000 at each end leaves the 192,000
  // that the marker below reports as cut.
  sessionLogger.write('a', `${'x'.repeat(120_000)}found${'x'.repeat(79_995)}`);
  sessionLogger.stop('a');
  assert.match(
    await call('read_session_log', { sessionId: 'a' }),
    /\(200000 bytes\):\n<session_log>\nx{4000}\n…\[truncated 192000 chars\]…\nx{4000}\n/,
  );
  // The upper-case query must find the lower-case text in both modes, and both answers must fill
  // the 32,768 character limit exactly.
  for (const regex of [false, true]) {
    const answer = await call('search_session_logs', { query: 'FOUND', regex });
    assert.match(answer, /xfoundx/);
    assert.equal(answer.length, 32_768);
  }
  opsService.openIncident('x'.repeat(40_000));
  assert.equal((await call('manage_incident', { action: 'list' })).length, 32_768);
});
