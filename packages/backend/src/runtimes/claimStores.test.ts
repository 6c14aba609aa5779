import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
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
  // The first process of a container, which Linux spares its own signals.
  const container = ['--pid', '--fork', '--kill-child', process.execPath];
  const other = spawn('unshare', [...container, '--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'ignore'],
    detached: true,
  });
  const signalOther = (signal: NodeJS.Signals) => process.kill(-other.pid!, signal);
  t.after(() => other.exitCode === null && signalOther('SIGKILL'));
  assert.equal(String(await once(other.stdout, 'data')), 'true\n');

  // A host that is broken off while it asks leaves its question behind, and may come again before that is answered.
  signalOther('SIGSTOP');
  const first = claimShare(path);
  await waitFor('a question', () => readFileSync(join(path, 'server.host'), 'utf8').startsWith('asked'));
  const second = claimStores(path);
  assert.equal(await first, false);
  signalOther('SIGCONT');
  assert.equal(await second, false);

  // A machine that sleeps gives no answer, and writes nothing more once it has lost the stores.
  signalOther('SIGSTOP');
  assert.equal(await claimShare(path, 500), true);
  signalOther('SIGCONT');
  assert.deepEqual(await once(other, 'exit'), [1, null]);
});
