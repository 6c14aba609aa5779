import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { isDeepStrictEqual, promisify } from 'node:util';
import { luminance } from '@tovrel/shared/themes/colors.ts';
import { Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { BACKEND_SETTINGS_FILE } from '@tovrel/testing/desktop/DesktopHome.ts';
import { HOST_MAIN, HostProcess } from '@tovrel/testing/desktop/HostProcess.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { chromium, type Page } from 'playwright-core';
import { watchColor } from '../drivers/watchColor.ts';
import { leaveClosingToHost } from '../drivers/workspaceDriver.ts';

await requireDisplay();

/** Of windows without content, in the theme that a desktop has by default. */
const SYSTEM_LIGHT = '#f6f5f4';

const boundsOf = (page: Page) =>
  page.evaluate(() => ({ x: screenX, y: screenY, width: outerWidth, height: outerHeight }));

test('the main window opens where it was left, and a detached one saves no place of its own', async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const { display, home } = desktop;
  const saved = () => JSON.parse(home.read(BACKEND_SETTINGS_FILE)).layout.window;
  await desktop.page.waitForFunction(() => outerWidth === 1720 && outerHeight === 880);
  await display.xdotool('getactivewindow', 'windowsize', 1000, 700, 'windowmove', 300, 200);
  // The page learns of its bounds later than the host.
  const left = await waitFor('the bounds to be saved', () => {
    const bounds = saved();
    return bounds?.x >= 300 && bounds.width < 1100 && bounds;
  });

  const detached = await desktop.openWindow(() =>
    desktop.page.evaluate(() => korvash.windowing.openDetached(' token ', ' ')),
  );
  assert.equal(new URL(detached.url()).search, '?windowRole=detached&detachedStateToken=token');
  await detached.waitForFunction(() => outerWidth === 820 && outerHeight === 645);
  await assert.rejects(
    desktop.page.evaluate(() => korvash.windowing.openDetached(' ', 'a')),
    /Missing detached state token/,
  );

  await desktop.restart();
  assert.deepEqual(saved(), left);
  await waitFor('the former bounds', async () => isDeepStrictEqual(await boundsOf(desktop.page), left));
  for (const width of [1920, left.width]) {
    await desktop.page.evaluate(() => korvash.windowControls.maximize());
    await desktop.page.waitForFunction((wanted) => outerWidth === wanted, width);
  }
  await display.xdotool('getactivewindow', 'windowsize', 600, 300);
  await waitFor('the smallest size', () => saved().width === 800 && saved().height === 500);
});

test("the browser's own keys do nothing, a second start brings the window forward, and all windows close with the main one", async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const { display, home, page } = desktop;
  const main = await waitFor('the focus', () => display.xdotool('getactivewindow').catch(() => ''));
  const keys = await page.evaluateHandle(() => {
    const pressed: string[] = [];
    const field = document.body.appendChild(document.createElement('input'));
    field.onkeydown = (event) => {
      event.stopPropagation();
      pressed.push(event.key);
    };
    field.focus();
    return pressed;
  });
  await display.xdotool('key', 'ctrl+w', 'ctrl+n', 'ctrl+r', 'F5', 'shift+Escape', 'q');
  await page.waitForFunction((pressed) => pressed.includes('q'), keys);

  const detached = await desktop.openWindow();
  await waitFor(
    'the second window in front',
    async () => (await display.xdotool('getactivewindow').catch(() => main)) !== main,
  );
  await page.evaluate(() => korvash.windowControls.minimize());
  const { stdout } = await promisify(execFile)(process.execPath, [HOST_MAIN], { env: home.environment });
  assert.match(stdout, /running already/);
  await waitFor(
    'the main window in front',
    async () => (await display.xdotool('getactivewindow').catch(() => '')) === main,
  );
  assert.equal(page.context().pages().length, 2);
  const processList = display.xdotool('search', '--onlyvisible', '--name', 'Task Manager');
  assert.equal(await processList.catch(() => 'none'), 'none');

  await detached.evaluate(() => {
    let notices = 0;
    korvash.windowing.onMainWindowClosing(() => notices++);
    addEventListener('beforeunload', () =>
      korvash.settings.setSync({ layout: { panelOrder: [`told ${notices}`] } }),
    );
  });
  await display.xdotool('key', 'alt+F4');
  assert.equal(await desktop.host.exited, 0);
  assert.deepEqual(JSON.parse(home.read(BACKEND_SETTINGS_FILE)).layout.panelOrder, ['told 1']);
});

test('a window that nobody has touched asks before its cross ends a running command', async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const cross = await desktop.page.evaluate(() => [screenX + outerWidth - 11, screenY - 10]);
  await desktop.stop();
  desktop.host = new HostProcess(desktop.home);
  const browser = await chromium.connectOverCDP(await desktop.host.browserAddress());
  const page = await waitFor('the window', () => browser.contexts()[0]!.pages()[0]);
  leaveClosingToHost(page);
  const session = await page.context().newCDPSession(page);
  // What Playwright itself evaluates counts as the user's doing.
  const evaluate = async (expression: string) =>
    (await session.send('Runtime.evaluate', { expression, awaitPromise: true })).result.value;
  await waitFor('its tabs', () => evaluate('!appStore.closing.mayClose()'));
  await evaluate(`korvash.terminal.write(appStore.terminalTabs[0].id, 'sleep 888\\r')`);
  await waitFor('the command', () =>
    evaluate('korvash.terminal.listRunningCommands().then(([one]) => !!one)'),
  );
  await desktop.display.xdotool('mousemove', ...cross, 'click', 1);
  await page.getByRole('alertdialog', { name: 'Close Window' }).getByText('sleep 888').waitFor();
});

test('docks and panels find the icon of each window, in sizes of their own', async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const { display, home } = desktop;
  await desktop.openWindow();
  for (const kind of ['main', 'detached']) {
    // Docks look for an entry with the name that the browser gives to the window.
    const name = `tovrel.localhost__opening_${kind}`;
    assert.ok(existsSync(join(home.path, '.local/share/applications', `chrome-${name}-Default.desktop`)));
    const window = await display.xdotool('search', '--classname', `^${name}$`);
    await waitFor('the icon', async () =>
      (await display.readProperty(window, '_NET_WM_ICON')).includes('Icon (128 x 128)'),
    );
  }
});

test('a dark window appears dark, and stays so once the browser has drawn its first page', async (t) => {
  const colors: string[] = [];
  await startDesktop(t, {
    display: true,
    prepare: (home) =>
      watchColor(home.environment.DISPLAY!, (color) => color !== colors.at(-1) && colors.push(color)),
  });
  assert.ok(!colors.includes(SYSTEM_LIGHT));
  const drawn = colors.slice(colors.indexOf(Tovrel_DARK.background));
  assert.deepEqual(
    drawn.filter((color) => luminance(color) > 0.2),
    [],
  );
});

test('a window never shows the colours of another theme, not even before it has read the settings', async (t) => {
  const desktop = await startDesktop(t, { uiSettings: { themeId: 'tovrel-light' } });
  const { page } = desktop;
  await page.addInitScript(() => {
    const seen = new Set<string>();
    const look = () => {
      const { body } = document;
      if (body) seen.add(getComputedStyle(body).backgroundColor);
      // Text is drawn once there are views.
      if (body?.querySelector('header')) seen.add(getComputedStyle(body).color);
      document.title = [...seen].join(' ');
    };
    document.addEventListener('DOMContentLoaded', look);
    requestAnimationFrame(function lookAgain() {
      look();
      requestAnimationFrame(lookAgain);
    });
  });
  await desktop.reload();
  assert.equal(await page.title(), 'rgb(255, 255, 255) rgb(26, 26, 30)');
});

test('a window that starts never looks as if its chat and its tabs were gone', async (t) => {
  const desktop = await startDesktop(t);
  const { page, model } = desktop;
  await page.locator('.terminal-view').first().waitFor();
  model.expect('All is well.');
  await page.locator('.rich-input-editor').fill('How is it?');
  await page.keyboard.press('Enter');
  await page.getByText('All is well.').waitFor();
  await page.addInitScript(() => {
    let seen = '';
    new MutationObserver(() => {
      seen += document.body?.textContent ?? '';
      document.documentElement.dataset.seen = seen;
    }).observe(document, { childList: true, subtree: true });
  });
  await desktop.reload();
  const seen = await page.locator('html').getAttribute('data-seen');
  assert.match(seen!, /How is it\?/);
  assert.doesNotMatch(seen!, /New Chat|No Terminal/);
});
