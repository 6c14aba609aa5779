import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

test('a process ends once all is stored, and also while it waits for a drive that never answers', async (t) => {
  // It waits for a writer as it would for a network drive that has gone.
  const pipe = join(temporaryDirectory(t), 'pipe');
  execFileSync('mkfifo', [pipe]);
  const end = async (before: string) => {
    const script = `
      import { open } from 'node:fs/promises';
      import { endProcess } from ${JSON.stringify(new URL('./endProcess.ts', import.meta.url).href)};
      ${before}
      endProcess(3);`;
    return await once(spawn(process.execPath, ['--input-type=module', '--eval', script]), 'exit');
  };
  const storeSlowly = `process.once('exit', () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 6000));`;
  assert.deepEqual(
    await Promise.all([end(''), end(storeSlowly), end(`void open(${JSON.stringify(pipe)});`)]),
    [
      [3, null],
      [3, null],
      [null, 'SIGKILL'],
    ],
  );
});
