/*
 * Drives real shells through the terminal service and checks what a command run in a tab gives
 * back: its output without the prompt, its exit code and how the wait for it ended. Shell tests
 * mostly go through openShell, which opens a tab, has it killed after the test and returns a run
 * function bound to that tab. Where a test needs a certain moment, it polls the tab's text before
 * it types or interrupts. The shells share one temporary home directory, so a test that swaps a
 * start file there puts the old one back. Two tests use a scripted backend in place of a shell.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { findProgram } from '@tovrel/testing/lacks.ts';
import { OTHER_BASHES } from '@tovrel/testing/openShellTab.ts';
import { removeDirectory } from '@tovrel/testing/removeDirectory.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import type { RunCommandOptions, TerminalCommandResult } from './commands/commandTasks.ts';
import type { TerminalBackend } from './TerminalBackend.ts';

// Shells read their start files here and not in the home directory of whoever runs the tests.
const home = mkdtempSync(join(tmpdir(), 'tovrel-home-'));
process.env.HOME = home;
// With ZDOTDIR set, zsh would look for .zshrc in that folder and miss the one written below.
delete process.env.ZDOTDIR;
after(() => removeDirectory(home));
// The pause keeps a shell busy after its start, so that a command sent right after the tab opens
// arrives before the first prompt.
writeFileSync(join(home, '.bashrc'), 'sleep 0.3\n');
writeFileSync(join(home, '.zshrc'), 'sleep 0.3\n');
const fishFolder = join(home, '.config/fish');
mkdirSync(fishFolder, { recursive: true });
// Many prompts ask a version control system first.
writeFileSync(join(fishFolder, 'config.fish'), 'function fish_prompt; sleep 0.7; echo "fish> "; end\n');

const SHELLS = ['/bin/bash', '/bin/zsh'];

/**
 * Called without a service, it makes a new one for each tab. With a shared one the id follows from
 * the number of tabs already shown, so tabs opened in turn become tab-0, tab-1 and so on.
 */
async function openShell(t: TestContext, shell = '/bin/bash', service = createTerminalService()) {
  service.setRawEventPublisher(() => {});
  const id = `tab-${service.getDisplayTerminals().length}`;
  await service.createTerminal({ type: 'local', id, title: id, cols: 80, rows: 24, shell });
  const run = (command: string, options?: RunCommandOptions) =>
    service.runCommandAndWait(id, command, options);
  t.after(() => service.kill(id));
  return { service, id, run };
}

for (const shell of SHELLS) {
  test(`${shell} answers every command with its own output and exit code`, async (t) => {
    const { service, id, run } = await openShell(t, shell);
    // A space, quotes, an ampersand, umlauts and an emoji in one name: the folder has to come back
    // unchanged both from pwd and from getCwd. The commands put it in single quotes because it
    // contains double ones.
    const folder = join(home, 'Größe & "more" 😀');
    // The cases run in order in one shell, and pwd depends on the cd before it. Output is expected
    // as a screen shows it: a tab after "a" fills up to column 8, which gives seven spaces,
    // colours vanish, and after a cleared screen only "new" is left. The repeated "long " makes
    // 299 characters, which take four rows of 80 columns but must return as a single line.
    const cases: [command: string, output: string, exitCode?: number][] = [
      // The first one is typed long before the shell shows its first prompt.
      ['echo first', 'first'],
      ['true', ''],
      ['(exit 42)', '', 42],
      ['printf "no line end"', 'no line end'],
      ['echo echo', 'echo'],
      [`echo ${'long '.repeat(60)}`, 'long '.repeat(60).trim()],
      ['printf "a\\tb\\n\\n\\x1b[31mred\\x1b[0m\\n"', 'a       b\n\nred'],
      ["printf 'old\\n\\033[2J\\033[Hnew\\n'", 'new'],
      ['echo one\n\nfor i in 1 2; do\n\techo $i\ndone\n(exit 3)\n', 'one\n1\n2', 3],
      ["cat <<'END'\n\t$HOME `id` !!\nEND", '        $HOME `id` !!'],
      // An exclamation mark would ask the shell for an earlier command.
      [`echo "#!/bin/sh isn't !run"; echo 'it!' "now!"; (exit 6)`, "#!/bin/sh isn't !run\nit! now!", 6],
      [`mkdir -p '${folder}' && cd '${folder}'`, ''],
      ['pwd', folder],
    ];
    for (const [command, output, exitCode = 0] of cases) {
      const result = await run(command);
      assert.deepEqual(
        [result.stdoutDelta, result.exitCode, result.captureStatus],
        [output, exitCode, 'complete'],
        command,
      );
    }
    assert.equal(service.getCwd(id), folder);
    // The newest task comes first in the list, so index 0 is the last command of the loop.
    assert.equal(service.getCommandTasks(id)[0]?.command, 'pwd');
  });
}

// Each text replaces the whole start file, the usual pause included. The settings get in the way
// of hooks and typed input: a readonly PROMPT_COMMAND refuses later assignments, "enable -n bind"
// takes the bind builtin away, and "set +o emacs" turns line editing off.
for (const [name, shell, startFile, text] of [
  [
    'a prompt that is drawn anew once its line is taken',
    '/bin/zsh',
    '.zshrc',
    "PS1=$'long\\n> '; zle-line-finish() { PS1='> '; zle reset-prompt }; zle -N zle-line-finish",
  ],
  [
    'a library that takes the prompt command over at the first prompt',
    '/bin/bash',
    '.bashrc',
    `library() { PROMPT_COMMAND="true"$'\\n'"\${PROMPT_COMMAND//library/:}"; }; PROMPT_COMMAND='library;'`,
  ],
  ['a title that shows the command', '/bin/zsh', '.zshrc', 'preexec() { print -Pn "\\e]0;$1\\a" }'],
  [
    'an alias for the words that are typed with a command',
    '/bin/bash',
    '.bashrc',
    "alias eval='echo not run:' printf='echo not run:'",
  ],
  ['a locked prompt command', '/bin/bash', '.bashrc', "PROMPT_COMMAND='history -a'; readonly PROMPT_COMMAND"],
  ['a prompt that takes long', '/bin/bash', '.bashrc', "PROMPT_COMMAND='sleep 0.8'"],
  ['a bash that binds no keys', '/bin/bash', '.bashrc', 'enable -n bind'],
  ['a bash that edits no lines', '/bin/bash', '.bashrc', 'set +o emacs'],
] as const) {
  test(`${name} changes neither output nor exit code`, async (t) => {
    const path = join(home, startFile);
    const usual = readFileSync(path);
    // The file must be in place before the shell starts, as it is read only then. Swapping it in
    // the shared home works because the tests of this file run one after another.
    writeFileSync(path, text);
    t.after(() => writeFileSync(path, usual));
    const { service, id, run } = await openShell(t, shell);
    // The same result is asked for from one line, from two lines and from a line that ends in a
    // comment, which would swallow anything put behind it on that line.
    for (const command of ['echo out; (exit 3)', 'echo out\n(exit 3)', 'echo out; (exit 3) # fails']) {
      const { stdoutDelta, exitCode } = await run(command);
      assert.deepEqual([stdoutDelta, exitCode], ['out', 3]);
    }
    // The result can be right while stray text still reaches the user's screen, so the screen is
    // checked too.
    assert.doesNotMatch(service.getRecentOutput(id), /\[5747|bind:/);
  });
}

for (const [shell, startFile] of [
  ['/bin/bash', '.bashrc'],
  ['/bin/zsh', '.zshrc'],
  ...OTHER_BASHES.map((name) => [findProgram(name)!, '.bashrc'] as const),
] as const) {
  test(`Ctrl-C in the start files of ${shell} ends them, and costs no exit code`, async (t) => {
    const path = join(home, startFile);
    const usual = readFileSync(path);
    // A shell that has yet to start a program may miss the interrupt.
    writeFileSync(path, `sh -c 'echo begun; exec sleep 60'; echo "not reached"`);
    t.after(() => writeFileSync(path, usual));
    const { service, id, run } = await openShell(t, shell);
    // The interrupt must hit the running program, so it waits for "begun". Because of exec, sleep
    // takes the place of sh and receives the Ctrl-C itself.
    while (!service.getRecentOutput(id).includes('begun')) await sleep(5);
    service.write(id, '\x03');
    const { stdoutDelta, exitCode } = await run('echo out; (exit 3)');
    assert.deepEqual([stdoutDelta, exitCode], ['out', 3]);
    // The interrupt has to end the rest of the start file too, not just the sleep, or the echo
    // after it would run.
    assert.doesNotMatch(service.getRecentOutput(id), /not reached/);
  });
}

test('a shell that does not tell when it takes a line is understood all the same', async (t) => {
  // Bash before 5.1 is like that.
  const settings = join(home, '.inputrc');
  // Bash reads this file as it starts, so it is written before the tab opens. It is removed
  // afterwards so that later tests get the usual line editing.
  writeFileSync(settings, 'set enable-bracketed-paste off\n');
  t.after(() => rmSync(settings));
  const { run } = await openShell(t);
  const cases: [command: string, output: RegExp, exitCode: number][] = [
    ['id', /^uid=\d/, 0],
    ['false', /^$/, 1],
    ['echo one\necho "two!x"\n(exit 3)', /^one\ntwo!x$/, 3],
  ];
  for (const [command, output, exitCode] of cases) {
    const result = await run(command);
    assert.match(result.stdoutDelta, output);
    assert.equal(result.exitCode, exitCode);
  }
});

test('a shell that reports no ends is free again when it asks for the next line', async (t) => {
  const { service, id, run } = await openShell(t);
  await run('true');
  service.write(id, 'bash --norc\n');
  // The default prompt of a bash without start files begins with "bash-". Once it shows, the next
  // command goes to the inner shell.
  while (!service.getRecentOutput(id).includes('bash-')) await sleep(5);
  for (const text of ['one', 'two']) {
    const { stdoutDelta, exitCode } = await run(`echo ${text}`);
    // The inner shell reports no exit code, which is given as -1, but the output must still be
    // exact.
    assert.deepEqual([stdoutDelta, exitCode], [text, -1]);
  }
  // This command ends the inner bash. The outer one, which does report, then sees its bash line
  // end with 3, and that becomes the exit code. The command after it runs in the outer shell
  // again.
  assert.equal((await run('exit 3')).exitCode, 3);
  assert.deepEqual((await run('echo back; (exit 4)')).exitCode, 4);
});

test('a nested shell answers with the output alone, also what was typed while it started', async (t) => {
  const { service, id, run } = await openShell(t);
  await run('true');
  // The first echo is asked for during the two seconds in which zsh is not there yet, the second
  // when it is. Neither result may contain a prompt or the typed line.
  service.write(id, 'sleep 2; zsh -f\n');
  for (const text of ['one', 'two']) {
    const { stdoutDelta, exitCode } = await run(`echo ${text}`);
    assert.deepEqual([stdoutDelta, exitCode], [text, -1]);
  }
});

test('in a plain nested shell a command can ask its user, and the one that leaves it ends', async (t) => {
  const { service, id, run } = await openShell(t);
  const shown = async (text: RegExp) => {
    while (!text.test(service.getRecentOutput(id))) await sleep(5);
  };
  // Different prompts for the outer and inner shell let the test see which of them is asking for a
  // line.
  await run("PS1='own$ '");
  service.write(id, "PS1='inner# ' dash\n");
  await shown(/^inner# /m);
  // Not awaited here, since the command cannot end before the user has answered. The sleep leaves
  // a silent second after the answer, which must not be taken for the end of the command.
  const asking = run('printf "Go on? "; read answer; sleep 1; echo "$answer, done"');
  await shown(/^Go on\?/m);
  service.write(id, 'yes\n');
  // The first "yes" is the terminal's echo of the typed answer, on the line of the question. The
  // second is printed by the command.
  assert.equal((await asking).stdoutDelta, 'Go on? yes\nyes, done');

  const quick = run('echo quick');
  await shown(/^quick\n+inner# /m);
  // The user types once the inner prompt is back but before the result is looked at. That line and
  // its output must stay out of the answer.
  service.write(id, 'echo of the user\n');
  assert.equal((await quick).stdoutDelta, 'quick');
  assert.equal((await run('exit 3')).exitCode, 3);
});

// The second column is a command the shell refuses to parse, and the case after it shows that the
// shell still takes commands. The third prints two lines, written on one line for tcsh and on two
// for dash.
for (const [shell, refused, several] of [
  ['tcsh', 'echo )', 'echo one; echo two'],
  ['dash', 'echo )', 'echo one\necho two'],
]) {
  test(`${shell}, which has no hooks, answers each command with its own output alone`, async (t) => {
    const { run } = await openShell(t, `/usr/bin/${shell}`);
    const cases: [command: string, output: RegExp][] = [
      ['echo first', /^first$/],
      ['true', /^$/],
      ['printf "no line end"', /^no line end$/],
      [refused!, /Too many|yntax error/],
      [several!, /^one\ntwo$/],
    ];
    for (const [command, output] of cases) {
      const result = await run(command);
      assert.match(result.stdoutDelta, output, command);
      // Without hooks the exit code stays unknown, so even "true" gives -1.
      assert.equal(result.exitCode, -1);
    }
  });
}

test('a loop of another shell does not hold up a fish within bash, nor the next command', async (t) => {
  const { service, id, run } = await openShell(t);
  await run('true');
  service.write(id, 'fish\n');
  while (!service.getRecentOutput(id).includes('fish> ')) await sleep(5);
  for (const loop of ['for i in 1 2; do echo $i; done', 'if true\nthen\n  echo yes\nfi']) {
    // fish closes a block with "end", so "for … do … done" or "if … then … fi" would leave it
    // waiting for more input. The answer is an error instead, and the "echo next" below shows that
    // fish is not stuck in an open block.
    const { stdoutDelta, exitCode } = await run(loop);
    assert.match(stdoutDelta, /^Error: The shell of this tab does not know the loops/);
    assert.equal(exitCode, -1);
    assert.equal((await run('echo next')).stdoutDelta, 'next');
  }
});

test('a command that prints more than the screen keeps is answered with what is left of it', async (t) => {
  const { run } = await openShell(t);
  const { stdoutDelta, exitCode, captureStatus } = await run('seq 1 20000');
  const lines = stdoutDelta.split('\n');
  assert.equal(lines.at(-1), '20000');
  // Of 20000 lines only the last ones survive, more than 4900 of them. The exit code still
  // arrives, and captureStatus tells that the start is lost. The 4000 lines below fit and come
  // back whole.
  assert.ok(lines.length > 4900);
  assert.deepEqual([exitCode, captureStatus], [0, 'display-truncated']);
  assert.equal((await run('seq 1 4000')).stdoutDelta.split('\n').length, 4000);
});

test('what the user runs meanwhile does not end the command', async (t) => {
  const { service, id, run } = await openShell(t);
  await run('true');
  // "false" ends with 1 while "echo mine" is already waiting. If that end were taken for the
  // command's own, the exit code would be 1 and not 0.
  service.write(id, 'sleep 1; false\n');
  const result = await run('echo mine');
  assert.deepEqual([result.stdoutDelta, result.exitCode], ['mine', 0]);

  service.write(id, 'sh -c "echo begun; sleep 1"\n');
  // The anchor matters: the typed line contains "begun" as well, but not at the start of a line.
  while (!/^begun/m.test(service.getRecentOutput(id))) await sleep(5);
  service.write(id, 'false\n');
  const behind = await run('echo behind');
  assert.deepEqual([behind.stdoutDelta, behind.exitCode], ['behind', 0]);

  // Nothing runs at this point. An interrupt at the prompt must not leave its exit code to the
  // next command.
  service.interrupt(id);
  const next = await run('echo next');
  assert.deepEqual([next.stdoutDelta, next.exitCode], ['next', 0]);
});

test('a command ends at once with its shell, and the next shell takes the next one', async (t) => {
  const { run } = await openShell(t);
  // $$ is the shell itself, and after kill -9 it can no longer report an end. The wait has to
  // finish through the loss of the shell, and captureStatus stays undefined.
  const killed = await run('echo before; kill -9 $$');
  assert.match(killed.stdoutDelta, /before/);
  assert.equal(killed.captureStatus, undefined);
  assert.deepEqual((await run('echo after')).stdoutDelta, 'after');
});

test('a waiter can leave a command alone or interrupt it', async (t) => {
  const { service, id, run } = await openShell(t);
  const finished = Promise.withResolvers<TerminalCommandResult>();
  const skipped = await run('read line; echo "got $line"', {
    // Skips as soon as the task has a start line, so the command is already running when the
    // waiter leaves it. The real result arrives later through onFinished.
    shouldSkip: () => service.getCommandTasks(id)[0]?.startAbsLine !== undefined,
    onFinished: finished.resolve,
  });
  assert.deepEqual(
    [skipped.outcome, skipped.stdoutDelta, skipped.exitCode],
    ['skipped', 'USER_SKIPPED_WAIT', -3],
  );
  // A skipped command still occupies the tab, so another one is rejected until the read has got
  // its line.
  await assert.rejects(run('ls'), /There is a running exec_command in the terminal tab: "read line;/);
  service.write(id, 'it\n');
  const result = await finished.promise;
  assert.deepEqual([result.outcome, result.stdoutDelta, result.exitCode], ['finished', 'it\ngot it', 0]);
  // The same id in both results lets a caller match the late result to the wait it skipped.
  assert.equal(result.history_command_match_id, skipped.history_command_match_id);

  const controller = new AbortController();
  const aborted = run('sh -c "echo started; exec sleep 60"', { signal: controller.signal });
  while (!/^started/m.test(service.getCommandTasks(id)[0]?.output ?? '')) await sleep(5);
  controller.abort();
  // Aborting the wait also stops the sleep of 60 seconds, as the next command gets its answer in
  // the same tab.
  assert.deepEqual([(await aborted).outcome, (await aborted).exitCode], ['aborted', -2]);
  const next = await run('echo next');
  assert.deepEqual([next.stdoutDelta, next.exitCode], ['next', 0]);
});

test('twenty tabs run their commands side by side', async (t) => {
  const service = createTerminalService();
  const tabs = [];
  // Opened in turn, with bash for even and zsh for odd numbers. Afterwards all commands run at
  // once, and each tab prints and exits with its own number, so a result that went to the wrong
  // tab would show.
  for (let tab = 0; tab < 20; tab++) tabs.push(await openShell(t, SHELLS[tab % 2], service));
  const results = await Promise.all(
    tabs.map(({ run }, tab) => run(`seq 1 3000; echo tab ${tab}; (exit ${tab})`)),
  );
  results.forEach(({ stdoutDelta, exitCode }, tab) => {
    assert.deepEqual([stdoutDelta.split('\n').at(-1), exitCode], [`tab ${tab}`, tab]);
  });
});

test('files are reached from where the shell stands, or from home when that place is gone', async (t) => {
  const { service, id, run } = await openShell(t);
  await run('mkdir -p ~/project/src && cd ~/project');
  // A relative path starts at the shell's current folder, here ~/project, which the cat through
  // the full path confirms.
  await service.writeFile(id, 'src/größe.txt', 'text');
  assert.equal((await run('cat ~/project/src/größe.txt')).stdoutDelta, 'text');
  const { path, entries } = await service.listDirectory(id);
  assert.deepEqual([path, entries.map(({ name }) => name)], [join(home, 'project'), ['src']]);
  await service.renamePath(id, 'src', '~/moved');
  // rmdir takes only empty folders, so src had to be moved out first. The shell now stands in a
  // folder that is gone: a blank path falls back to home, while naming the lost folder still
  // fails.
  await run('rmdir ~/project');
  assert.equal((await service.listDirectory(id, ' ')).path, home);
  await assert.rejects(service.listDirectory(id, '~/project'), { code: 'ENOENT' });
});

test('a tab that never reports an end is free again when the waiter gives up', async (t) => {
  // With mocked timers two minutes pass in one tick. A sleep would never return here, so the loop
  // below yields through resolved promises until the command has been written.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const backend = new ScriptedBackend();
  const service = createTerminalService({ backends: { serial: backend } });
  service.setRawEventPublisher(() => {});
  const config = {
    type: 'serial',
    id: 's',
    title: 's',
    cols: 80,
    rows: 24,
    path: '/dev/null',
    baudRate: 9600,
  } as const;
  await service.createTerminal(config);
  const waiting = service.runCommandAndWait('s', 'show version');
  while (backend.written.length === 0) await Promise.resolve();
  backend.session.print('switch> show version\r\nVersion 7\r\nswitch> ');
  t.mock.timers.tick(120_000);
  // The echoed command line is cut off, but the last prompt stays in the output, since nothing was
  // reported that would mark where the output ends. Hence the exit code -1 and "unreported".
  assert.deepEqual(await waiting, {
    outcome: 'finished',
    stdoutDelta: 'Version 7\nswitch>',
    exitCode: -1,
    unseen: 'unreported',
    history_command_match_id: service.getCommandTasks('s')[0]?.id,
    captureStatus: 'complete',
  });
  assert.equal(service.getActiveTaskId('s'), undefined);
});

test('a backend that runs commands itself gives the result', async () => {
  const backend: TerminalBackend = Object.assign(new ScriptedBackend(), {
    // Such a backend returns output and exit code directly, so no screen is read. stdout and
    // stderr are joined by a line break. A rejection becomes an "Error: …" text with -1, so the
    // caller's promise still resolves.
    executeCommand: async (_ptyId: string, command: string) => {
      if (command === 'fail') throw new Error('The connection is lost.');
      return { exitCode: 4, stdout: 'out', stderr: 'err' };
    },
  });
  const service = createTerminalService({ backends: { winrm: backend } });
  service.setRawEventPublisher(() => {});
  const config = {
    type: 'winrm',
    host: 'w',
    port: 5985,
    username: 'u',
    password: '',
    cols: 80,
    rows: 24,
  } as const;
  await service.createTerminal({ ...config, id: 'w', title: 'w' });
  const { stdoutDelta, exitCode } = await service.runCommandAndWait('w', 'dir');
  assert.deepEqual([stdoutDelta, exitCode], ['out\nerr', 4]);
  const failed = await service.runCommandAndWait('w', 'fail');
  assert.deepEqual([failed.stdoutDelta, failed.exitCode], ['Error: The connection is lost.', -1]);
});

for (const shell of SHELLS) {
  test(`a tab of ${shell} holds work while something runs, is stopped or is typed in it`, async (t) => {
    const { service, id, run } = await openShell(t, shell);
    await run('true');
    assert.equal(await service.holdsWork(id), false);
    await run('sleep 60 &');
    assert.equal(await service.holdsWork(id), true);
    // The wait lets the shell collect the killed job, so that none is left when the tab is asked
    // again.
    await run('kill %1; wait');
    assert.equal(await service.holdsWork(id), false);
    // No line break follows: a line that is typed but not sent counts as work too. The Ctrl-C
    // below drops it.
    service.write(id, 'rm');
    assert.equal(await service.holdsWork(id), true);
    service.write(id, '\x03');
    await service.untilOwnPrompt(id, 5000);
    // $0 is "work" here, so "work begun" appears only in the output and never in the typed line
    // that the loop below also sees.
    const command = run(`sh -c 'echo "$0" begun; exec sleep 60' work`);
    assert.equal(await service.holdsWork(id), true);
    while (!service.getRecentOutput(id).includes('work begun')) await sleep(5);
    service.write(id, '\x03');
    await command;
    assert.equal(await service.holdsWork(id), false);
  });
}

test('a tab takes what is typed while it opens, and holds work from then on', async (t) => {
  const service = createTerminalService();
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('new'));
  // Not awaited yet, so the keys below arrive while the tab is still opening. They come in three
  // pieces and must reach the shell complete and in order.
  const opened = service.createTerminal({
    type: 'local',
    id: 'new',
    title: 'new',
    cols: 80,
    rows: 24,
    shell: '/bin/bash',
  });
  // The empty quotes keep "begun" out of the typed text, so finding that word proves that the
  // command really ran.
  for (const keys of ['echo be""gun', '; sleep', ' 60\r']) service.write('new', keys);
  assert.equal(await service.holdsWork('new'), true);
  await opened;
  while (!service.getRecentOutput('new').includes('begun')) await sleep(5);
});
