import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { LingeringPool, RUNTIME_RELEASE_DELAY } from './LingeringPool.ts';

function releasedRuntime(t: TestContext) {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const runtime = {
    isOwnedByUi: () => true,
    isTrackedByBackend: async () => true,
    [Symbol.dispose]: t.mock.fn(),
  };
  const pool = new LingeringPool<typeof runtime>();
  const acquire = () => pool.acquireRuntime('a', () => runtime);
  acquire();
  pool.releaseRuntime('a');
  const isAliveAfter = async (ms: number) => {
    t.mock.timers.tick(ms);
    await new Promise(setImmediate);
    assert.equal(runtime[Symbol.dispose].mock.callCount(), pool.get('a') ? 0 : 1);
    return pool.get('a') !== undefined;
  };
  return { runtime, pool, acquire, isAliveAfter };
}

test('a runtime stays while the host has its tab', async (t) => {
  const { runtime, isAliveAfter } = releasedRuntime(t);
  assert.ok(await isAliveAfter(RUNTIME_RELEASE_DELAY));
  assert.ok(await isAliveAfter(RUNTIME_RELEASE_DELAY));
  runtime.isTrackedByBackend = () => Promise.reject(new Error('lost'));
  assert.ok(!(await isAliveAfter(RUNTIME_RELEASE_DELAY)));
});

test('a closed tab goes after the delay that follows its last view', async (t) => {
  const { runtime, pool, acquire, isAliveAfter } = releasedRuntime(t);
  runtime.isOwnedByUi = () => false;
  acquire();
  acquire();
  pool.releaseRuntime('a');
  assert.ok(await isAliveAfter(RUNTIME_RELEASE_DELAY));
  pool.releaseRuntime('a');
  assert.ok(await isAliveAfter(RUNTIME_RELEASE_DELAY - 1));
  assert.ok(!(await isAliveAfter(1)));
});

test('a view that comes while the host is asked keeps the runtime', async (t) => {
  const { runtime, acquire, isAliveAfter } = releasedRuntime(t);
  const answer = Promise.withResolvers<boolean>();
  runtime.isTrackedByBackend = () => answer.promise;
  await isAliveAfter(RUNTIME_RELEASE_DELAY);
  acquire();
  answer.resolve(false);
  assert.ok(await isAliveAfter(RUNTIME_RELEASE_DELAY));
});
