import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';

const NUMBERS = Array.from({ length: 9 }, (_, index) => index + 1).join('\n');
const LOOP = 'for i in 1 2; do\n  echo "it is $i"\ndone\necho end';
const LONG_LINE = `echo ${'word '.repeat(30)}| wc -w # ${'in a line that fills several rows '.repeat(3)}`;

/** Each with its output, and whether the answer says that this is whole. They fill the screen. */
const COMMANDS: [command: string, output: string | RegExp, status: string][] = [
  ['seq 9', NUMBERS, 'complete'],
  [LOOP, 'it is 1\nit is 2\nend', 'complete'],
  // Of these nobody can say whether the screen shows all, or one line or two.
  ['seq 70', /^(\d\d\n)+70$/, 'partial'],
  ['printf %0130d 0', '0'.repeat(130), 'partial'],
  ['true', '', 'complete'],
  [LOOP, 'it is 1\nit is 2\nend', 'complete'],
  [LONG_LINE, '30', 'complete'],
  [`${'true\n'.repeat(12)}seq 9`, NUMBERS, 'complete'],
];

const PLACES: [name: string, program: string, begin: string][] = [
  ['tmux', 'tmux', 'tmux -S ~/socket -f /dev/null new "$INNER" \\; set -g destroy-unattached on'],
  [
    'the right pane of a tmux with its bar at the top',
    'tmux',
    'tmux -S ~/socket -f /dev/null new "$INNER" \\; set -g destroy-unattached on \\; set -g status-position top \\; splitw -h "$INNER"',
  ],
  ['screen', 'screen', 'SCREENDIR=~/screens screen sh -c "$INNER"'],
];

for (const [name, program, begin] of PLACES) {
  for (const shell of ['bash --norc', 'dash']) {
    test(`${shell} in ${name}: an output is what stands below its command, and half a line stays`, {
      skip: lacks(program),
    }, async (t) => {
      const { service, home, run, refusal, type, leave } = await openShellTab(t, {
        shell: 'bash',
        startFiles: { '.screenrc': 'startup_message off\nautodetach off' },
      });
      await run('mkdir -m 700 screens');
      await type(`${begin.replaceAll('$INNER', `echo in''side; exec ${shell}`)}\r`, /inside/);
      await run('clear');
      for (const [command, output, status] of COMMANDS) {
        const { stdoutDelta, captureStatus } = await service.runCommandAndWait('tab', command);
        if (typeof output === 'string') assert.equal(stdoutDelta, output, command);
        else assert.match(stdoutDelta, output, command);
        assert.equal(captureStatus, status, command);
      }
      await run('clear');
      const result = run('sleep 1; echo done');
      await type('', /sleep 1; echo done *\n/);
      await type('echo ahead', /echo ahead/);
      assert.match(String((await result)[0]), /^(echo ahead)?done$/);
      service.write('tab', '\x03');
      await run('clear');
      await type('touch unsent; ', /touch unsent; *(\n|$)/);
      leave();
      assert.match(await refusal('echo agent'), /somebody has begun: "touch unsent;"/);
      assert.ok(!existsSync(join(home, 'unsent')));
    });
  }
}
