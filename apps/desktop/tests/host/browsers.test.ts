/*
 * Checks that the window opens, or that its refusal is explained, under awkward browser
 * conditions: managed policies, a confined snap, a dead Wayland socket and cleaned temporary
 * files. The policy and snap tests start the host in a mount namespace of its own, where a
 * prepared folder covers a system one while the rest of the machine sees no change. They are
 * skipped where such a namespace may not be made.
 */
import assert from 'node:assert/strict';
import { execFile, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readlinkSync, rmdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { DesktopHome } from '@tovrel/testing/desktop/DesktopHome.ts';
import { HOST_MAIN, HostProcess } from '@tovrel/testing/desktop/HostProcess.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay, VirtualDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { HOST_FLAGS } from '@tovrel/testing/hostFlags.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { processesNaming } from '@tovrel/testing/livingProcesses.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

await requireDisplay();

/**
 * Tries the real operation once instead of checking the user id, since root inside a container may
 * be refused as well.
 */
const mayMount = spawnSync('unshare', ['--mount', 'true']).status === 0;
const skip = mayMount ? false : 'Only root may give a program folders of its own.';

const FORBIDDING = { RemoteDebuggingAllowed: false };

/** The arguments with which Node.js becomes a host that sees `folder` in place of one of the system's. */
function hostSeeing(folder: string, place: string): string[] {
  // After sh -c, the word "sh" becomes $0, folder $1 and place $2; shift 2 drops those two and
  // leaves the host's command in "$@". Node.js, unshare and the shell each replace themselves with
  // the next program, so the process id that was started ends up being the host's.
  const host = [process.execPath, ...HOST_FLAGS, HOST_MAIN];
  const script = 'mount --bind "$1" "$2" && shift 2 && exec "$@"';
  const command = ['unshare', '--mount', 'sh', '-c', script, 'sh', folder, place, ...host];
  return ['-e', `process.execve('/usr/bin/unshare', ${JSON.stringify(command)})`];
}

/**
 * The folder is laid over /etc/chromium, so the policy appears there as
 * policies/managed/policy.json, where Chromium reads mandatory policies.
 */
function hostUnder(policy: object, folder: string): string[] {
  const path = join(folder, 'policies/managed');
  mkdirSync(path, { recursive: true });
  writeFileSync(join(path, 'policy.json'), JSON.stringify(policy));
  return hostSeeing(folder, '/etc/chromium');
}

test('a policy that keeps the window from opening is named at once, and nothing stays open', {
  skip,
}, async (t) => {
  const display = await VirtualDisplay.start();
  t.after(() => display.close());
  for (const [policy, words] of [
    [FORBIDDING, 'forbids remote debugging'],
    [{ DeveloperToolsAvailability: 2 }, 'forbids remote debugging'],
    [{ BrowserSignin: 2 }, 'wants its user to sign in'],
  ] as const) {
    const home = new DesktopHome(display.name);
    t.after(() => home.remove());
    const command = hostUnder(policy, join(home.path, 'etc'));
    const host = new HostProcess(home, { command, env: { TOVREL_BROWSER: 'chromium' } });
    assert.equal(await host.exited, 1);
    assert.match(host.output, new RegExp(`cannot open its window: .*${words}.*npm run server\n$`));
    // The exit code speaks for the host alone; a browser process could outlive it, so the test
    // also waits until no process names this home's data directory.
    await waitFor('the browser to end', () => processesNaming(home.userDataDir).length === 0);
  }
});

test('where one browser opens no window, the next one does', { skip }, async (t) => {
  const { host } = await startDesktop(t, {
    display: true,
    command: hostUnder(FORBIDDING, temporaryDirectory(t)),
    env: { TOVREL_BROWSER: undefined },
    prepare: (home) => home.install('google-chrome', 'umount /etc/chromium; exec browser "$@"'),
  });
  assert.match(host.output, /Trying the next browser: \S+chromium may not/);
});

test('a snap, which may not write into hidden folders, opens both windows', { skip }, async (t) => {
  // A bind mount needs an existing directory to cover. Where /snap is missing the test creates it,
  // and removes it again only in that case.
  if (!existsSync('/snap')) {
    mkdirSync('/snap');
    t.after(() => rmdirSync('/snap'));
  }
  const snap = temporaryDirectory(t);
  const desktop = await startDesktop(t, {
    command: hostSeeing(snap, '/snap'),
    env: { TOVREL_BROWSER: '/snap/bin/chromium' },
    prepare({ userDataDir }) {
      // The script plays the confined browser. A profile path with a component that starts with a
      // dot is refused with exit code 21; any other is linked to userDataDir/browser. The
      // expansion cuts through the first "=", so --user-data-dir=/a/b yields /a/b.
      mkdirSync(join(snap, 'bin'));
      // The link is the test's own way to it.
      const script = `#!/bin/sh
for argument; do
  case $argument in
    --user-data-dir=*/.*) echo 'cannot create SingletonLock: Permission denied' >&2; exit 21 ;;
    --user-data-dir=*) ln -sfn "\${argument#*=}" '${userDataDir}/browser' ;;
  esac
done
exec browser "$@"`;
      writeFileSync(join(snap, 'bin/chromium'), script, { mode: 0o755 });
    },
  });
  await desktop.openWindow();
});

test('where a crashed session has left a Wayland socket that nobody answers, both windows open through X', async (t) => {
  const socket = join(temporaryDirectory(t), 'wayland-0');
  const listen = `require('node:net').createServer().listen(${JSON.stringify(socket)}, () => console.log('ready'))`;
  const session = spawn(process.execPath, ['-e', listen], { stdio: ['ignore', 'pipe', 'inherit'] });
  await once(session.stdout, 'data');
  // SIGKILL gives the process no chance to remove its socket file, which therefore stays behind
  // with nobody listening.
  session.kill('SIGKILL');
  await once(session, 'exit');
  assert.ok(existsSync(socket));

  const desktop = await startDesktop(t, { display: true, env: { WAYLAND_DISPLAY: socket } });
  await desktop.openWindow();
});

test('a window opens also after the system has deleted the temporary files that nobody uses', {
  skip: lacks('systemd-tmpfiles'),
}, async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const { home } = desktop;
  // SingletonSocket is a link into a temporary folder that the running browser made, so its target
  // tells which folder the cleaner has to go through.
  const folder = dirname(readlinkSync(join(home.userDataDir, 'browser/SingletonSocket')));
  // In place of days.
  home.write('cleaning.conf', `e ${folder} - - - 1us`);
  await promisify(execFile)('systemd-tmpfiles', ['--clean', join(home.userDataDir, 'cleaning.conf')]);
  await desktop.openWindow();
});
