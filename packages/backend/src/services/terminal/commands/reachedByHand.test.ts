import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openShellTab, until } from '@tovrel/testing/openShellTab.ts';
import { placeShell } from '@tovrel/testing/placeShell.ts';

const TEXT = '$HOME `id` !x "y"\n# don\'t\n\n\ttab';

/** What an agent writes for any shell, with its output. */
const COMMANDS = [
  ['touch old new keep; rm old # new', ''],
  ["rm new # it's done", ''],
  [`cat > text <<'END'\n${TEXT}\nEND`, ''],
  ['echo one\necho "two!"', 'one\ntwo!'],
  ['echo "{\\"a\\": \\"b\\", \\"c\\": \\"d!\\"}" # $(rm keep)', '{"a": "b", "c": "d!"}'],
  [`echo ${'word '.repeat(60)}| wc -w`, '60'],
  ['rm -f none \\', ''],
  ['# rm keep', ''],
] as const;

const zsh = (prompt: string) => ['zsh', '.zshrc', `PS1='${prompt}'`] as const;
/** The prompts are also those of devices and of other shells. */
const SHELLS = [
  ...['vm# ', '%1~ %T ', '%1~ > '].map(zsh),
  ['tcsh', '.tcshrc', "set prompt = 'vm:%~# '"],
  ['dash', '.profile', "PS1='# '"],
  ['mksh', '.profile', "PS1='vm:~/work # '"],
  ['bash-3.2', '.bash_profile', "PS1='vm:\\w\\$ '"],
] as const;

/** Goes by `ssh` from a local tab to another shell, and there to a folder. */
async function reach(t: TestContext, shell: string, startFile: string, start: string) {
  const server = await startSshServer({ users: { alice: placeShell(t, shell) } });
  t.after(() => server.close());
  const home = server.homeOf('alice');
  mkdirSync(join(home, 'work'));
  mkdirSync(dirname(join(home, startFile)), { recursive: true });
  writeFileSync(join(home, startFile), `${start}\ncd work\necho in''side\n`);
  const { run, type, screen } = await openShellTab(t, { shell: 'bash' });
  const options = `-p ${server.port} -i ${server.keyPath} -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null`;
  await type(`ssh ${options} alice@${server.host}\r`, /^inside$/m);
  await until(() => /^inside\n+.*\S/m.test(screen()));
  return { run, work: join(home, 'work') };
}

for (const [shell, startFile, start] of SHELLS) {
  test(`a command does what it says in a ${shell} that somebody has reached by hand: ${start}`, {
    skip: lacks(shell),
  }, async (t) => {
    const { run, work } = await reach(t, shell, startFile, start);
    for (const [command, output] of COMMANDS) assert.deepEqual(await run(command), [output, -1], command);
    assert.deepEqual(readdirSync(work).sort(), ['keep', 'text']);
    assert.equal(readFileSync(join(work, 'text'), 'utf8'), `${TEXT}\n`);
  });
}

test('a csh that somebody has reached by hand keeps a directory, or the answer says that it does not', async (t) => {
  const { run } = await reach(t, 'tcsh', '.tcshrc', "set prompt = 'vm:%~# '");
  await run('cd /usr\ncd lib');
  assert.deepEqual(await run('pwd'), ['/usr/lib', -1]);
  assert.match(String(await run('cd /\nfor i in 1 2; do echo $i; done')), /^1\n2\n\[Note: .* is csh/);
  assert.deepEqual(await run('pwd'), ['/usr/lib', -1]);
});

for (const shell of ['fish', 'fish4']) {
  test(`a ${shell} that somebody has reached by hand keeps tabs, and refuses at once what it cannot read`, {
    skip: lacks(shell),
  }, async (t) => {
    const { run } = await reach(t, shell, '.config/fish/config.fish', '');
    assert.equal((await run("string length 'a\tb'"))[0], '3');
    assert.match(String(await run('cat <<END\ntext\nEND')), /redirection/);
    assert.equal((await run('echo next'))[0], 'next');
  });
}

for (const [prompt, bar] of [
  ['vm# ', 'off'],
  ['vm> ', 'on'],
] as const) {
  test(`a comment names no files in a zsh behind a tmux that somebody has come back to: "${prompt}"`, async (t) => {
    const { home, run, refusal, type } = await openShellTab(t, {
      shell: 'bash',
      startFiles: { '.zshrc': `PS1='${prompt}'\n` },
    });
    const socket = join(home, 'socket');
    await run('mkdir work; cd work; touch old new');
    await type(`tmux -S ${socket} -f /dev/null new zsh \\; set status ${bar}\r`, /^vm[#>] /m);
    await type('\x02d', /detached/);
    await run('clear');
    await type(`tmux -S ${socket} attach \\; set destroy-unattached on\r`, /^vm[#>] /m);
    assert.match(await refusal('rm old # new'), /a shell or a network device .* Nothing was run/);
    assert.deepEqual(readdirSync(join(home, 'work')).sort(), ['new', 'old']);
  });
}
