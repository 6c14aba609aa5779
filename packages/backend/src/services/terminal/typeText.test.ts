import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { test } from 'node:test';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';

await requirePrograms('redis-server', 'python3');

const UNKNOWN = -1;

test('a program that knows no Enter but a return runs a command', async (t) => {
  const port = await findFreePort();
  const server = spawn('redis-server', ['--port', String(port), '--save', '']);
  t.after(() => server.kill());
  await once(server.stdout, 'data');
  const { run, type } = await openShellTab(t, { shell: 'bash' });
  await type(`redis-cli -p ${port}\r`, /^127\.0\.0\.1:\d+> $/m);
  assert.deepEqual(await run('incr count'), ['(integer) 1', UNKNOWN]);
  assert.deepEqual(await run('incr count'), ['(integer) 2', UNKNOWN]);
});

test('lines with both signs for their end are each sent off once, and Ctrl-J is no Enter', async (t) => {
  const { type, screen } = await openShellTab(t, { shell: 'bash' });
  await type('python3 -q\r', /^>>> $/m);
  await type('n = 41\r\nprint(n + 1)\r\n', /^42\n>>> $/m);
  assert.doesNotMatch(screen(), /^>>> *\n>>>/m);
  await type('exit()\r', /exit\(\)\n.*[$#] *$/m);
  await type('stty raw -echo; echo reads; od -An -c -N1; stty sane\r', /^reads$/m);
  await type('\n', /^ *\\n$/m);
});
