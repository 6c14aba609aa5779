import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { showLayout } from './drivers/filesDriver.ts';
import { column, row, treeOf } from './drivers/layoutSketch.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

const hex = (color: string) =>
  `#${color
    .match(/\d+/g)!
    .map((part) => Number(part).toString(16).padStart(2, '0'))
    .join('')}`;

test('the plain renderer draws reversed text, restored underlines, late fonts and a reversed screen as they are', async (t) => {
  const desktop = await startDesktop(t, { uiSettings: { themeId: 'tovrel-light' } });
  const { page } = desktop;
  const terminal = await ShownTerminal.open(page);
  const rows = terminal.view.locator('.xterm-rows');
  /** Each look at the page stands alone: the renderer replaces a row's elements whenever it draws that. */
  const styleOf = (text: string) =>
    waitFor(`${text} on the screen`, () =>
      rows.evaluate((element, wanted) => {
        const span = [...element.querySelectorAll('span')].find(({ textContent }) => textContent === wanted);
        if (!span) return;
        const { color, backgroundColor, textDecorationLine } = getComputedStyle(span);
        return { color, backgroundColor, textDecorationLine };
      }, text),
    );

  const letters = `${'λόγος'.repeat(8)}👨‍👩‍👧\uf07c\ue0b0`;
  await terminal.run(
    String.raw`clear; printf '\e[7mturned\e[m \e[31;7mred\e[m \e[4m\e7\e[m\e8lined\e[m \e[7m\e7\e[m\e8plain\e[m\n%s|\n' ${letters}`,
  );
  await terminal.shows(/\|$/m);
  const theme = await page.evaluate(() => ({ ...appStore.terminalWidgetTheme }));
  const turned = await styleOf('turned');
  assert.deepEqual([hex(turned.color), hex(turned.backgroundColor)], [theme.background, theme.foreground]);
  assert.equal((await styleOf('lined')).textDecorationLine, 'underline');
  assert.equal((await styleOf('plain')).textDecorationLine, 'none');

  const { cols } = await terminal.size();
  await waitFor('the Greek letters, a family and icons in their columns', async () => {
    const screen = (await terminal.view.locator('.xterm-screen').boundingBox())!;
    const end = await rows.evaluate(
      (element) =>
        [...element.querySelectorAll('span')]
          .findLast(({ textContent }) => textContent.endsWith('|'))
          ?.getBoundingClientRect().right ?? 0,
    );
    return Math.abs(end - screen.x - (49 * screen.width) / cols) < 1;
  });

  await waitFor('the icons of prompts', () =>
    page.evaluate(() =>
      [...document.fonts].some(
        ({ unicodeRange, status }) => unicodeRange === 'U+E000-F8FF' && status === 'loaded',
      ),
    ),
  );

  const selection = terminal.view.locator('.xterm-selection > div');
  await page.evaluate((id) => terminalRuntimes.get(id)!.term.selectAll(), terminal.id);
  await selection.first().waitFor();
  await page.evaluate((id) => terminalRuntimes.get(id)!.term.clearSelection(), terminal.id);
  await selection.first().waitFor({ state: 'detached' });
  await page.setViewportSize({ width: 1500, height: 880 });
  await waitFor('another width', async () => (await terminal.size()).cols < cols);
  assert.equal(await selection.count(), 0);

  const reversed = terminal.view.locator('[data-reversed]');
  await terminal.run(String.raw`printf '\e[?5h'`);
  await reversed.waitFor();
  await desktop.reload();
  await reversed.waitFor();
  await terminal.run(String.raw`printf '\e[?5l'`);
  await reversed.waitFor({ state: 'detached' });
});

/** The page takes graphics that the processor imitates for those of a graphics processor. */
function admitImitatedGpu(): void {
  const UNMASKED_RENDERER_WEBGL = 0x9246;
  const { getContext } = HTMLCanvasElement.prototype;
  HTMLCanvasElement.prototype.getContext = function (
    this: HTMLCanvasElement,
    kind: string,
    options?: object,
  ) {
    return getContext.call(this, kind, { ...options, failIfMajorPerformanceCaveat: false });
  } as typeof getContext;
  const { getParameter } = WebGL2RenderingContext.prototype;
  WebGL2RenderingContext.prototype.getParameter = function (name) {
    return name === UNMASKED_RENDERER_WEBGL ? 'A graphics processor' : getParameter.call(this, name);
  };
}

test('a graphics processor draws up to twelve terminals, each with its own letters and cursor', async (t) => {
  const desktop = await startDesktop(t, {
    uiSettings: { terminal: { cursorBlink: false } },
    prepare: (home) =>
      home.install('chromium', `PATH=\${PATH#*:}; exec chromium --enable-unsafe-swiftshader "$@"`),
  });
  const { page } = desktop;
  await page.addInitScript(admitImitatedGpu);
  await desktop.reload();
  const shown = (part: string) => page.locator(part).filter({ visible: true }).count();
  const terminal = await ShownTerminal.open(page);
  const picture = () => terminal.view.screenshot();
  await waitFor('the graphics processor', async () => (await shown('.xterm-link-layer')) === 1);
  await terminal.run(String.raw`clear; printf '\e[?25l\e[3%dmquick brown foxes\n' 1 2 3 4 5 6`);
  await terminal.shows(/(.+foxes\n){6}.+[$#%>] ?$/m);
  await page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  const before = await picture();

  const other = await ShownTerminal.open(page);
  await other.run(String.raw`printf '\e[3%dmjumping dogs\n' 6 5 4 3 2 1`);
  await other.shows(/(.+dogs\n){6}/);
  await terminal.select();
  await waitFor('the same picture', async () => before.equals(await picture()));

  await terminal.run(String.raw`clear; printf '\e[?25h\e[1 q'`);
  await terminal.shows(/^.+[$#%>] ?\n*$/);
  const first = await picture();
  await waitFor('a blink of the cursor', async () => !first.equals(await picture()));
  await waitFor('its end', async () => first.equals(await picture()));

  const ids = await workspaceOf(page).openTerminals(20);
  const others = ids.filter((id) => id !== terminal.id);
  await showLayout(page, treeOf(row(['A', 'B']), { A: [terminal.id], B: others }));
  for (const id of others) {
    const next = new ShownTerminal(page, id);
    await next.select();
    await next.view.locator('.xterm-link-layer').waitFor();
  }
  assert.equal(await shown('.xterm-link-layer'), 2);

  const panels = ids.map((id) => `T${id}`);
  const rows = [0, 5, 10, 15].map((start) => row(panels.slice(start, start + 5)));
  await showLayout(page, treeOf(column(rows), Object.fromEntries(ids.map((id) => [`T${id}`, [id]]))));
  await waitFor('the plain renderer', async () => (await shown('.xterm-rows')) === 8);
  assert.equal(await shown('.xterm-link-layer'), 12);
});
