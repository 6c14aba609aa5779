import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';

for (const shell of ['bash', 'zsh', 'ash', 'fish'] as const) {
  test(`${shell} over SSH tells programs that its terminal shows all colours`, async (t) => {
    const { run } = await openShellTab(t, { shell, isRemote: true });
    const [output] = await run('printenv COLORTERM');
    assert.match(String(output), /^truecolor\s*$/);
  });
}
