/*
 * Starts the desktop with its language set to zh-CN and gathers the visible texts that hold a
 * Latin word but no Han character. The same collector runs on the first view, after a click on
 * each settings section, and in each connections section once the last button of its header is
 * pressed. A stop passes when its list is empty.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { managerOf } from './drivers/connectionsDriver.ts';

/** Names, which are the same in every language. */
const NAMES =
  /^(Tovrel|Default Profile|Local|Agent Setting|Ctrl|scripted|default|secretRef|WinRM|Cron|SOCKS5)$/;
/** Code, and what a user or a machine has written. */
const NOT_OURS = 'code, pre, textarea, .mono, .kit-badge, .xterm, .version-value';
/** What the model reads of its tools, and the forms for plugins that are not included. */
const IN_ENGLISH = ['工具', '插件'];

test('a window in Chinese says nothing in English', async (t) => {
  const { page } = await startDesktop(t, { uiSettings: { language: 'zh-CN' } });
  const english = async () => {
    const texts = await page.evaluate((notOurs) => {
      // An element inside a NOT_OURS match is dropped however deep it lies, because closest looks
      // through all its ancestors.
      const shown = [...document.querySelectorAll('body *')].filter(
        (element) => element.checkVisibility() && !element.closest(notOurs),
      );
      return shown.flatMap((element) => [
        ...[...element.childNodes].map((node) => (node.nodeType === Node.TEXT_NODE ? node.nodeValue : '')),
        ...['title', 'aria-label', 'placeholder'].map((name) => element.getAttribute(name)),
      ]);
    }, NOT_OURS);
    const words = texts.map((text) => text?.trim() ?? '').filter((text) => /[a-z]{3}/i.test(text));
    // One Han character clears a whole text, and so does "://". NAMES has to match from end to
    // end: "Local" passes, "Local Shell" would be listed.
    return words.filter((text) => !/\p{Script=Han}|:\/\//u.test(text) && !NAMES.test(text));
  };
  assert.deepEqual(await english(), []);
  assert.equal(await page.locator('html').getAttribute('lang'), 'zh-CN');

  const sections = page.locator('.kit-nav-item:visible');
  await page.evaluate(() => appStore.openSettings());
  for (const section of await sections.all()) {
    const name = await section.innerText();
    if (IN_ENGLISH.includes(name)) continue;
    await section.click();
    assert.deepEqual(await english(), [], name);
  }

  await page.evaluate(() => appStore.openConnections());
  const { view } = managerOf(page);
  for (const section of await sections.all()) {
    await section.click();
    await view.locator('.kit-section__header').getByRole('button').last().click();
    assert.deepEqual(await english(), [], await section.innerText());
  }
});
