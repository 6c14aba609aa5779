import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SyntheticChecks } from './SyntheticChecks.ts';

test('the bounded results of all checks of a host give its indicators', async () => {
  let now = 0;
  const probeSsh = (address: string) => {
    now += 10;
    return address === 'good';
  };
  const checks = new SyntheticChecks({ probeSsh, now: () => now, perCheckLimit: 3 });
  checks.add({ id: 'a', host: 'web', kind: 'ssh', address: 'good' });
  checks.add({ id: 'b', host: 'web', kind: 'ssh', address: 'good' });
  checks.add({ id: 'c', host: 'db', kind: 'http', address: '' });
  assert.equal(checks.errorRate('web', 0), undefined);
  assert.deepEqual((await checks.runDue())[2], {
    checkId: 'c',
    at: 20,
    ok: false,
    latencyMs: 0,
    error: 'no http prober',
  });
  assert.deepEqual(await checks.runDue(), []);

  await checks.run('a');
  checks.add({ id: 'a', host: 'web', kind: 'ssh', address: 'bad' });
  await checks.run('a');
  assert.equal(checks.errorRate('web', 10), 0.25);
  assert.deepEqual(
    checks.latencySeries('web', 11),
    [20, 30, 40].map((at) => ({ at, ms: 10 })),
  );
  await checks.run('a');
  assert.deepEqual(checks.sliCounts('web', 0), { good: 2, total: 4 });
  checks.remove('a');
  assert.equal(checks.latest('a'), undefined);
  await assert.rejects(checks.run('a'), { message: 'no synthetic check "a"' });
});
