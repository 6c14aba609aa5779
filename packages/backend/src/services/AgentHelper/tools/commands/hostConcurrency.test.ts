import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HostConcurrency, type HostConcurrencyOptions, hostKeyForTab } from './hostConcurrency.ts';

/** A limiter whose operations end when the test says so. */
function openLimiter(options?: HostConcurrencyOptions) {
  const limiter = new HostConcurrency(options);
  const started: string[] = [];
  const endings = new Map<string, PromiseWithResolvers<void>>();
  const start = (host: string, name: string, signal?: AbortSignal) => {
    const ending = Promise.withResolvers<void>();
    endings.set(name, ending);
    const operation = () => {
      started.push(name);
      return ending.promise;
    };
    return limiter.run(host, operation, name, { signal });
  };
  /** Ends one operation and lets those go on that it made room for. */
  const end = async (name: string, error?: Error) => {
    if (error) endings.get(name)!.reject(error);
    else endings.get(name)!.resolve();
    await new Promise(setImmediate);
  };
  return { limiter, started, start, end };
}

test('a host runs three operations at once, and the others in the order in which they came', async () => {
  const { limiter, started, start, end } = openLimiter();
  const failing = start('Web', 'a');
  for (const name of ['b', 'c', 'd', 'e']) void start('web', name);
  assert.deepEqual(started, ['a', 'b', 'c']);
  void start('db', 'other');
  assert.equal(started.length, 3, 'nobody overtakes those who wait');
  assert.deepEqual(limiter.stats(), [
    { host: 'web', running: 3, queued: 2, limit: 3 },
    { host: 'db', running: 0, queued: 1, limit: 3 },
  ]);

  const reason = new Error('no route');
  await Promise.all([assert.rejects(failing, reason), end('a', reason)]);
  assert.deepEqual(started.slice(3), ['d', 'other']);
  for (const name of ['b', 'c', 'd', 'e', 'other']) await end(name);
  assert.deepEqual(limiter.stats(), []);
});

test('twelve operations run at once in all', async () => {
  const { limiter, started, start, end } = openLimiter();
  for (let host = 0; host < 14; host++) void start(`host-${host}`, `${host}`);
  assert.equal(started.length, 12);
  assert.deepEqual([limiter.globalRunningCount, limiter.globalQueuedCount], [12, 2]);
  await end('5');
  assert.deepEqual(started.slice(12), ['12']);
});

test('who gives up waiting never runs and holds no slot', async () => {
  const { limiter, started, start, end } = openLimiter({ perHost: 0, queueTimeoutMs: 20 });
  const stopped = AbortSignal.abort();
  await assert.rejects(start('a', 'late', stopped), {
    name: 'AbortError',
    message: 'Aborted before acquiring a host slot',
  });
  void start('a', 'first');
  const waiting = { name: 'AbortError', message: 'Aborted while waiting for a host slot' };
  await assert.rejects(start('a', 'late', stopped), waiting);
  const run = new AbortController();
  const aborted = assert.rejects(start('a', 'aborted', run.signal), waiting);
  run.abort();
  await aborted;
  const keepAlive = setInterval(() => {}, 1000);
  await assert.rejects(start('a', 'timed out'), /^Error: host queue timeout after 20ms waiting for a$/);
  clearInterval(keepAlive);
  await end('first');
  assert.deepEqual([started, limiter.globalRunningCount], [['first'], 0]);
});

test('tabs of one machine share its key', () => {
  const tab = { id: 'x', title: 'x', cols: 80, rows: 24 };
  const ssh = { ...tab, type: 'ssh', port: 22, username: 'u', authMethod: 'password' } as const;
  const winrm = { ...tab, type: 'winrm', host: 'web', port: 5985, username: 'u', password: 'p' } as const;
  const cases = [
    [{ ...ssh, host: ' Web ' }, 'web'],
    [winrm, 'web'],
    [{ ...tab, type: 'serial', path: '/dev/x', baudRate: 9600 }, 'serial:/dev/x'],
    [{ ...tab, type: 'local' }, 'local'],
    [{ ...ssh, host: ' ' }, 'tab:x'],
  ] as const;
  for (const [config, key] of cases) assert.equal(hostKeyForTab(config, config), key);
  assert.equal(hostKeyForTab({ id: 'x', type: 'ssh' }, null), 'tab:x');
});
