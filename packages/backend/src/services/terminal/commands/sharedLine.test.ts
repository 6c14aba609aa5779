import assert from 'node:assert/strict';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { OTHER_BASHES, openShellTab, type ShellPlace, until } from '@tovrel/testing/openShellTab.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import { OSC_LINE_PREFIX, OSC_PRECMD_PREFIX, OSC_PREEXEC_PREFIX } from '../shell/shellIntegrationMarkers.ts';
import type { RunCommandOptions } from './commandTasks.ts';
import { LINE_KEYS } from './lineKeys.ts';

const { ask, begin } = LINE_KEYS.sh;

/** What it prints and how it ends; without an exit code it goes on, or is nothing that the shell can run. */
const COMMANDS: Record<string, [output: string, exitCode?: number]> = {
  make: ['failed\r\n', 2],
  ls: ['Makefile\r\n', 0],
  cat: [''],
  vi: ['\x1b[?1049hone\r\ntwo\x1b[H'],
  dash: ['\x1b[?2004linner$ '],
  tmux: ['\x1b[?2004h'],
};

/** A shell with hooks that reads its keys one after the other, whenever the test lets it. */
class ReportingShell {
  isStopped = false;
  /** Whether it notices an interrupt only when it has read another key, which is lost then, as bash sometimes does. */
  isInterruptedLate = false;
  /** Bash before 4.4 does not, and counts its prompts. */
  announcesCommands = true;
  /** One whose lines another program edits has none. */
  hasLineKeys = true;
  readonly ran: string[] = [];
  readonly #print: (text: string) => void;
  #unread = '';
  #line = '';
  #lines = 0;

  constructor(print: (text: string) => void) {
    this.#print = print;
  }

  write(keys: string): void {
    this.#unread += keys;
    if (!this.isStopped) this.read();
  }

  read(): void {
    this.isStopped = false;
    const keys = this.#unread.match(/\x1b\[\d+[hlr]|(?<=\x1b\[\d+l).*?~|./gs) ?? [];
    this.#unread = '';
    keys.forEach((key, index) => {
      if (key === '\x03') {
        if (this.isInterruptedLate) keys[index + 1] = '';
        this.#line = '';
        this.prompt(130);
      } else if (key === '\x15') this.#line = '';
      else if (this.hasLineKeys && (key === ask || key === begin)) {
        this.#line = this.#line.trimStart();
        this.#print(`${OSC_LINE_PREFIX};n=${this.#lines};h=${Number(this.#line !== '')}\x07`);
      } else if (this.hasLineKeys && keys[index - 1] === begin) {
        if (this.#line) return;
        this.#line = key.replace(/^\d+,|~$/g, '');
        this.#run();
      } else if (/[\r\n]/.test(key)) this.#run();
      else this.#line += key;
    });
  }

  #run(): void {
    const command = this.#line.trim();
    this.#line = '';
    this.#print(`${command}\r\n`);
    if (!command) {
      this.prompt(0);
      return;
    }
    this.ran.push(command);
    const [output, exitCode] = COMMANDS[command] ?? ['', 0];
    this.#print(this.announcesCommands ? `${OSC_PREEXEC_PREFIX};n=${++this.#lines}\x07${output}` : output);
    if (exitCode !== undefined) this.prompt(exitCode);
  }

  prompt(exitCode: number): void {
    if (!this.announcesCommands) this.#lines++;
    this.#print(`${OSC_PRECMD_PREFIX};ec=${exitCode};n=${this.#lines};k=${Number(this.hasLineKeys)}\x07$ `);
  }
}

async function openTab(t: TestContext) {
  const backend = new ScriptedBackend();
  const service = createTerminalService({ backends: { serial: backend } });
  service.setRawEventPublisher(() => {});
  t.after(() => service.kill('tab'));
  const size = { cols: 80, rows: 24 };
  const device = { type: 'serial', path: '/dev/null', baudRate: 9600 } as const;
  await service.createTerminal({ ...device, ...size, id: 'tab', title: 'tab' });
  const shell = new ReportingShell((text) => setImmediate(() => backend.session.print(text)));
  t.mock.method(backend, 'write', (_ptyId: string, keys: string) => shell.write(keys));
  const run = async (command: string, options?: RunCommandOptions) => {
    const { stdoutDelta, exitCode } = await service.runCommandAndWait('tab', command, options);
    return [stdoutDelta, exitCode];
  };
  const print = (text: string) => backend.session.print(text);
  return {
    shell,
    run,
    print,
    interrupt: () => service.interrupt('tab'),
    type: (keys: string) => service.write('tab', keys),
  };
}

async function turns(count = 5): Promise<void> {
  for (let turn = 0; turn < count; turn++) await nextTurn();
}

test('what somebody types behind a command, or while it runs, does not lend it an exit code', async (t) => {
  const { shell, run, type } = await openTab(t);
  shell.prompt(0);
  await run('true');
  shell.isStopped = true;
  const result = run('make');
  await turns();
  type('ls\r');
  shell.read();
  assert.deepEqual(await result, ['failed', 2]);
});

for (const [name, typed] of [
  ['lines that the shell has yet to read', 'cd\rls\r'],
  ['an empty line behind an interrupt', '\x03\r'],
] as const) {
  test(`${name} and a busy machine change nothing about the command behind them`, async (t) => {
    const { shell, run, type } = await openTab(t);
    shell.prompt(0);
    await turns();
    t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
    shell.isStopped = true;
    type(typed);
    const result = run('make');
    for (let halfSeconds = 0; halfSeconds < 8; halfSeconds++) {
      await turns();
      t.mock.timers.tick(500);
    }
    shell.read();
    // What follows an interrupt waits by another clock, and may count as typed only now.
    const clock = setInterval(() => t.mock.timers.tick(50), 5);
    t.after(() => clearInterval(clock));
    assert.deepEqual(await result, ['failed', 2]);
    assert.equal(shell.ran.at(-1), 'make');
    assert.deepEqual(await run('ls'), ['Makefile', 0]);
  });
}

test('a command does not wait for the hour that the clock was set back since somebody has typed', async (t) => {
  const { shell, run, type } = await openTab(t);
  shell.prompt(0);
  await turns();
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  type('rm -r ');
  t.mock.timers.setTime(Date.now() - 3_600_000);
  await assert.rejects(run('make', { lineLimitMs: 0 }), /somebody has begun/);
});

test('a line that was typed before the first prompt does not lend a command its exit code', async (t) => {
  const { shell, run, type } = await openTab(t);
  shell.isStopped = true;
  type('ls\r');
  shell.prompt(0);
  await turns();
  const result = run('make');
  await turns();
  shell.read();
  assert.deepEqual(await result, ['failed', 2]);
});

test('a command waits for the prompt of a shell within the shell, which alone tells its end', async (t) => {
  const { shell, run, type, print } = await openTab(t);
  shell.prompt(0);
  await turns();
  type('tmux\r');
  await turns();
  t.mock.method(shell, 'write', (keys: string) => {
    if (keys === 'date\r') setImmediate(() => print('date\r\ntoday\r\n$ '));
  });
  const result = run('date');
  await turns();
  print('$ ');
  assert.deepEqual(await result, ['today', -1]);
});

for (const hasLineKeys of [true, false]) {
  test(`a shell ${hasLineKeys ? 'with' : 'without'} line keys keeps what somebody has begun to type, and runs nothing`, async (t) => {
    const { shell, run, type } = await openTab(t);
    shell.hasLineKeys = hasLineKeys;
    shell.prompt(0);
    await turns();
    type('rm -r ');
    await assert.rejects(run('make', { lineLimitMs: 0 }), /somebody has begun/);
    type('build\r');
    assert.deepEqual(shell.ran, ['rm -r build']);
  });
}

test('a prompt that takes long to draw is not broken off for a command', async (t) => {
  const { shell, run, type, print } = await openTab(t);
  shell.prompt(0);
  await run('true');
  print('\x1b[?2004h\x1b[?2004l');
  type('rm -r ');
  await turns();
  const typed = t.mock.method(shell, 'write');
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  const result = run('make');
  for (let seconds = 0; seconds < 15; seconds++) {
    await turns();
    t.mock.timers.tick(1000);
  }
  assert.equal(typed.mock.callCount(), 0);
  type('build\r');
  print('\x1b[?2004h');
  assert.deepEqual(await result, ['failed', 2]);
  assert.deepEqual(shell.ran, ['true', 'rm -r build', 'make']);
});

test('a command goes into no editor, also when the shell does not say that it runs one', async (t) => {
  const { shell, run, type } = await openTab(t);
  shell.announcesCommands = false;
  shell.prompt(0);
  await turns();
  assert.deepEqual(await run('make'), ['failed', 2]);
  type('vi\r');
  await turns();
  t.mock.method(shell, 'write', (keys: string) => assert.fail(`${JSON.stringify(keys)} was typed into it`));
  await assert.rejects(run('ls'), /runs a program, which does not ask for a command/);
});

test('a command does not wait for the line editor that a plain shell within the shell lacks', async (t) => {
  const { shell, run, type, print } = await openTab(t);
  print('\x1b[?2004h');
  shell.prompt(0);
  await turns();
  type('dash\r');
  const typed: string[] = [];
  t.mock.method(shell, 'write', (keys: string) => typed.push(keys));
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  void run('date').catch(() => {});
  for (let tenths = 0; tenths < 20; tenths++) {
    await turns();
    t.mock.timers.tick(100);
  }
  assert.deepEqual(typed, ['date\r']);
});

test('a command never joins what a slow shell within the shell has yet to show', async (t) => {
  const { shell, run, type, print } = await openTab(t);
  shell.prompt(0);
  await turns();
  type('tmux\r');
  await turns();
  print('me@vm:~$ ');
  await turns();
  const write = t.mock.method(shell, 'write', () => {});
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  type('rm -r ');
  t.mock.timers.tick(60_000);
  await assert.rejects(run('make', { lineLimitMs: 0 }), /somebody has begun\./);
  assert.equal(write.mock.callCount(), 1);
});

test('a command that was cancelled before it began has not succeeded', async (t) => {
  const { shell, run, interrupt } = await openTab(t);
  shell.prompt(0);
  await run('true');
  const write = shell.write.bind(shell);
  t.mock.method(shell, 'write', (keys: string) => write(keys.replace(/\d+,make~/, '\x03')));
  const [, exitCode] = await run('make');
  assert.deepEqual([exitCode, shell.ran], [130, ['true']]);
  interrupt();
  assert.deepEqual(await run('ls'), ['Makefile', 0]);
});

test('an interrupt that has come too late costs the next command no letter', async (t) => {
  const { shell, run, interrupt } = await openTab(t);
  shell.isInterruptedLate = true;
  shell.prompt(0);
  await run('true');
  shell.isStopped = true;
  interrupt();
  const result = run('make');
  await turns();
  shell.read();
  assert.deepEqual(await result, ['failed', 2]);
});

for (const [what, keys, echo, shown] of [
  ['a search that somebody opens', '\x12', '', "\r\x1b[K(reverse-i-search)`': "],
  ['a line whose next key somebody quotes', 'rm old\x16', 'rm old^\b', 'rm old'],
] as const) {
  test(`${what} just before the prompt has arrived gets no key of the system`, async (t) => {
    const { shell, run, type, print } = await openTab(t);
    shell.prompt(0);
    await run('true');
    type('ls\r');
    await turns();
    type('cat\r');
    await turns();
    const typed = t.mock.method(shell, 'write', () => {});
    type(keys);
    print(echo);
    shell.prompt(0);
    await turns();
    print(shown);
    await assert.rejects(run('make', { lineLimitMs: 2500 }), /somebody has begun/);
    assert.deepEqual(
      typed.mock.calls.map(({ arguments: [text] }) => text),
      [keys],
    );
  });
}

test('a command never joins what the shell has put on the line by itself', async (t) => {
  const { shell, run, type } = await openTab(t);
  shell.prompt(0);
  await run('true');
  shell.write('rm -r ');
  await assert.rejects(run('make', { lineLimitMs: 0 }), /somebody has begun/);
  type('build\r');
  assert.deepEqual(await run('ls'), ['Makefile', 0]);
  assert.deepEqual(shell.ran, ['true', 'rm -r build', 'ls']);
});

const SHELLS: Record<string, ShellPlace> = {
  dash: { shell: 'dash' },
  'busybox ash': { shell: 'ash' },
  tcsh: { shell: 'tcsh' },
  fish: { shell: 'fish' },
  'fish 4': { shell: 'fish4' },
};

/** What somebody has left in the tab when a command comes, and how it shows. Each would make a file if it were run. */
const BEGUN: [name: string, keys: string, shown: RegExp][] = [
  ['a begun line', 'touch unsent', /touch unsent$/m],
  ['an open quote', "touch unsent 'open\r", /'open\s*\n/],
  ['a line that goes on', 'touch unsent \\\r', /\\\s*\n/],
  ['a line begun while something runs', 'sleep 1\rtouch unsent', /touch unsent/],
];

for (const [name, place] of Object.entries(SHELLS)) {
  test(`${name}: nothing runs that its user has not sent`, {
    skip: name !== 'busybox ash' && lacks(place.shell),
  }, async (t) => {
    const leave = async (isRemote: boolean) => {
      const tab = await openShellTab(t, { ...place, isRemote });
      const { service, home, run, refusal, type, leave, screen } = tab;
      await run('cd');
      for (const [begun, keys, shown] of BEGUN) {
        await type(keys, shown);
        leave();
        const answer = await refusal('echo agent');
        assert.match(answer, /^agent,|somebody has begun/, begun);
        const files = readdirSync(home).filter((file) => /unsent|agent|open/.test(file));
        assert.deepEqual(files, [], begun);
        // fish drops one that comes while it still draws.
        await until(async () => {
          service.write('tab', '\x03');
          await sleep(200);
          return !/(?:unsent|open).*$/.test(screen().trimEnd());
        });
        assert.equal((await run('echo next'))[0], 'next', begun);
      }
    };
    await Promise.all([leave(false), leave(true)]);
  });
}

test('dash: a command never joins what is left of a text that was typed ahead of a long prompt', async (t) => {
  const { service, home, run, refusal, type, leave } = await openShellTab(t, { shell: 'dash' });
  await run("PS1='me@vm:~$ '");
  for (const [name, keys, shown] of [
    ['one paste', ['sleep 1\rtouch unsent1'], /unsent1me@vm:~\$ $/m],
    ['a text made shorter', ['sleep 1\r', 'touch unsent23', '\x7f'], /unsent2me@vm:~\$ $/m],
  ] as const) {
    for (const part of keys) await type(part, /./);
    await type('', shown);
    leave();
    assert.match(await refusal('echo agent'), /somebody has begun/, name);
    assert.deepEqual(
      readdirSync(home).filter((file) => /unsent/.test(file)),
      [],
      name,
    );
    service.write('tab', '\x03');
    await run('true');
  }
});

for (const shell of ['bash', 'zsh', ...OTHER_BASHES.slice(1)]) {
  test(`${shell}: a command never becomes a part of one that was begun ahead of the prompt`, async (t) => {
    const start = "PS1='vm$ '; until [ -e ~/go ]; do sleep 0.05; done";
    const { service, home, run, refusal, screen } = await openShellTab(t, {
      shell,
      startFiles: { '.bashrc': start, '.zshrc': start },
    });
    service.write('tab', "echo 'one\r");
    const answer = refusal('echo agent');
    writeFileSync(join(home, 'go'), '');
    assert.match(await answer, /somebody has begun/);
    service.write('tab', "two'\r");
    await until(() => /^one\ntwo\nvm\$/m.test(screen()));

    service.write('tab', 'sleep 0.5\r');
    await until(() => /sleep 0.5\n/.test(screen()));
    service.write('tab', "echo 'three\r");
    assert.match(await refusal('echo agent'), /somebody has begun/);
    service.write('tab', "four'\r");
    await until(() => /^three\nfour\nvm\$/m.test(screen()));
    assert.deepEqual(await run('echo agent; (exit 3)'), ['agent', 3]);
  });
}

for (const shell of ['fish', 'fish4']) {
  test(`${shell}: a text of several lines stays as it was, and an old bash within takes a command whole`, {
    skip: lacks(shell) || lacks('bash-4.2'),
  }, async (t) => {
    const { service, run, refusal, type, leave } = await openShellTab(t, { shell });
    await run('true');
    await type("echo 'one\r", /'one\n/);
    leave();
    assert.match(await refusal('echo agent'), /somebody has begun/);
    await type("two'\r", /^one\ntwo\n/m);
    await type("echo 'ü[]'\x1b[D\x1b[D", /'ü\[\]'/);
    leave();
    assert.match(await refusal('echo agent'), /somebody has begun/);
    await type('äx\r', /^ü\[äx\]$/m);
    service.write('tab', "exec env PS1='me@vm:~$ ' bash-4.2 --norc\r");
    await type('', /^me@vm:~\$ *$/m);
    assert.deepEqual(await run('echo one\necho two'), ['one\ntwo', -1]);
  });
}

for (const isRemote of [false, true]) {
  test(`tcsh${isRemote ? ' over SSH' : ''}: several lines are one command, whatever is in them`, {
    skip: lacks('tcsh'),
  }, async (t) => {
    const { run } = await openShellTab(t, { shell: 'tcsh', isRemote });
    for (const [command, output] of [
      ['echo one\necho two', 'one\ntwo'],
      ["foreach i (1 2)\n\techo it\\'s $i\nend\nset last = $i", "it's 1\nit's 2"],
      ['echo "last is $last!"', 'last is 2!'],
      ['cat <<END\none\ttwo\nEND', 'one     two'],
      ['echo größer → 日本', 'größer → 日本'],
    ] as const)
      assert.deepEqual(await run(command), [output, -1], command);
    assert.doesNotMatch(String((await run('history'))[0]), /korvash/i);
  });
}

test('tcsh over SSH: a command waits until a busy machine tells who would read it', {
  skip: lacks('tcsh'),
}, async (t) => {
  const startFiles = { '.tcshrc': 'if (! $?prompt) sleep 3\n' };
  const { run, refusal, type } = await openShellTab(t, { shell: 'tcsh', isRemote: true, startFiles });
  assert.deepEqual(await run('echo one\necho two'), ['one\ntwo', -1]);
  await type('cat\r', /# cat\n/);
  assert.match(await refusal('echo agent'), /runs a program/);
});

const BRANCH_PROMPT = {
  '.bashrc': "PS1='[main] '",
  '.zshrc': "PS1='[main] '",
  '.config/fish/config.fish': "function fish_prompt; echo -n '[main] '; end",
};

test('a recalled line stays as it is behind two Escapes, which are a whole key', async (t) => {
  const { run, refusal, type, leave } = await openShellTab(t, { shell: 'bash', startFiles: BRANCH_PROMPT });
  await run('cd');
  await type('echo one\r', /^one$/m);
  await type('\x1b[A', /\] echo one$/m);
  await type('\x1b\x1b', /\] echo one$/m);
  leave();
  assert.match(await refusal('echo agent'), /somebody has begun/);
  await type('two\r', /^onetwo$/m);
});

test('no command joins a loop behind a prompt that shows the mode of the line editor', async (t) => {
  const startFiles = { ...BRANCH_PROMPT, '.inputrc': 'set editing-mode vi\nset show-mode-in-prompt on' };
  const { run, refusal, type, leave } = await openShellTab(t, { shell: 'bash', startFiles });
  await run('cd');
  await type('for i in 1 2; do\r', /^\(ins\)> $/m);
  leave();
  assert.match(await refusal('echo agent'), /somebody has begun/);
  await type('echo $i; done\r', /^1\n2\n/m);
});

test('no question to a shell reaches a program that its line editor has opened', async (t) => {
  const startFiles = {
    '.bashrc': "PS1='vm$ '; EDITOR=~/edit; bind -x '\"\\C-t\": pick'; pick() { ~/fzf; }",
    edit: '#!/bin/sh\nprintf "\\033[?1049h\\033[?2004hedits "; read keys; printf "\\033[?1049l"; echo "echo got-$keys" >"$1"',
    fzf: '#!/bin/bash\nread -n 3 -p "picks " keys; echo "got-$keys"',
  };
  const { service, refusal, run, type, leave } = await openShellTab(t, { shell: 'bash', startFiles });
  await run('cd; chmod +x edit fzf');
  for (const [keys, shown, rest] of [
    ['\x18\x05', /edits/, 'one\r'],
    ['\x14', /picks/, 'one'],
  ] as const) {
    await type(keys, shown);
    leave();
    assert.match(await refusal('echo agent'), /somebody has begun/);
    await type(rest, /got-one$/m);
    service.write('tab', '\x0c');
  }
});

for (const shell of ['bash', 'zsh', 'fish']) {
  test(`${shell}: a line is empty behind any prompt, whatever somebody has typed and seen before`, async (t) => {
    const { run, type, leave } = await openShellTab(t, { shell, startFiles: BRANCH_PROMPT });
    await run('cd');
    for (const [what, keys, shown, rest, left] of [
      [
        'a pager below a full scrollback',
        'seq 6000; less .bashrc\r',
        /PS1=/,
        'q',
        /^6000\n(.*\n)*\[main\] *$/m,
      ],
      ['an erased text', 'text', /\] text/, '\x7f'.repeat(4), /\[main\] *$/],
      ['an interpreter', 'sqlite3\r', /^sqlite> $/m, '\x04', /\[main\] *$/],
    ] as const) {
      await type(keys, shown);
      await type(rest, left);
      leave();
      assert.deepEqual(await run('echo free; sh -c "exit 3"', { lineLimitMs: 0 }), ['free', 3], what);
    }
  });
}

test('a refusal tells nothing that the screen has not shown, and a client behind a password takes commands', async (t) => {
  const startFiles = { '.bashrc': `PS1='vm$ '; open() { read -rsp 'Password: ' word; echo; sqlite3 "$1"; }` };
  const { run, type, leave } = await openShellTab(t, { shell: 'bash', startFiles });
  await run('cd; touch app.db');
  await type('open ap\t\r', /Password: $/m);
  await type('hunter2\r', /^sqlite> $/m);
  assert.deepEqual(await run('select 42;'), ['42', -1]);
  // It keeps a line that was cancelled.
  await type('select 1;', /select 1;$/m);
  await type('\x03', /select 1;\^C$/m);
  leave();
  const options = { lineLimitMs: 500 };
  const answer = await run('select 43;', options).then(String, ({ message }: Error) => message);
  assert.match(answer, /somebody has begun/);
  assert.doesNotMatch(answer, /hunter2/);
});

test('a command that has waited for a line runs only where it was meant to', async (t) => {
  const startFiles = { '.bashrc': "mkdir -p ~/other; PS1='vm$ '" };
  const { service, home, run, type, leave } = await openShellTab(t, { shell: 'bash', startFiles });
  await run('cd');
  const runBehind = async (begun: string, rest: string) => {
    await type(begun, new RegExp(`\\$ ${RegExp.escape(begun)}$`, 'm'));
    leave();
    let isAwaited = false;
    const onBegunLine = (isNow: boolean) => {
      isAwaited = isNow;
    };
    const answer = run('pwd', { onBegunLine }).then(String, ({ message }: Error) => message);
    await until(() => isAwaited);
    service.write('tab', rest);
    return answer;
  };
  assert.equal(await runBehind('tru', 'e\r'), `${home},0`);
  assert.equal(await runBehind('cd oth', '\x03'), `${home},0`);
  await type('less .bashrc\r', /PS1=/);
  const behindPager = run('pwd');
  service.write('tab', 'q');
  await type('date', /\$ date$/m);
  service.write('tab', '\r');
  assert.equal(String(await behindPager), `${home},0`);
  await type('head -n 1\r', /head -n 1\n/);
  const behindEnter = run('pwd');
  service.write('tab', '\r');
  assert.equal(String(await behindEnter), `${home},0`);
  assert.match(await runBehind('cd oth', 'er\r'), /somebody has run a line .* Nothing was run/);
  assert.equal(String(await run('pwd')), `${home}/other,0`);
  const place = service.getCommandPlace('tab');
  await run('cd');
  await assert.rejects(run('rm -r build', { place }), /Nothing was run/);
  assert.match(await runBehind("PS1='there$ ' da", 'sh\r'), /somebody has run a line .* Nothing was run/);
  assert.match(await runBehind('ex', 'it\r'), /somebody has run a line .* Nothing was run/);
  await type("PS1='inner$ ' bash --norc\r", /^inner\$ *$/m);
  await type('sleep 1; echo slept\r', /echo slept$/m);
  const meantForInner = run('pwd');
  service.write('tab', 'exit\r');
  await assert.rejects(meantForInner, /somebody has run a line .* Nothing was run/);
  await type("PS1='inner$ ' bash --norc\r", /^inner\$ *$/m);
  await type('(until [ -e ~/go ]; do sleep 0.05; done; kill -9 $$) &\r', /^\[1\] \d+\ninner\$ *$/m);
  await type('rm fo', /\$ rm fo$/m);
  leave();
  const endInner = () => writeFileSync(join(home, 'go'), '');
  await assert.rejects(run('pwd', { onBegunLine: endInner }), /a connection has ended.* Nothing was run/);
  await type("PS1='inner$ ' bash --norc\r", /^inner\$ *$/m);
  await type('sh -c "sleep 0.5; kill -9 $$; sleep 9"\r', /sleep 9"\n/);
  await assert.rejects(run('pwd'), /a connection has ended.* Nothing was run/);

  // Nor does it begin once nobody waits for it any more.
  await type('tru', /\$ tru$/m);
  await assert.rejects(run('touch ran', { shouldSkip: () => true }), /somebody has begun: "tru"/);
  await type('e\r', /true\nvm\$ $/m);
  assert.equal(String(await run('ls ran 2>/dev/null')), ',2');
});

for (const shell of ['bash', 'zsh', 'fish', ...OTHER_BASHES.slice(0, 1)]) {
  test(`${shell}: what somebody types into a program of the tab's own shell leads no waiting command elsewhere`, async (t) => {
    const { service, home, run, type } = await openShellTab(t, { shell });
    await run('cd; touch old; seq 500 >long');
    for (const [line, shown, keys] of [
      ['sleep 1', /sleep 1\n/, 'ls\rdate\r'],
      ['rm -i old', /remove .*\?/, 'y\r'],
      ['less long', /^20\n/m, '/90\rq'],
      ['vi long', /^20\n/m, ':wq\r'],
      [`sh -c 'stty -echo; printf "[sudo] password for me: "; head -n 1; stty echo'`, /me: $/m, 'secret\r'],
    ] as const) {
      await type(`${line}\r`, shown);
      const answer = run('pwd');
      await sleep(100);
      service.write('tab', keys);
      assert.deepEqual(await answer, [home, 0], line);
    }
  });
}

test('an old bash runs what has waited for the rest of a command once that is cancelled', {
  skip: lacks('bash-4.2'),
}, async (t) => {
  const { service, run, type, leave } = await openShellTab(t, { shell: 'bash-4.2' });
  await run('cd');
  await type('echo "one\r', /^> *$/m);
  // By then it seems to run something, since it does not tell when it begins a command.
  await sleep(3100);
  leave();
  const isAwaited = Promise.withResolvers<void>();
  const answer = run('echo free', { onBegunLine: () => isAwaited.resolve() });
  await isAwaited.promise;
  service.write('tab', '\x03');
  assert.deepEqual(await answer, ['free', 0]);
});

for (const [shell, line, shown] of [
  ['bash', 'read -ep "Name: " name; echo got-$name', /Name: $/m],
  ['zsh', 'vared -cp "Name: " name; echo got-$name', /Name: $/m],
  ['fish', 'read name; echo got-$name', /^read> $/m],
  ['bash', 'echo got-$(seq 3 | fzf)', /^> *$/m],
  ['bash', 'echo got-$(seq 3 | fzf --height 50%)', /^> *$/m],
  ['bash', "echo '#!/bin/sh\necho got-$(seq 3 | fzf)' >pick; chmod +x pick; ./pick", /^> *$/m],
] as const) {
  test(`${shell}: no command becomes the answer to "${line}"`, {
    skip: line.includes('fzf') && lacks('fzf'),
  }, async (t) => {
    const { refusal, run, type, leave } = await openShellTab(t, { shell, startFiles: BRANCH_PROMPT });
    await run('cd');
    await type(`${line}\r`, shown);
    leave();
    assert.match(await refusal('echo agent'), /does not ask for a command/);
    // A list may take the return key before it has looked for the letter.
    await type('2\r', /^got-[12]$/m);
  });
}

test('a key that shows nothing on the empty line of a shell within the shell begins no line', async (t) => {
  const startFiles = { '.inputrc': 'set bell-style none', '.bashrc': "PS1='vm$ '" };
  const { service, run, type, leave } = await openShellTab(t, { shell: 'bash', startFiles });
  await run('cd');
  await type('bash\r', /bash\nvm\$ $/m);
  for (const key of ['\x7f', '\x1b[H']) {
    service.write('tab', key);
    leave();
    assert.deepEqual(await run('echo free', { lineLimitMs: 0 }), ['free', -1]);
  }
});

test("a shell that has taken the place of the tab's own takes commands, however it prompts", async (t) => {
  const { run, type, leave } = await openShellTab(t, {
    shell: 'bash',
    startFiles: { '.bashrc': "PS1='vm$ '" },
  });
  await run('cd');
  await type("PS1='repo (main) ' exec bash --norc\r", /^repo \(main\) $/m);
  leave();
  assert.deepEqual(await run('echo free'), ['free', -1]);
});
