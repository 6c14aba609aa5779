import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { constants, tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { after, type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { LocalConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { removeDirectory } from '@tovrel/testing/removeDirectory.ts';
import { NodePtyBackend } from './NodePtyBackend.ts';

await requirePrograms('fish', 'zsh');

const home = mkdtempSync(join(tmpdir(), 'tovrel-home-'));
const temporary = join(home, 'tmp');
mkdirSync(temporary);
after(() => removeDirectory(home));

Object.assign(process.env, {
  HOME: home,
  TMPDIR: temporary,
  TOVREL_SECRETS_MASTER_KEY: 'secret-one',
  KORBACKEND_API_KEY: 'secret-two',
  TERM_PROGRAM: 'Apple_Terminal',
  TERM_SESSION_ID: 'w0t0p0',
  TMUX: '/tmp/tmux-0/default,1,0',
});
delete process.env.ZDOTDIR;
delete process.env.TERM;

const backend = new NodePtyBackend();

/** The end of a command as the shell reports it. */
const ended = (exitCode: number) => new RegExp(`korvash_precmd;ec=${exitCode};.*?\\x07`);

async function openShell(t: TestContext, config: Partial<LocalConnectionConfig> = {}) {
  const id = await backend.spawn({
    type: 'local',
    id: t.name,
    title: t.name,
    cols: 120,
    rows: 24,
    shell: '/bin/bash',
    ...config,
  });
  t.after(() => backend.kill(id));

  let unread = '';
  let wake = () => {};
  backend.onData(id, (data) => {
    unread += data;
    wake();
  });
  const exit = new Promise<number>((resolve) => backend.onExit(id, resolve));

  /** Answers the output up to the end of the first match, which is then used up. */
  const until = async (pattern: RegExp): Promise<string> => {
    let match = pattern.exec(unread);
    while (!match) {
      await new Promise<void>((resolve) => {
        wake = resolve;
      });
      match = pattern.exec(unread);
    }
    const end = match.index + match[0].length;
    const text = unread.slice(0, end);
    unread = unread.slice(end);
    return text;
  };
  const run = (command: string, exitCode = 0): Promise<string> => {
    backend.write(id, `${command}\r`);
    return until(ended(exitCode));
  };
  return { id, exit, until, run };
}

for (const shell of ['bash', 'zsh']) {
  test(`${shell} reports exit codes and directories`, async (t) => {
    const directory = join(home, `zwölf "Mönche" & ${shell}`);
    mkdirSync(directory);
    const tab = await openShell(t, { shell: `/bin/${shell}`, cwd: join(home, 'missing'), cols: 0, rows: 0 });
    assert.equal(backend.getCwd(tab.id), home);
    await tab.until(ended(0));
    assert.equal(backend.getCwd(tab.id), home);
    assert.match(await tab.run('stty size'), /24 80\r\n/);

    await tab.run('(exit 3)', 3);
    await tab.run(`cd '${directory}'`);
    assert.equal(backend.getCwd(tab.id), directory);

    const environment = await tab.run('env');
    assert.doesNotMatch(environment, /secret-(one|two)/);
    assert.doesNotMatch(environment, /^(?:TERM_|TMUX)/m);
    assert.match(environment, /^COLORTERM=truecolor\r$/m);
    backend.write(tab.id, 'exit 7\r');
    assert.equal(await tab.exit, 7);
    assert.equal(backend.getCwd(tab.id), undefined);
    assert.deepEqual(readdirSync(temporary), []);
  });
}

test('a shell starts even where its user has no home directory', async (t) => {
  process.env.HOME = join(home, 'missing');
  t.after(() => {
    process.env.HOME = home;
  });
  const tab = await openShell(t);
  await tab.until(ended(0));
  assert.match(await tab.run('pwd'), /\x07\/\r\n/);
});

test('a shell may be named without its folder, also when that is the last one of the search path', async (t) => {
  const program = join(home, 'programs/own-bash');
  mkdirSync(dirname(program));
  symlinkSync('/bin/bash', program);
  const { PATH } = process.env;
  process.env.PATH = `${PATH}${delimiter}${dirname(program)}`;
  t.after(() => {
    process.env.PATH = PATH;
  });
  const tab = await openShell(t, { shell: 'own-bash' });
  await tab.until(ended(0));
  assert.equal(backend.getForegroundCommand(tab.id)?.[0], program);
});

test("a user's bash files keep their prompt command, traps, aliases and nested shells", async (t) => {
  const userFile = join(home, '.bashrc');
  writeFileSync(
    userFile,
    `alias local=false printf=false
trap 'echo "trap:$?"' ERR
export PROMPT_COMMAND='echo "hook:$?"'
PS1='ready> '
`,
  );
  t.after(() => rmSync(userFile));
  const tab = await openShell(t);
  await tab.until(/hook:0\r\n.*ready> /);
  const output = (await tab.run('(exit 5)', 5)) + (await tab.until(/ready> /));
  assert.match(output, /hook:5\r\n/);
  assert.equal(output.match(/trap:5/g)?.length, 1);

  backend.write(tab.id, 'bash\r');
  assert.doesNotMatch(await tab.until(/hook:.*\r\n.*ready> /), /not found/);
});

test('zsh runs the files of a ZDOTDIR that the user sets, and leaves it to nested shells', async (t) => {
  const userFiles = join(home, 'zsh files');
  mkdirSync(userFiles);
  writeFileSync(join(home, '.zshenv'), `export ZDOTDIR='${userFiles}'\n`);
  t.after(() => rmSync(join(home, '.zshenv')));
  writeFileSync(
    join(userFiles, '.zshrc'),
    `TRAPZERR() { print "trap:$?" }
hook() { print "hook:$?" }
precmd_functions=(hook)
PS1='ready> '
`,
  );
  writeFileSync(join(userFiles, '.zlogin'), 'precmd_functions+=(hook)\n');
  const tab = await openShell(t, { shell: '/bin/zsh' });
  await tab.until(/ready> /);
  const output = (await tab.run('(exit 5)', 5)) + (await tab.until(/ready> /));
  assert.match(output, /hook:5\r\n.*hook:5/s);
  assert.equal(output.match(/trap:5/g)?.length, 1);

  backend.write(tab.id, 'zsh\r');
  await tab.until(/hook:0\r\n.*ready> /s);
  backend.write(tab.id, 'print "<$ZDOTDIR>"\r');
  await tab.until(new RegExp(`<${userFiles}>`));
});

test('a shell started from the exit callback of another keeps its id, callbacks and files', async (t) => {
  const first = await openShell(t);
  await first.until(ended(0));
  const restarted = new Promise<Awaited<ReturnType<typeof openShell>>>((resolve) => {
    backend.onExit(first.id, () => resolve(openShell(t)));
  });
  const firstFiles = readdirSync(temporary);
  backend.write(first.id, 'exit\r');
  const second = await restarted;
  await second.until(ended(0));
  assert.match(await second.run('echo alive'), /\x07alive\r\n/);
  assert.equal(readdirSync(temporary).length, 1);
  assert.notDeepEqual(readdirSync(temporary), firstFiles);
});

test('the last output of a shell that ends unread arrives when reading goes on', async (t) => {
  const tab = await openShell(t);
  await tab.until(ended(0));
  const sign = join(home, 'ended');
  backend.write(tab.id, `trap 'echo last words; touch ${sign}' EXIT; sleep 0.2; exit 4\r`);
  await tab.until(/preexec.*?\x07/);
  backend.setOutputPaused(tab.id, true);
  while (!existsSync(sign)) await pause(20);
  // Longer than the pseudo-terminal library leaves an ended shell's line open.
  await pause(400);
  backend.setOutputPaused(tab.id, false);
  await tab.until(/\r\nlast words/);
  assert.equal(await tab.exit, 4);
});

test('input that a program has not read yet holds nobody up, arrives whole, and goes with an interrupt', async (t) => {
  const [pasted, other] = [await openShell(t, { id: 'pasted' }), await openShell(t, { id: 'other' })];
  for (const tab of [pasted, other]) await tab.until(ended(0));

  // It goes on reading only while its output is read.
  const copy = join(home, 'copy');
  const text = 'äöü: a line of a long log\n'.repeat(20_000);
  await pasted.run('stty raw -echo');
  backend.write(pasted.id, `head -c ${Buffer.byteLength(text)} | tee '${copy}'\r`);
  await pasted.until(/preexec.*?\x07/);
  backend.write(pasted.id, text);
  assert.match(await other.run('echo alive'), /alive\r\n/);
  await pasted.until(ended(0));
  assert.equal(readFileSync(copy, 'utf8'), text);

  await pasted.run('stty sane');
  // The system's own part of the line holds the first text, and not the second.
  for (const lines of [400, 4000]) {
    backend.write(pasted.id, 'sleep 1000\r');
    await pasted.until(/preexec.*?\x07/);
    backend.write(pasted.id, 'echo "pasted: $?"\r'.repeat(lines));
    assert.match(await other.run('echo alive'), /alive\r\n/);
    for (const input of ['\x03', 'echo "typed: ', '$?"\r']) backend.write(pasted.id, input);
    const output = await pasted.until(/typed: \d+\r\n/);
    assert.deepEqual(output.match(/(pasted|typed): \d+/g), ['typed: 130']);
    await pasted.until(ended(0));
  }
});

test('a closed tab ends its shell, even one that ignores the hang-up', async (t) => {
  const tab = await openShell(t);
  await tab.until(ended(0));
  await tab.run("trap '' HUP");
  backend.kill(tab.id);
  assert.equal(await tab.exit, 128 + constants.signals.SIGKILL);
});

test('a side-band command answers its output, or null when it fails', async () => {
  const exec = (command: string, stdin?: string, limitMs = 60_000) =>
    backend.execOnSession('', command, limitMs, { stdin });
  assert.deepEqual(await exec('echo ä $TERM; echo b >&2'), { stdout: 'ä xterm-256color\n', stderr: 'b\n' });
  assert.equal(await exec('echo a; exit 1'), null);
  assert.deepEqual(await exec('cat; exit 1', 'in'), { stdout: 'in', stderr: '' });
  assert.doesNotMatch((await exec('env'))?.stdout ?? 'secret-one', /secret-(one|two)/);

  const pidFile = join(home, 'pid');
  assert.equal(await exec(`(sleep 600 & echo $! > ${pidFile}; wait); true`, 'in', 1000), null);
  // An ended process may stay listed as a zombie ("Z") until its parent asks for it.
  while (/[^Z\s]/.test((await exec(`ps -o stat= -p $(cat ${pidFile}) | cut -c1; true`))?.stdout ?? ''))
    await pause(20);
});
