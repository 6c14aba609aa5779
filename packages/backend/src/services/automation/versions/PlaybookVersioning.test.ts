/*
 * Exercises the path from lint through saving to rollback with one faulty definition, then checks
 * the line diff by itself. The same definition is refused while its dependencies are wrong and
 * accepted once they are mended.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { diffText } from './diffText.ts';
import { lintPlaybook } from './lintPlaybook.ts';
import { PlaybookVersioning } from './PlaybookVersioning.ts';

test('a definition with errors is not saved, and a rollback is a new version', () => {
  const step = (id: string, dependsOn: string[]) => ({
    id,
    kind: 'command',
    command: 'rm {{param.x}}',
    dependsOn,
  });
  const broken = { name: 'p', steps: [step('a', ['b']), step('b', ['a', 'zz'])], params: [{ name: 'x' }] };
  assert.deepEqual(
    lintPlaybook(broken).map(({ rule }) => rule),
    ['no-rollback', 'no-rollback', 'depends-missing', 'depends-cycle'],
  );
  const versions = new PlaybookVersioning();
  assert.throws(() => versions.save('p', broken), /unknown step 'zz'; dependsOn cycle: a -> b -> a/);
  // Without dependencies only the missing rollback is left, which is a warning, so the save
  // succeeds as version 1. Rolling back to it must give version 2 with the same hash.
  const first = versions.save('p', { ...broken, steps: [step('a', [])] });
  const again = versions.rollback('p', 1);
  assert.deepEqual([again.version, again.hash, again.comment], [2, first.hash, 'rollback to v1']);
  assert.equal(diffText('a\nb\nc', 'a\nx\nc\nc'), '--- a\n+++ b\n a\n-b\n+x\n c\n+c');
});
