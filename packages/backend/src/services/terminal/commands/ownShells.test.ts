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
accept() { ble/textarea#render; ble-edit/exec/register "$_ble_edit_str"; ble/widget/.newline; }
ble/function#getdef() { def=$(declare -f "$1"); }
ble/function#evaldef() { eval "$1"; }
ble/textarea#render() { printf '\r\e[Kvm$ %s' "$_ble_edit_str"; _ble_canvas_x=$((4 + ${'$'}{#_ble_edit_str})); }
ble/history/add() { :; }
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
  elif [[ $1 = 1[03] ]]; then accept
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

const LEFT = '\x1b[D';

/** It stays as it is, whatever comes: no command joins it, and none runs before it has been sent off or cancelled. */
async function leaveHalfLines(
  { home, run, refusal, leave, shows, type }: Awaited<ReturnType<typeof openTab>>,
  begun = `echo '[]' rm keep${LEFT.repeat(10)}`,
  rest = 'x',
) {
  await run('touch keep');
  type(begun);
  await shows(/echo '\[/);
  leave();
  // ble.sh draws it letter by letter.
  await until(async () => /somebody has begun: "echo '\[/.test(await refusal('echo agent')));
  type(`${rest}\r`);
  await shows(/^\[x\] rm keep$/m);

  const command = run('echo begun; until [ -e go ]; do sleep 0.05; done; rm go');
  await shows(/^begun$/m);
  type('echo rm ');
  await shows(/^echo rm *$/m);
  writeFileSync(join(home, 'go'), '');
  await command;
  await shows(/vm\$ echo rm /);
  const next = run('ls keep');
  type('keep\r');
  assert.deepEqual(await next, ['keep', 0]);
  await shows(/vm\$ echo rm keep *(suggestion|# seen)? *\nrm keep\n/);
}

async function cancelLine({ run, shows, type }: Awaited<ReturnType<typeof openTab>>) {
  type('rm keep');
  await shows(/vm\$ rm keep *(suggestion)?$/m);
  const last = run('ls keep');
  await sleep(100);
  type('\x03');
  assert.deepEqual(await last, ['keep', 0]);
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

    test(`${where}: half a line stays, and a command waits until it is sent or cancelled`, async (t) => {
      const tab = await openTab(t, shell, isRemote);
      await leaveHalfLines(tab);
      await cancelLine(tab);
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
  const { service, run, refusal, leave, shows, type } = await openTab(t, 'bash-4.2', false, startFile);
  await run('true');
  type('echo half');
  await shows(/vm\$ echo half$/m);
  leave();
  assert.match(await refusal('echo agent'), /somebody has begun/);
  type('\r');
  await shows(/^half\nstatus\nvm\$ *$/m);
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
  await leaveHalfLines(tab, "echo '[", "x]' rm keep");
});

test('where a ble.sh lacks what takes a begun line, that is left alone', async (t) => {
  const place = {
    shell: 'bash',
    startFiles: { '.bashrc': OTHER_LINE_EDITOR },
  } as const;
  const { run, refusal, type, leave, screen } = await openShellTab(t, place);
  assert.deepEqual(await run('touch work other; echo made'), ['made', 0]);
  await until(() => screen().includes('_____'));
  await type('rm ', /vm\$ rm *$/m);
  leave();
  assert.match(await refusal('ls work'), /somebody has begun: "rm *"/);
  await type('other\r', /^vm\$ rm other\nvm\$ *$/m);
  assert.deepEqual(await run('ls'), ['work', 0]);
});
