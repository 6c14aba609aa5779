import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

const START_FILES = {
  bash: `PS1='vm$ ' HISTFILE=~/history HISTCONTROL=
# Another library that wants the front of the prompt commands for itself.
fight() { [[ $PROMPT_COMMAND = fight* ]] || PROMPT_COMMAND="fight;$PROMPT_COMMAND"; }
PROMPT_COMMAND=fight`,
  zsh: `PS1='vm$ ' HISTFILE=~/history HISTSIZE=100 SAVEHIST=100
setopt share_history correct
# As plugins do that suggest and colour, this one looks at each letter, and at the line behind other widgets.
letters=0
look() {
  zle .redisplay
  [[ $BUFFER != 'echo rm keep' ]] || POSTDISPLAY=' # seen'
}
zle -N redisplay look
count() {
  ((letters += 1))
  zle .self-insert
  [[ $BUFFER != 'echo ' ]] || POSTDISPLAY=suggestion
}
zle -N self-insert count`,
};

/**
 * As ble.sh does, this one shows the first prompt while the start files run, and then reads the lines in place of readline,
 * which knows the line keys all the same.
 */
const OTHER_LINE_EDITOR = `BLE_VERSION=1 BLE_ATTACHED=1
blehook() { local hook; for hook; do declare -g "\${hook%%!=*}=\${hook#*!=}"; done; }
ask() { printf '\\e[?2004hvm$ '; }
edit_lines() {
  local line
  while IFS= read -r line; do
    printf '\\e[?2004l'
    $PREEXEC
    eval "$line"
    $POSTEXEC
    $PRECMD
    ask
  done
}
ask
PROMPT_COMMAND=edit_lines`;

async function openTab(t: TestContext, shell: 'bash' | 'zsh', isRemote: boolean) {
  const server = isRemote ? await startSshServer({ users: { alice: `/bin/${shell}` } }) : undefined;
  t.after(() => server?.close());
  const home = server?.homeOf('alice') ?? temporaryDirectory(t);
  writeFileSync(join(home, shell === 'bash' ? '.bash_profile' : '.zshrc'), START_FILES[shell]);
  process.env.HOME = home;
  const service = createTerminalService();
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('tab'));
  const tab = { id: 'tab', title: 'tab', cols: 100, rows: 40 };
  const account = { username: 'alice', authMethod: 'password', password: server?.password } as const;
  await service.createTerminal(
    server
      ? { ...tab, ...account, type: 'ssh', host: server.host, port: server.port }
      : { ...tab, type: 'local', shell: `/bin/${shell}`, cwd: home },
  );
  const run = async (command: string) => {
    const { stdoutDelta, exitCode } = await service.runCommandAndWait('tab', command);
    return [stdoutDelta, exitCode];
  };
  const shows = async (text: RegExp) => {
    while (!text.test(service.getRecentOutput('tab'))) await sleep(10);
  };
  const type = (keys: string) => service.write('tab', keys);
  while (service.getDisplayTerminals()[0].runtimeState !== 'ready') await sleep(10);
  return { service, home, run, shows, type };
}

for (const isRemote of [false, true]) {
  for (const shell of ['bash', 'zsh'] as const) {
    const where = `${shell}${isRemote ? ' over SSH' : ''}`;

    test(`${where}: screen and history hold what was run, as it was given, and nothing else`, async (t) => {
      const { home, run, shows, type } = await openTab(t, shell, isRemote);
      await shows(/vm\$/);
      const given = [
        `printf %s ${'x'.repeat(5000)} | wc -c`,
        'for i in 1 2; do\n\techo "n $i"\ndone\n(exit 5)',
        'echo "wow! #1" a!b # remark',
      ];
      assert.deepEqual(await run(given[0]!), ['5000', 0]);
      assert.deepEqual(await run(given[1]!), ['n 1\nn 2', 5]);
      await shows(/^vm\$ for i in 1 2; do\n +echo "n \$i"\ndone\n\(exit 5\)\nn 1\nn 2$/m);
      assert.deepEqual(await run(given[2]!), ['wow! #1 a!b', 0]);
      type('\x1b[A');
      await shows(/^wow! #1 a!b\n(?:.*\n)*vm\$ echo "wow! #1" a!b # remark/m);
      type('\x03');
      if (shell === 'zsh') assert.deepEqual(await run('((letters < 10))'), ['', 0]);
      else assert.match(String((await run('printf %s "$PROMPT_COMMAND" | wc -c'))[0]), /^\d{2,3}$/);
      type('exit\r');
      const file = join(home, 'history');
      const readHistory = () => (existsSync(file) ? readFileSync(file, 'utf8') : '');
      while (!/^exit$/m.test(readHistory())) await sleep(10);
      const history = readHistory();
      assert.doesNotMatch(history, /korvash|eval|5747/);
      for (const line of given.flatMap((command) => command.split('\n')))
        assert.ok(history.includes(line), `${line.slice(0, 50)} is missing`);
    });

    test(`${where}: half a line never runs, whenever its second half was sent off`, async (t) => {
      const { home, run, shows, type } = await openTab(t, shell, isRemote);
      await run('touch keep');
      for (const ends of ['\r', '\r\r\r']) {
        type('echo ');
        await shows(/vm\$ echo *(suggestion)?$/m);
        const command = run('echo begun; until [ -e go ]; do sleep 0.05; done; rm go');
        await shows(/^vm\$ echo begun; .*; rm go *\nbegun$/m);
        type(`rm keep${ends}`);
        await shows(/^rm keep$/m);
        writeFileSync(join(home, 'go'), '');
        await command;
        await shows(shell === 'zsh' ? /^vm\$ echo rm keep # seen *$/m : /^vm\$ echo rm keep *$/m);
        type('\r');
        await shows(/^vm\$ echo rm keep( # seen)? *\nrm keep\n/m);
        assert.deepEqual(await run('ls keep'), ['keep', 0]);
        await run('clear');
      }
    });
  }
}

test('a question of the shell is not answered by a command, whose refusal says what is asked', async (t) => {
  const { run, shows, type } = await openTab(t, 'zsh', false);
  await run('touch precious');
  type('rmm precious\r');
  await shows(/\[nyae\]/);
  await assert.rejects(run('systemctl status'), /correct 'rmm' to 'rm' \[nyae\]\?/);
  type('n');
  assert.deepEqual(await run('ls precious'), ['precious', 0]);
});

test('where something else reads the line in place of readline, a begun line is left alone', async (t) => {
  const place = { shell: 'bash', startFiles: { '.bashrc': OTHER_LINE_EDITOR } } as const;
  const { run, refusal, type } = await openShellTab(t, place);
  assert.deepEqual(await run('touch work other; echo made'), ['made', 0]);
  await type('rm ', /vm\$ rm *$/m);
  assert.match(await refusal('ls work'), /without pressing Enter: "rm *"/);
  await type('other\r', /^vm\$ rm other\nvm\$ *$/m);
  assert.deepEqual(await run('ls'), ['work', 0]);
});
