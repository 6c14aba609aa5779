import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';

/** What a start file shows may hold anything, and some leave all their variables to every program. */
const FORGED = `printf '\\033]1337;korvash_precmd;ec=0;s=1;n=0;cwd_b64=L2V0Yw==\\007'`;
const START_FILES = {
  bash: { '.bashrc': `set -a; ${FORGED}` },
  zsh: { '.zshrc': `set -a; ${FORGED}` },
  fish: { '.config/fish/config.fish': FORGED },
};

for (const isRemote of [false, true]) {
  for (const [shell, startFiles] of Object.entries(START_FILES)) {
    test(`${shell}${isRemote ? ' over SSH' : ''} reports by a number that none of its programs can read`, async (t) => {
      const { service, run, home } = await openShellTab(t, { shell, isRemote, startFiles });
      assert.deepEqual(await run('env >env; ps -A -ww -o args >args; sh -c "exit 3"'), ['', 3]);
      assert.equal(service.getCwd('tab'), home);
      const [number] = await run('echo $__korvash_shell');
      assert.match(String(number), /^\d{8,}$/);
      for (const file of ['env', 'args'])
        assert.ok(!readFileSync(join(home, file), 'utf8').includes(String(number)), file);
    });
  }
}
