import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { buildShellIntegration } from './shellIntegration.ts';

await requirePrograms('fish', 'zsh');

const home = mkdtempSync(join(tmpdir(), 'tovrel-home-'));
after(() => rmSync(home, { recursive: true }));
process.env.TMPDIR = home;

function run(shell: string, command: string, environment: NodeJS.ProcessEnv = {}): string {
  const { args, envOverrides } = buildShellIntegration(shell, environment);
  const env = { PATH: process.env.PATH, HOME: home, ...environment, ...envOverrides };
  return execFileSync(shell, [...args, '-c', command], {
    env,
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
  });
}

test('zsh keeps its history beside the files of the user, not of the tab', () => {
  // Some systems place the history in the directory of the start files before the user's file runs.
  const zdotdir = join(home, "user's files");
  mkdirSync(zdotdir);
  const show = 'print -r -- "[$ZDOTDIR] $HISTFILE"';
  writeFileSync(join(home, '.zprofile'), 'HISTFILE=$(print $HOME/korvash-zsh-*)/.zsh_history\n');
  assert.equal(run('/bin/zsh', show), `[] ${home}/.zsh_history\n`);

  rmSync(join(home, '.zprofile'));
  assert.equal(run('/bin/zsh', show, { ZDOTDIR: zdotdir }), `[${zdotdir}] \n`);
});

test('a zsh that the start files of bash put in its place has the hooks, and nobody else sees another ZDOTDIR', (t) => {
  const startFile = join(home, '.bashrc');
  t.after(() => rmSync(startFile));
  const zdotdir = join(home, 'elsewhere');
  const show = `'print -r -- "[$ZDOTDIR] $+functions[__korvash_precmd]"'`;
  const cases: [start: string, hasHooks: 0 | 1][] = [
    [`exec zsh -i -c ${show}`, 1],
    [`exec zsh -l -i -c ${show}`, 1],
    [`zsh -c ${show}; exit; exec zsh`, 0],
    ['# exec zsh', 0],
  ];
  for (const [start, hasHooks] of cases) {
    writeFileSync(startFile, start);
    const answer = (environment?: NodeJS.ProcessEnv) => run('/bin/bash', 'echo "[$ZDOTDIR] 0"', environment);
    assert.equal(answer(), `[] ${hasHooks}\n`, start);
    assert.equal(answer({ ZDOTDIR: zdotdir }), `[${zdotdir}] ${hasHooks}\n`, start);
  }
});

test('a fish in the place of bash reports its commands, and nobody else sees other data directories', (t) => {
  const startFile = join(home, '.bashrc');
  t.after(() => rmSync(startFile));
  const show = `'functions -q __korvash_report; and echo reports; echo "[$XDG_DATA_DIRS]"'`;
  for (const [start, answer] of [
    [`exec fish -i -c ${show}`, 'reports\n'],
    ['# exec fish', ''],
  ]) {
    writeFileSync(startFile, `set -u; ${start}`);
    const ask = (environment?: NodeJS.ProcessEnv) =>
      run('/bin/bash', 'set +u; echo "[$XDG_DATA_DIRS]"', environment);
    assert.equal(ask(), `${answer}[]\n`, start);
    assert.equal(
      ask({ XDG_DATA_DIRS: '/opt/share:/usr/share' }),
      `${answer}[/opt/share:/usr/share]\n`,
      start,
    );
  }
});

test('a shell without integration starts bare', () => {
  const { shellNumber, ...bare } = buildShellIntegration('/usr/bin/tcsh');
  assert.deepEqual(bare, { args: [], envOverrides: {}, printsMarkers: false, isPosixShell: false });
  assert.ok(shellNumber, 'Any text could report for it.');
});

test('a shell starts bare where there is no room for its start files', (t) => {
  t.mock.method(console, 'warn', () => {});
  t.after(() => {
    process.env.TMPDIR = home;
  });
  process.env.TMPDIR = join(home, 'no-such-directory');
  for (const shell of ['/bin/bash', '/bin/zsh']) {
    assert.equal(run(shell, 'echo ready'), 'ready\n');
    assert.partialDeepStrictEqual(buildShellIntegration(shell), { printsMarkers: false, isPosixShell: true });
  }
});
