/*
 * Opens remote tabs in several shells and checks what the hook script leaves behind in them: the
 * colour variable, a locale that keeps letters beyond ASCII, and a tcsh history that stays private
 * while it is rewritten.
 */
import assert from 'node:assert/strict';
import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { OTHER_BASHES, openShellTab } from '@tovrel/testing/openShellTab.ts';

for (const shell of ['bash', 'zsh', 'ash', 'fish'] as const) {
  test(`${shell} over SSH tells programs that its terminal shows all colours`, async (t) => {
    const { run } = await openShellTab(t, { shell, isRemote: true });
    const [output] = await run('printenv COLORTERM');
    assert.match(String(output), /^truecolor\s*$/);
  });
}

for (const shell of ['bash', ...OTHER_BASHES]) {
  test(`${shell} on a host without the locale that its tab asks for takes letters of every language`, async (t) => {
    const { type } = await openShellTab(t, { shell, isRemote: true });
    // The typed line holds <%s> and not <Füße>, so its echo cannot match; only what printf prints
    // does.
    await type("printf '<%s>\\n' Füße\r", /^<Füße>$/m);
  });
}

test('nobody else can read the history of tcsh while a login takes its own lines out', {
  skip: lacks('tcsh'),
}, async (t) => {
  // What it removes at the end stays to be looked at.
  const startFiles = { '.tcshrc': 'mkdir ~/tmp\nsetenv TMPDIR ~/tmp\nalias rm true\n' };
  const { home, type } = await openShellTab(t, { shell: 'tcsh', isRemote: true, startFiles });
  await type('history\r', /^\s+\d+\s+[\d:]+\s+history$/m);
  const left = readdirSync(join(home, 'tmp'));
  assert.equal(left.length, 1);
  // The mask keeps the rights of group and others: mode 0700 gives 0, while 0755 would give 0o055
  // and fail.
  assert.equal(statSync(join(home, 'tmp', left[0]!)).mode & 0o077, 0);
});
