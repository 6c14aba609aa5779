import assert from 'node:assert/strict';
import { test } from 'node:test';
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
    await type("printf '<%s>\\n' Füße\r", /^<Füße>$/m);
  });
}
