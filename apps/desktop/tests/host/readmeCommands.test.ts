import assert from 'node:assert/strict';
import { execFile, spawn } from 'node:child_process';
import { copyFileSync, cpSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { BACKEND_SETTINGS_FILE, DesktopHome, REPOSITORY } from '@tovrel/testing/desktop/DesktopHome.ts';
import { requireDisplay, VirtualDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { livingProcesses } from '@tovrel/testing/livingProcesses.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';

await requireDisplay();

/** Runs npm as a terminal does: in a process group of its own, all of which Ctrl-C reaches. */
function type(
  t: TestContext,
  home: DesktopHome,
  args: string[],
  variables: NodeJS.ProcessEnv,
  cwd = REPOSITORY,
) {
  const env = { ...home.environment, npm_config_update_notifier: 'false', ...variables };
  const npm = spawn('npm', args, { cwd, env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [npm.stdout, npm.stderr]) stream.on('data', (text) => (output += text));
  const countProcesses = () => livingProcesses().filter(({ group }) => group === npm.pid).length;
  const isRunning = () => countProcesses() > 0;
  t.after(() => {
    if (isRunning()) process.kill(-npm.pid!, 'SIGKILL');
    return home.remove();
  });
  return {
    isRunning,
    until: (what: string, look: () => Promise<unknown>) =>
      waitFor(what, () => {
        assert.equal(npm.exitCode, null, output);
        return look().catch(() => false);
      }),
    async end() {
      await waitFor('its end', () => {
        assert.ok(countProcesses() < 20, output);
        return npm.stderr.readableEnded;
      });
      return output;
    },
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

/** Each of them alone can keep npm from installing a program. */
const HOSTILE_SETTINGS = `
ignore-scripts=true
package-lock=false
omit=optional
engine-strict=true
min-release-age=7
bin-links=false
`;

test('the first "npm start" of a fresh clone opens the window with the oldest Node.js and npm, however they are set', async (t) => {
  const display = await VirtualDisplay.start();
  t.after(() => display.close());
  const home = new DesktopHome(display.name);
  const [machine, clone] = [join(home.path, 'machine'), join(home.path, 'clone')];
  const old = [`node-${process.platform}-${process.arch}@18.18.0`, 'npm@9.2'];
  await promisify(execFile)('npm', ['install', '--ignore-scripts', '--prefix', machine, ...old]);
  const isSource = (path: string) => !['node_modules', 'dist', '.git'].includes(basename(path));
  cpSync(REPOSITORY, clone, { recursive: true, filter: isSource });

  // The way to the registry is the machine's own, and what it has fetched already need not come again.
  const { npm_config_globalconfig, npm_config_userconfig = '', npm_config_cache } = process.env;
  const ownSettings = existsSync(npm_config_userconfig) ? readFileSync(npm_config_userconfig, 'utf8') : '';
  writeFileSync(join(home.path, '.npmrc'), ownSettings + HOSTILE_SETTINGS);
  const variables = {
    PATH: join(machine, 'node_modules/.bin') + delimiter + home.environment.PATH,
    npm_config_globalconfig,
    npm_config_cache,
  };
  const desktop = type(t, home, ['start'], variables, clone);
  // That takes as long as the network does.
  while (!existsSync(join(clone, 'node_modules/.bin/node'))) {
    assert.ok(desktop.isRunning());
    await delay(100);
  }
  await desktop.until('the window', () => display.xdotool('search', '--onlyvisible', '--name', 'Tovrel'));
  await desktop.interrupt();

  // npm cannot always replace the Node.js that runs it.
  copyFileSync(join(machine, 'node_modules/.bin/node'), join(clone, 'node_modules/.bin/node'));
  assert.match(await type(t, home, ['start'], variables, clone).end(), /it is still v18\.18\.0/);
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
