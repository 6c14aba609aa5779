import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { lacks } from '@tovrel/testing/lacks.ts';
import { OTHER_BASHES, openShellTab, until } from '@tovrel/testing/openShellTab.ts';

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
zle -N self-insert count
# Another one colours lines, which takes it the longer the longer they are.
colour() { ((\${#BUFFER} > \${ZSH_HIGHLIGHT_MAXLENGTH:-99999})) || ((letters += \${#BUFFER} / 100)); }
zle -N zle-line-pre-redraw colour`,
};

/**
 * What ble.sh does for whoever calls it: it shows the first prompt while the start files run, and then reads the keys in
 * place of readline, all that have come at once. It runs the next command after Ctrl-C, and its own hooks around each.
 */
const BLE = String.raw`BLE_VERSION=1 BLE_ATTACHED=1 _ble_edit_str= keys=
declare -A names functions
blehook() { local hook; for hook; do declare -g "${'$'}{hook%%!=*}=${'$'}{hook#*!=}"; done; }
ble-bind() {
  local keys=${'$'}{2// }
  if [[ $1 = -k ]]; then names[${'$'}{keys/ESC/$'\e'}]=$3; else functions[$4]="$3 $5"; fi
}
ble/function#advice() { accept=$3; }
ble/function#advice/do() { ble/textarea#render; ble-edit/exec/register "$_ble_edit_str"; ble/widget/.newline; }
ble/function#getdef() { def=$(declare -f "$1"); }
ble/function#evaldef() { eval "$1"; }
ble/textarea#render() { printf '\r\e[Kvm$ %s' "$_ble_edit_str"; _ble_canvas_x=$((4 + ${'$'}{#_ble_edit_str})); }
ble/history/add() { :; }
ble/widget/default/accept-line() { :; }
ble/widget/newline() { _ble_edit_str+=$'\n'; }
ble/widget/.newline() { printf '\n'; _ble_edit_str=; }
ble-edit/content/reset() { _ble_edit_str=$1; }
ble-edit/exec/register() { entered=("$1"); }
ble-edit/exec:gexec/.setup() { eval "$_ble_edit_exec_BASH_COMMAND_eval"; }
ble-attach() { $PRECMD; ask; }
ask() { stty -icanon -echo; printf '\e[?2004hvm$ '; }
run_line() {
  stty sane
  printf '\e[?2004l'
  _ble_edit_exec_BASH_COMMAND_eval=${'$'}{entered[0]} entered=()
  $PREEXEC "$_ble_edit_exec_BASH_COMMAND_eval"
  ble-edit/exec:gexec/.setup
  $POSTEXEC
  ask
  $PRECMD
}
call() {
  _ble_edit_ind=${'$'}{#_ble_edit_str}
  local READLINE_LINE=$_ble_edit_str READLINE_POINT=$_ble_edit_ind
  if [[ $1 = -x ]]; then $2; _ble_edit_str=$READLINE_LINE; ble/textarea#render; else ble/widget/$2; fi
}
_ble_decode_hook() {
  printf -v keys "%s\\x%x" "$keys" "$1"
  printf -v keys %b "$keys"
  if [[ -n ${'$'}{names[$keys]-} ]]; then call ${'$'}{functions[${'$'}{names[$keys]}]}
  elif [[ $keys = $'\e'* ]]; then return
  elif [[ $1 = 1[03] ]]; then $accept
  else _ble_edit_str+=$keys; ble/textarea#render
  fi
  keys=
}
edit_lines() {
  local key
  while IFS= read -rd '' -n 1 key; do
    _ble_decode_hook "$(printf %d "'$key")"
    ((${'$'}{#entered[@]} == 0)) || run_line
  done
}`;

/** The same of one that lacks what the line keys need. */
const OTHER_LINE_EDITOR = `BLE_VERSION=1 BLE_ATTACHED=1
blehook() { local hook; for hook; do declare -g "\${hook%%!=*}=\${hook#*!=}"; done; }
ask() { printf '\\e[?2004hvm$ '; }
ble-attach() { ask; }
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

async function openTab(
  t: TestContext,
  shell: string,
  isRemote: boolean,
  startFile = START_FILES[shell === 'zsh' ? 'zsh' : 'bash'],
) {
  const startFiles = { [shell === 'zsh' ? '.zshrc' : '.bash_profile']: startFile };
  const tab = await openShellTab(t, { shell, isRemote, startFiles });
  const { service, screen } = tab;
  const shows = (text: RegExp) => until(() => text.test(screen()));
  const type = (keys: string) => service.write('tab', keys);
  return { ...tab, shows, type };
}

/** `shown` stands behind the line that is given back. */
async function leaveHalfLines(
  { home, run, shows, type, sendReturned }: Awaited<ReturnType<typeof openTab>>,
  shown = '',
) {
  await run('touch keep');
  for (const ends of ['\r', '\r\r\r']) {
    type('echo ');
    await shows(/vm\$ echo *(suggestion)?$/m);
    // By which the shell knows how long the line has been away.
    const command = run('echo begun; until [ -e go ]; do sleep 0.05; done; rm go; SECONDS=0');
    await shows(/^vm\$ echo begun; .*; SECONDS=0 *\nbegun$/m);
    type(`rm keep${ends}`);
    await shows(/^rm keep$/m);
    writeFileSync(join(home, 'go'), '');
    await command;
    await shows(new RegExp(`^vm\\$ echo rm keep${shown} *$`, 'm'));
    await sendReturned('', new RegExp(`^vm\\$ echo rm keep(${shown})? *\nrm keep\n`, 'm'));
    assert.deepEqual(await run('ls keep'), ['keep', 0]);
    await run('clear');
  }
}

async function typeNewLines({
  service,
  home,
  run,
  shows,
  type,
  sendReturned,
}: Awaited<ReturnType<typeof openTab>>) {
  // Before anybody can have seen that the first half is back.
  type('echo half ');
  await shows(/vm\$ echo half *(suggestion)?$/m);
  assert.deepEqual(await run('ls keep'), ['keep', 0]);
  type('rm keep\r');
  await shows(/^vm\$ echo half rm keep *$/m);
  // A flash tells that the Enter was not taken.
  await until(() => service.getBufferDelta('tab', 0).includes('\x1b[?5l'));
  type('\x03expr 40 + 2\r');
  await shows(/^vm\$ expr 40 \+ 2 *\n42$/m);
  assert.deepEqual(await run('ls keep'), ['keep', 0]);

  // When anybody can have seen that it is away.
  type('echo half');
  await shows(/vm\$ echo half(suggestion)?$/m);
  const command = run('echo begun; until [ -e go ]; do sleep 0.05; done; rm go; SECONDS=99');
  await shows(/SECONDS=99 *\nbegun$/m);
  type('expr 40 + 3\r');
  await shows(/^expr 40 \+ 3$/m);
  writeFileSync(join(home, 'go'), '');
  await command;
  await shows(/^vm\$ expr 40 \+ 3 *$/m);
  await sendReturned('', /^vm\$ expr 40 \+ 3 *\n43\nvm\$ echo half *$/m);
}

const LEFT = '\x1b[D';

/** Whoever types on does so where they were. */
async function typeInTheMiddle({ run, shows, type, sendReturned }: Awaited<ReturnType<typeof openTab>>) {
  type(`echo 'ü[]'${LEFT}${LEFT}`);
  await shows(/echo 'ü\[\]'/);
  assert.deepEqual(await run('echo one'), ['one', 0]);
  assert.deepEqual(await run('echo two'), ['two', 0]);
  type('äx');
  await sendReturned('', /^ü\[äx\]$/m);
}

for (const isRemote of [false, true]) {
  for (const shell of ['bash', 'zsh', ...OTHER_BASHES]) {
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
      await shows(/^wow! #1 a!b\n(?:.*\n)*vm\$ *$/m);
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

    // Bash 3 cannot put half a line aside, and no command comes where there is one.
    if (shell === 'bash-3.2') continue;
    test(`${where}: half a line never runs, whenever its second half was sent off`, async (t) => {
      const tab = await openTab(t, shell, isRemote);
      await leaveHalfLines(tab, shell === 'zsh' ? ' # seen' : '');
      await typeInTheMiddle(tab);
      await typeNewLines(tab);
    });
  }
}

for (const shell of ['bash', ...OTHER_BASHES]) {
  test(`${shell} with locked prompt commands and the keys of vi: each command has its own output and exit code`, async (t) => {
    const { run, shows, type } = await openTab(
      t,
      shell,
      false,
      "PS1='vm$ '; set -o vi; readonly PROMPT_COMMAND",
    );
    assert.deepEqual(await run('echo one\necho two; (exit 4)'), ['one\ntwo', 4]);
    assert.deepEqual(await run('(exit 3)'), ['', 3]);
    await shows(/^vm\$ *$/m);
    type('expr 40 + 2\r');
    await shows(/^vm\$ expr 40 \+ 2\n42$/m);
  });
}

test('an old bash whose prompt takes its time shows no key of the system', {
  skip: lacks('bash-4.2'),
}, async (t) => {
  const startFile = "PS1='vm$ ' PROMPT_COMMAND='echo status; sleep 0.5'";
  const { service, run, shows, type } = await openTab(t, 'bash-4.2', false, startFile);
  await run('true');
  type('echo half');
  await shows(/vm\$ echo half$/m);
  assert.deepEqual(await run('echo agent'), ['agent', 0]);
  await shows(/^agent\nstatus\nvm\$ echo half$/m);
  assert.doesNotMatch(service.getBufferDelta('tab', 0), /5747/);
});

test('whoever traces a zsh sees nothing of the hooks', async (t) => {
  const { service, shows, type } = await openTab(t, 'zsh', false, "PS1='vm$ '");
  type('set -x; echo on\r');
  await shows(/^on$/m);
  type('echo traced\r');
  await shows(/^traced\n(.*\n)*vm\$/m);
  assert.doesNotMatch(service.getRecentOutput('tab'), /korvash/);
});

test('a question of the shell is not answered by a command, whose refusal says what is asked', async (t) => {
  const { run, shows, type } = await openTab(t, 'zsh', false);
  await run('touch precious');
  type('rmm precious\r');
  await shows(/\[nyae\]/);
  await assert.rejects(run('systemctl status'), /correct 'rmm' to 'rm' \[nyae\]\?/);
  type('n');
  assert.deepEqual(await run('ls precious'), ['precious', 0]);
});

test('ble.sh shows a command as it was given, and half a line never runs', async (t) => {
  const startFile = `. /dev/stdin <<'E'\n${BLE}\nE\nble-attach\nPROMPT_COMMAND=edit_lines`;
  const tab = await openTab(t, 'bash', false, startFile);
  assert.deepEqual(await tab.run('echo "n!"\n(exit 5)'), ['n!', 5]);
  await tab.shows(/^vm\$ echo "n!"\n\(exit 5\)\nn!$/m);
  await leaveHalfLines(tab);
});

test('bash 3 leaves half a line alone, and no command joins it', { skip: lacks('bash-3.2') }, async (t) => {
  const { run, refusal, type } = await openShellTab(t, { shell: 'bash-3.2' });
  await run('touch work other');
  await type('rm ', /rm *$/m);
  assert.match(await refusal('ls work'), /without pressing Enter: "rm *"/);
  await type('other\r', /rm other\n(.*\n)*.*[$#] *$/m);
  assert.deepEqual(await run('ls'), ['work', 0]);
});

test('where a ble.sh lacks what takes a begun line, that is left alone', async (t) => {
  const place = {
    shell: 'bash',
    startFiles: { '.bashrc': OTHER_LINE_EDITOR },
  } as const;
  const { run, refusal, type, screen } = await openShellTab(t, place);
  assert.deepEqual(await run('touch work other; echo made'), ['made', 0]);
  await until(() => screen().includes('_____'));
  await type('rm ', /vm\$ rm *$/m);
  assert.match(await refusal('ls work'), /without pressing Enter: "rm *"/);
  await type('other\r', /^vm\$ rm other\nvm\$ *$/m);
  assert.deepEqual(await run('ls'), ['work', 0]);
});
