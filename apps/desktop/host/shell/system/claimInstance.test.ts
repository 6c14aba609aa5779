import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { claimInstance } from './claimInstance.ts';

/** A host that says when it has been knocked at, and lives until it is killed. */
const HOST = `
  import { claimInstance } from ${JSON.stringify(import.meta.resolve('./claimInstance.ts'))};
  const instance = await claimInstance(process.argv[1]);
  instance.knocked.add(() => console.log('knocked'));
  process.stdin.on('data', () => {
    instance.leave();
    console.log('leaving');
  });
  console.log('claimed');`;

test('a further start ends when a host answers, and one of several takes the place of a host that is just ending', async (t) => {
  const userDataDir = mkdtempSync(join(tmpdir(), 'instance-'));
  t.after(() => rmSync(userDataDir, { recursive: true }));
  const host = spawn(process.execPath, ['--input-type=module', '-e', HOST, userDataDir], {
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  t.after(() => host.kill('SIGKILL'));
  const said = async () => String((await once(host.stdout, 'data'))[0]).trim();
  assert.equal(await said(), 'claimed');

  const [answer, knocked] = await Promise.all([claimInstance(userDataDir), said()]);
  assert.deepEqual([answer, knocked], [undefined, 'knocked']);

  host.stdin.write('leave');
  assert.equal(await said(), 'leaving');
  const starts = [claimInstance(userDataDir), claimInstance(userDataDir)];
  host.kill('SIGKILL');
  const successors = (await Promise.all(starts)).filter((instance) => instance !== undefined);
  assert.equal(successors.length, 1);
});

test('a lock that the disk has damaged is named', async (t) => {
  const userDataDir = temporaryDirectory(t);
  mkdirSync(join(userDataDir, 'instance'));
  writeFileSync(join(userDataDir, 'instance/lock'), 'damaged '.repeat(100));
  await assert.rejects(claimInstance(userDataDir), /instance\/lock cannot be locked: file is not a database/);
});
