import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { type TestContext, test } from 'node:test';
import { BACKEND_SETTINGS_FILE, DesktopHome, REPOSITORY } from '@tovrel/testing/desktop/DesktopHome.ts';
import { VirtualDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { livingProcesses } from '@tovrel/testing/livingProcesses.ts';
import { findFreePort } from '@tovrel/testing/network/sshServer.ts';

/** Runs npm as a terminal does: in a process group of its own, all of which Ctrl-C reaches. */
function type(t: TestContext, home: DesktopHome, args: string[], variables: NodeJS.ProcessEnv) {
  const env = { ...home.environment, npm_config_update_notifier: 'false', ...variables };
  const npm = spawn('npm', args, { cwd: REPOSITORY, env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [npm.stdout, npm.stderr]) stream.on('data', (text) => (output += text));
  const isRunning = () => livingProcesses().some(({ group }) => group === npm.pid);
  t.after(() => {
    if (isRunning()) process.kill(-npm.pid!, 'SIGKILL');
    return home.remove();
  });
  return {
    until: (what: string, look: () => Promise<unknown>) =>
      waitFor(what, () => {
        assert.equal(npm.exitCode, null, output);
        return look().catch(() => false);
      }),
    async interrupt() {
      process.kill(-npm.pid!, 'SIGINT');
      await waitFor('its end', () => !isRunning());
      assert.doesNotMatch(output, /Unexpected failure|Failed to|cannot open|\n\s+at /);
    },
  };
}

async function hasShell(port: number): Promise<boolean> {
  const body = JSON.stringify({ method: 'terminal:list' });
  const answer = await fetch(`http://127.0.0.1:${port}/api/v1/rpc`, { method: 'POST', body });
  return (await answer.text()).includes('"type":"local"');
}

test('"npm start" opens a window with a shell in it, and Ctrl-C ends it', async (t) => {
  const [display, port] = await Promise.all([VirtualDisplay.start(), findFreePort()]);
  t.after(() => display.close());
  const home = new DesktopHome(display.name);
  home.write(BACKEND_SETTINGS_FILE, { gateway: { ws: { port } } });
  const windows = () => display.xdotool('search', '--onlyvisible', '--name', 'Tovrel').catch(() => '');

  const calledOff = type(t, home, ['start'], { TOVREL_BROWSER: undefined });
  await calledOff.until('a window that opens', () => display.xdotool('search', '--name', 'Tovrel'));
  await calledOff.interrupt();

  // The browser is the one that the start finds by itself.
  const desktop = type(t, home, ['start'], { TOVREL_BROWSER: undefined });
  await desktop.until('the window', windows);
  // Only the page opens a first tab, so this one tells that it has run.
  await desktop.until('the first tab', () => hasShell(port));
  await desktop.interrupt();
  await waitFor('the window to close', async () => !(await windows()));
});

test('"npm run server" answers, and Ctrl-C ends it', async (t) => {
  const [home, port] = [new DesktopHome(), await findFreePort()];
  const server = type(t, home, ['run', 'server'], {
    KORBACKEND_WS_PORT: String(port),
    KORBACKEND_DATA_DIR: home.userDataDir,
  });
  await server.until('the first tab', () => hasShell(port));
  await server.interrupt();
  await assert.rejects(hasShell(port));
});
