import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { lacksShares, mountShare } from '@tovrel/testing/mountShare.ts';
import { releaseLocks } from '../util/lockUntilExit.ts';
import { claimShare } from './claimShare.ts';
import { claimStores } from './claimStores.ts';

test('of two machines that know nothing of each other’s locks, one has the stores', {
  skip: lacksShares,
}, async (t) => {
  t.mock.method(console, 'log', () => {});
  t.after(releaseLocks);
  const { path, served } = await mountShare(t);
  const program = `import { claimShare } from '${import.meta.resolve('./claimShare.ts')}';
    console.log(await claimShare('${served}'));
    setInterval(() => {}, 1000);`;
  const other = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  t.after(() => other.kill('SIGKILL'));
  assert.equal(String(await once(other.stdout, 'data')), 'true\n');
  assert.equal(await claimStores(path), false);

  // A machine that sleeps gives no answer, and writes nothing more once it has lost the stores.
  other.kill('SIGSTOP');
  assert.equal(await claimShare(path, 500), true);
  other.kill('SIGCONT');
  assert.deepEqual(await once(other, 'exit'), [null, 'SIGKILL']);
});
