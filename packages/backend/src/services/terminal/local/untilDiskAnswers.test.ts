import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { open, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { isSilent, untilDiskAnswers } from './untilDiskAnswers.ts';

test('a path that does not answer costs one thread, until it does', async (t) => {
  const pipe = join(temporaryDirectory(t), 'pipe');
  execFileSync('mkfifo', [pipe]);
  let threads = 0;
  // It waits for a writer as it would for a network drive that has gone.
  const ask = async () => {
    threads++;
    await using _ = await open(pipe);
  };
  for (let question = 1; question <= 3; question++) {
    await assert.rejects(untilDiskAnswers(pipe, 10, ask), /pipe does not answer/);
  }
  assert.equal(threads, 1);

  await using _ = await open(pipe, 'r+');
  await waitFor('the answer', () => !isSilent(pipe));
  assert.ok((await untilDiskAnswers(pipe, 60_000, () => stat(pipe))).isFIFO());
});
