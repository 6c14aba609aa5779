import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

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

  const letters = `${'λόγος'.repeat(8)}\uf07c\ue0b0`;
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
  await waitFor('the Greek letters and icons in their columns', async () => {
    const screen = (await terminal.view.locator('.xterm-screen').boundingBox())!;
    const end = await rows.evaluate(
      (element) =>
        [...element.querySelectorAll('span')]
          .findLast(({ textContent }) => textContent.endsWith('|'))
          ?.getBoundingClientRect().right ?? 0,
    );
    return Math.abs(end - screen.x - (43 * screen.width) / cols) < 1;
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
