import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { mock, type TestContext, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { findProgram, lacks } from '@tovrel/testing/lacks.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { resolveDestinations } from './destinations.ts';
import { type RunTab, type RunTabDeps, withRunTab } from './RunTab.ts';
import { shownExit } from './timedCommand.ts';

// One clock for all tests: a tab that closes late clears timers, which another test's clock would take for its own.
mock.timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });

/**
 * Works in a run's tab with a real bash, under a clock that crawls until the test moves it: `outlast` waits for the
 * running command to make the file "reached", then lets the seconds pass.
 */
async function inTab(
  t: TestContext,
  work: (
    tab: RunTab,
    outlast: (seconds: number) => Promise<void>,
    home: string,
    close: () => void,
  ) => Promise<void>,
  secrets: string[] = [],
  shell = '/bin/bash',
  startFiles: Record<string, string> = {},
) {
  const home = temporaryDirectory(t);
  for (const [name, text] of Object.entries(startFiles)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), text);
  }
  Object.assign(process.env, { HOME: home, SHELL: shell });
  const deps: RunTabDeps = { terminalService: createTerminalService() };
  deps.terminalService.setRawEventPublisher(() => {});
  const crawl = setInterval(() => mock.timers.tick(1), 2);
  t.after(() => {
    clearInterval(crawl);
    // A shell that has missed its hang-up is ended by a timer, and would keep this process alive without it.
    mock.timers.tick(10_000);
  });
  const outlast = async (seconds: number) => {
    while (!existsSync(join(home, 'reached'))) await setImmediate();
    for (let second = 0; second < seconds; second++) {
      mock.timers.tick(1000);
      await setImmediate();
    }
  };
  const [local] = resolveDestinations({}, {}, { idPrefix: 'pb', title: 'run' });
  const { terminalService } = deps;
  const tabId = () => terminalService.getDisplayTerminals()[0]!.id;
  const close = () => terminalService.kill(tabId());
  await withRunTab(deps, local!, secrets, (tab) => work(tab, outlast, home, close));
}

const HANG = `sh -c 'touch reached; exec sleep 600'`;

for (const [shell, timeoutSeconds] of [
  ['/bin/bash', 600],
  ['/bin/bash', Number.POSITIVE_INFINITY],
  ['/bin/dash', Number.POSITIVE_INFINITY],
] as const) {
  test(`in ${shell} a command with ${timeoutSeconds} seconds of time outlasts the two minutes of a wait`, (t) => {
    const run = 'touch reached; until [ -e go ]; do sleep 0.05; done; echo over';
    const work: Parameters<typeof inTab>[1] = async (tab, outlast, home) => {
      const result = tab.run(run, timeoutSeconds);
      await outlast(300);
      writeFileSync(join(home, 'go'), '');
      assert.deepEqual(await result, { exitCode: 0, stdoutDelta: 'over', timedOut: false });
    };
    return inTab(t, work, [], shell);
  });
}

for (const timeoutSeconds of [undefined, 200]) {
  test(`after ${timeoutSeconds ?? 120} seconds a command is interrupted with all its lines, and the tab is free`, (t) =>
    inTab(t, async (tab, outlast) => {
      const result = tab.run(`${HANG}\ntouch too-late`, timeoutSeconds);
      await outlast((timeoutSeconds ?? 120) + 1);
      const { exitCode, timedOut } = await result;
      assert.deepEqual([exitCode, timedOut], [-1, timeoutSeconds !== undefined]);
      assert.equal((await tab.run('ls -1')).stdoutDelta, 'reached');
    }));
}

test('a command says that the clock has kept it from its end, and fails at once with a quote left open', (t) =>
  inTab(t, async (tab, outlast) => {
    const slow = tab.run(HANG);
    await outlast(121);
    assert.equal(shownExit(await slow), '-1, still running after 120s');
    const open = await tab.run(`echo "it's`);
    assert.ok(open.exitCode > 0);
    assert.match(open.stdoutDelta, /unexpected EOF/);
    assert.equal((await tab.run('echo free')).stdoutDelta, 'free');
  }));

test('a run with secrets leaves none in the history of the shell', (t) =>
  inTab(
    t,
    async (tab, _outlast, home) => {
      await tab.run('echo s3cret; history -a');
      assert.equal(existsSync(join(home, '.bash_history')), false);
    },
    ['s3cret'],
  ));

for (const [shell, startFiles] of [
  ['bash', { '.bashrc': "PROMPT_COMMAND='builtin history -a; history -n'" }],
  ['zsh', { '.zshrc': 'HISTFILE=~/history HISTSIZE=99 SAVEHIST=99; setopt share_history nounset' }],
  // Without them fish reads all manuals of the machine at its first start.
  ['fish', { '.local/share/fish/generated_completions/true.fish': '' }],
  ['pwsh', {}],
  ['tcsh', { '.tcshrc': 'set history=99 savehist=99' }],
] as const) {
  test(`a run leaves the history of ${shell} as it was`, { skip: lacks(shell) }, (t) => {
    const work: Parameters<typeof inTab>[1] = async (tab, _outlast, home) => {
      // Scripts remove what that names, and whatever begins so.
      const command = `set -e; file=\${HISTFILE-none}; test "$file" -a ! -c "$file"; echo one\necho two`;
      assert.equal((await tab.run(command)).stdoutDelta, 'one\ntwo');
      assert.equal((await tab.run('exit 3')).exitCode, 3);
      const written = readdirSync(home, { recursive: true, withFileTypes: true })
        .filter(({ name }) => name.includes('history'))
        .map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'latin1'));
      assert.doesNotMatch(written.join('\n'), /unalias|exec |echo/);
    };
    return inTab(t, work, [], findProgram(shell), startFiles);
  });
}

test('nothing is typed into a program that has outlived its interrupt', (t) =>
  inTab(t, async (tab, outlast) => {
    const result = tab.run(`sh -c 'trap "" INT; touch reached; cat'`, 100);
    await outlast(101);
    assert.equal((await result).timedOut, true);
    await Promise.all([assert.rejects(tab.run('rm -r build'), /still holds the tab/), outlast(61)]);
  }));

test('a run whose tab the user closes says so, at once and to whatever follows', (t) =>
  inTab(t, async (tab, outlast, _home, close) => {
    const says = { message: 'its tab was closed' };
    const cutShort = [assert.rejects(tab.run(HANG, 600), says), assert.rejects(tab.pause(600), says)];
    await outlast(0);
    close();
    await Promise.all(cutShort);
    await assert.rejects(tab.run('touch undone'), says);
  }));

test('after a command has ended the local shell, the next one runs in the same directory', (t) =>
  inTab(t, async (tab) => {
    await tab.run('mkdir app; cd app');
    assert.equal((await tab.run('false || exit 3')).exitCode, 3);
    assert.equal((await tab.run('basename "$PWD"')).stdoutDelta, 'app');
  }));
