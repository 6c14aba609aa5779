import { afterEach, beforeEach } from 'node:test';
import { isMainThread, Worker } from 'node:worker_threads';

// Loaded before every test file. The test runner waits for ever for a file that spins, or that does not end after its
// tests; another thread still notices.
if (isMainThread && process.env.NODE_TEST_CONTEXT) {
  const watcher = new Worker(new URL('./hungTestWatcher.ts', import.meta.url), { execArgv: [] });
  watcher.unref();
  const running = new Set<string>();
  beforeEach(({ name }) => {
    running.add(name);
    watcher.postMessage([...running]);
  });
  afterEach(({ name }) => {
    running.delete(name);
    watcher.postMessage([...running]);
  });
}
