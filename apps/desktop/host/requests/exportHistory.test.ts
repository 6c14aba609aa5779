/*
 * Checks the names proposed for exported conversations against exact results and against a real
 * file system.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { safeFileBaseName } from './exportHistory.ts';

test('the name proposed for an export is one that a file can have, whatever the first message was', (t) => {
  const directory = temporaryDirectory(t);
  for (const [title, name] of [
    [' .why is /var  full? ', 'why is _var full_'],
    ['...', 'conversation'],
    ['磁盘已满'.repeat(50), `${'磁盘已满'.repeat(16)}磁盘`],
  ]) {
    // The third title repeats 12 bytes: 16 repeats make 192, two more characters make 198, and a
    // third would pass the limit of 200.
    assert.equal(safeFileBaseName(title), name);
    writeFileSync(join(directory, `${name}_2025-03-07_09-05-01.json`), '');
  }
});
