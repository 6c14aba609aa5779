import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';

test('a process without free file descriptors survives a command that it cannot start', () => {
  const script = `
    import { openSync } from 'node:fs';
    import { runLocalCommand } from '${new URL('localCommand.ts', import.meta.url)}';
    await runLocalCommand('true', 60_000);
    try {
      while (true) openSync('/dev/null');
    } catch {}
    await runLocalCommand('true', 60_000).catch(({ code }) => console.log(code));
  `;
  const run = 'ulimit -n 100 && exec "$0" --input-type=module --eval "$1"';
  assert.equal(
    execFileSync('/bin/sh', ['-c', run, process.execPath, script], { encoding: 'utf8' }),
    'EMFILE\n',
  );
});
