/*
 * Starts and ends the host in many ways and checks what it leaves behind, what it refuses and what
 * it tells the user. Some tests use a complete desktop with a page, while those that expect an
 * early exit run the host or the start script directly and match its exit code and stderr. Homes
 * made by hand are removed by the test itself. Process checks go through ps, so they also cover
 * browsers and shells that the host started.
 */
import assert from 'node:assert/strict';
import { execFile, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { DesktopHome, REPOSITORY } from '@tovrel/testing/desktop/DesktopHome.ts';
import { HOST_MAIN, HostProcess } from '@tovrel/testing/desktop/HostProcess.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { removeDirectory } from '@tovrel/testing/removeDirectory.ts';
import { startServer } from '@tovrel/testing/startServer.ts';

await requireDisplay();

const START = join(REPOSITORY, 'scripts/start.mjs');

/**
 * The empty headers (pid=, comm=) leave bare rows, so a row "123 bash" becomes { pid: 123, name:
 * 'bash' }. Only direct children are listed.
 */
function childrenOf(pid: number): { pid: number; name: string }[] {
  const { stdout } = spawnSync('ps', ['-o', 'pid=,comm=', '--ppid', String(pid)], { encoding: 'utf8' });
  return [...stdout.matchAll(/(\d+) (.+)/g)].map(([, id, name]) => ({ pid: Number(id), name: name! }));
}

/** One that only waits to be collected does not count. */
function isAlive(pid: number): boolean {
  // A state such as "S+" matches and "Z" does not. For a process that is gone ps prints nothing,
  // and the pattern needs at least one character, so that counts as dead too.
  return /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout);
}

for (const end of ['SIGINT', 'SIGTERM', 'SIGKILL', 'the death of its browser'] as const) {
  test(`a host ended by ${end} leaves no browser and no shell, and the next start finds its tabs`, async (t) => {
    const desktop = await startDesktop(t);
    const { host, home } = desktop;
    await desktop.page.evaluate(() =>
      korvash.terminal.createTab({ type: 'local', id: 'kept-tab', title: 'Kept', cols: 80, rows: 24 }),
    );
    // The list is taken while the host lives, because orphans get another parent and could no
    // longer be found through its pid.
    const children = childrenOf(host.pid);
    assert.ok(children.some(({ name }) => name === 'bash'));
    // SIGKILL cannot be handled, so nothing is saved on the way out; the tab must already be on
    // disk before the signal is sent.
    if (end === 'SIGKILL') {
      const tabsFile = join(home.userDataDir, 'terminal-tabs-state.json');
      await waitFor(
        'the tab to be stored',
        () => existsSync(tabsFile) && readFileSync(tabsFile, 'utf8').includes('kept-tab'),
      );
    }
    if (end === 'the death of its browser')
      process.kill(children.find(({ name }) => name.startsWith('chrom'))!.pid, 'SIGKILL');
    else process.kill(host.pid, end);
    // Node.js reports null as the exit code of a process killed by a signal. The other three
    // endings must be orderly and give 0, the browser's death included.
    assert.equal(await host.exited, end === 'SIGKILL' ? null : 0);
    await waitFor('everything to end', () => !children.some(({ pid }) => isAlive(pid)));

    await desktop.start();
    const { terminals } = await desktop.page.evaluate(() => korvash.terminal.list());
    assert.ok(terminals.some(({ id }) => id === 'kept-tab'));
  });
}

test('the window and a headless server keep out of each other’s data', async (t) => {
  const { home } = await startDesktop(t);
  // Tried in both directions: first a server on the desktop's directory, then a desktop host on
  // the server's.
  await assert.rejects(startServer(t, { dataDir: home.userDataDir }), /is in use by another Tovrel/);

  const { dataDir } = await startServer(t);
  const other = new DesktopHome(':0');
  t.after(() => other.remove());
  const env = { ...other.environment, KORVASH_STORE_DIR: dataDir };
  await assert.rejects(promisify(execFile)(process.execPath, [HOST_MAIN], { env }), {
    code: 1,
    stderr: /cannot open its window: .* is in use by another Tovrel/,
  });
});

test('a browser profile that was locked under a former name of this machine opens', async (t) => {
  await startDesktop(t, {
    prepare({ userDataDir }) {
      mkdirSync(join(userDataDir, 'browser'));
      // Chromium's lock is a symbolic link whose target joins host name and process id, here
      // "former-name" and 1. A lock from another host name would normally make it refuse the
      // profile.
      symlinkSync('former-name-1', join(userDataDir, 'browser/SingletonLock'));
    },
  });
});

test('a home with letters outside ASCII opens under a locale that is not installed', async (t) => {
  const { TMPDIR } = process.env;
  const directory = mkdtempSync(join(tmpdir(), 'Größe-'));
  // os.tmpdir() follows TMPDIR, so directories made from here on lie under a path with non-ASCII
  // letters. The variable belongs to the whole process, hence the finally block.
  process.env.TMPDIR = directory;
  try {
    await startDesktop(t, { env: { LC_ALL: 'xx_XX.UTF-8' } });
  } finally {
    // Assigning undefined to an environment variable would store the text "undefined", so a
    // variable that was not set has to be deleted.
    if (TMPDIR === undefined) delete process.env.TMPDIR;
    else process.env.TMPDIR = TMPDIR;
    t.after(() => removeDirectory(directory));
  }
});

test('a start that fails says so in its window, and serves nothing else', async (t) => {
  const desktop = await startDesktop(t, {
    // A directory in the place of the database file cannot be opened as one, so preparing the
    // history fails on any machine, even for root.
    prepare: (home) => mkdirSync(join(home.userDataDir, 'korvash-history.sqlite')),
  });
  await desktop.page.getByText('Tovrel could not finish startup after preparing history storage.').waitFor();
  await assert.rejects(
    desktop.page.evaluate(() => korvash.terminal.list()),
    /No handler registered/,
  );
  assert.equal(await desktop.stop(), 0);
});

test('"npm start" opens the window, in the directory that the environment names', async (t) => {
  const desktop = await startDesktop(t, {
    display: true,
    command: [START],
    env: { KORVASH_STORE_DIR: 'stores', KORVASH_WS_ENABLE: 'off' },
  });
  const { filePath } = await desktop.page.evaluate(() => korvash.memory.get());
  // The relative name "stores" is resolved against the desktop's home.
  assert.equal(filePath, join(desktop.home.path, 'stores/memory.md'));
  // The mask strips the file type bits and leaves the permissions: the directory is open to its
  // owner alone.
  assert.equal(statSync(dirname(filePath)).mode & 0o777, 0o700);
  assert.doesNotMatch(desktop.host.output, /Active ws:/);
});

test('"npm run dev" shows the pages from their sources, connected for their changes', async (t) => {
  const { page } = await startDesktop(t, { display: true, command: [START, '--dev'] });
  // The page's collected messages are polled, because the connection may have been reported before
  // the test began to look.
  await waitFor('the connection', async () =>
    (await page.consoleMessages()).some((message) => message.text() === '[vite] connected.'),
  );
});

test('"npm start" without a display runs the server, and without a browser says what is missing', async (t) => {
  const home = new DesktopHome();
  const server = new HostProcess(home, {
    command: [START],
    env: { KORBACKEND_WS_PORT: String(await findFreePort()) },
  });
  // The server has to end before its home is removed, or it could still be writing there.
  t.after(() => server.stop('SIGTERM').then(() => home.remove()));
  await server.waitFor('it had started', () => server.output.includes('[korbackend] Started.'));
  assert.match(server.output, /^There is no display.*headless server/);

  // With DISPLAY set, the start script takes the path that opens a window and gets as far as
  // looking for the named browser.
  const env = { ...home.environment, DISPLAY: ':0', TOVREL_BROWSER: 'no-such-browser' };
  await assert.rejects(promisify(execFile)(process.execPath, [START], { env }), {
    code: 1,
    stderr: /^TOVREL_BROWSER names no-such-browser[^\n]*\n$/,
  });
});

// The two endings differ in kind: an ordinary exit status, and a death by signal that the script
// inflicts on itself.
for (const [end, complaint] of [
  ['exit 1', 'Missing X server'],
  ['kill -TRAP $$', 'No usable sandbox'],
] as const) {
  test(`a browser that cannot start (${complaint}) is started once, and its words are passed on`, async (t) => {
    const home = new DesktopHome(':0');
    t.after(() => home.remove());
    // Each launch appends a line to ~/starts, so the file's content counts the launches; a retry
    // would leave two lines.
    home.install('browser', `echo start >> ~/starts; echo ${complaint} >&2; ${end}`);
    await assert.rejects(promisify(execFile)(process.execPath, [HOST_MAIN], { env: home.environment }), {
      code: 1,
      stderr: new RegExp(`cannot open its window: .* ended without opening a window\\.\\n${complaint}\\n$`),
    });
    assert.equal(readFileSync(join(home.path, 'starts'), 'utf8'), 'start\n');
  });
}

test('an error, a rejection or a refusal by the policy in a page fails its test', async () => {
  // The empty after() discards the cleanup that would be registered with a test, so the desktop is
  // closed by hand below and its rejection can be examined.
  const desktop = await startDesktop({ after() {} });
  // The listeners are set up before the page misbehaves, since events that came earlier would be
  // missed.
  const seen = Promise.all([
    desktop.page.waitForEvent('pageerror', ({ message }) => message === 'thrown'),
    desktop.page.waitForEvent('console', (message) => /Policy/.test(message.text())),
  ]);
  await desktop.page.evaluate(() => {
    void Promise.reject(new Error('rejected'));
    // Thrown from a timer, the error is uncaught in the page; thrown directly, it would only
    // reject the evaluate call.
    setTimeout(() => {
      throw new Error('thrown');
    }, 10);
    new Image().src = 'https://example.test/picture.png';
  });
  await seen;
  await assert.rejects(desktop.close(), ({ message }: Error) =>
    ['rejected', 'thrown', 'Content Security Policy'].every((text) => message.includes(text)),
  );
});
