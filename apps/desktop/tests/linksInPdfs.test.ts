import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { showLayout } from './drivers/filesDriver.ts';
import { treeOf } from './drivers/layoutSketch.ts';
import { samplePdf } from './drivers/samplePdf.ts';
import { leaveClosingToHost, pointIn } from './drivers/workspaceDriver.ts';

await requireDisplay();

/** With these a browser loads, closes or opens something, and would do so to the page around the PDF. */
const BROWSER_KEYS = 'ctrl+r F5 alt+Left ctrl+n ctrl+t ctrl+o ctrl+p ctrl+shift+w ctrl+w'.split(' ');

test("a PDF leads to the user's own browser, and neither its links nor the keys over it touch a window", async (t) => {
  const visits: unknown[] = [];
  const site = createServer(({ url }, response) => {
    visits.push(url);
    response.end();
  }).listen(0, '127.0.0.1');
  t.after(() => site.close());
  await once(site, 'listening');
  const link = `http://127.0.0.1:${(site.address() as AddressInfo).port}/runbook`;

  const desktop = await startDesktop(t, { display: true });
  const { page: main, display, home } = desktop;
  const path = join(home.path, 'linked.pdf');
  writeFileSync(path, samplePdf(['Runbook'], 0, link));
  leaveClosingToHost(main);
  const terminalId = await main.evaluate(() => appStore.terminalTabs[0].id);
  const detached = await desktop.openWindow(() =>
    main.evaluate((file) => appStore.openDetachedFileEditorForPath(...file), [terminalId, path] as const),
  );
  for (const page of [detached, main]) {
    if (page === main) {
      await showLayout(main, treeOf('fileEditor'));
      await main.evaluate((file) => appStore.fileEditor.openFromFileSystem(...file), [
        terminalId,
        path,
      ] as const);
      await main.bringToFront();
    }
    const { x, y } = await pointIn(page.locator('.file-editor iframe'));
    const origin = await page.evaluate(() => ({ x: screenX, y: screenY }));
    await display.xdotool('mousemove', Math.round(origin.x + x), Math.round(origin.y + y));
    const follow = async (...click: (string | number)[]) => {
      const before = home.opened().length;
      // Nothing tells when the viewer has drawn the page, and the very first click must count.
      await waitFor('the link', async () => {
        await display.xdotool(...click);
        return home.opened().length > before;
      });
    };
    await follow('click', 1);
    await display.xdotool('key', ...BROWSER_KEYS);
    await follow('click', 1);
    await follow('click', 2);
    await follow('keydown', 'ctrl', 'click', 1, 'keyup', 'ctrl');
    assert.ok(await page.locator('.file-editor iframe').isVisible());
  }
  assert.deepEqual(new Set(home.opened()), new Set([link]));
  assert.deepEqual(visits, []);
  assert.deepEqual(desktop.pages, [main, detached]);

  // The browser prints by a page of its own, which must live on.
  const browser = await main.context().browser()!.newBrowserCDPSession();
  const corner = await pointIn(main.locator('.file-editor iframe'), 1, 0);
  await main.mouse.click(corner.x - 70, corner.y + 28);
  await waitFor('the preview', async () => {
    const { targetInfos } = await browser.send('Target.getTargets');
    return targetInfos.some(({ url }) => url.startsWith('chrome-untrusted://print/'));
  });
  await display.xdotool('key', 'Escape');

  // A key is the browser's own where no guard has come yet, as none ever does here.
  await main.bringToFront();
  await main.evaluate(async () => {
    const frame = Object.assign(document.createElement('iframe'), { id: 'unguarded', srcdoc: 'Loading' });
    frame.sandbox.value = '';
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener('load', resolve));
    frame.focus();
    addEventListener('beforeunload', () => frame.remove(), { once: true });
    document.documentElement.dataset.isFirst = '';
  });
  await display.xdotool('key', 'F5');
  await main.waitForFunction(() => !document.querySelector('#unguarded'));

  // A load that came to nothing is over: closing is asked about again.
  await main.evaluate((id) => korvash.terminal.write(id, 'sleep 888\r'), terminalId);
  await main.waitForFunction(() => korvash.terminal.listRunningCommands().then(({ length }) => length > 0));
  assert.ok(await main.locator('html[data-is-first]').isVisible());
  await main.bringToFront();
  await display.xdotool('key', 'alt+F4');
  const question = main.getByRole('alertdialog', { name: 'Close Window' });
  await question.getByText('sleep 888').waitFor();
  await question.getByRole('button', { name: 'Close' }).last().click();
  assert.equal(await desktop.host.exited, 0);
});
