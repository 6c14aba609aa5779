/*
 * Breaks one view at a time by making a store member throw, and checks that the failure shows
 * where that view stands while the rest of the window works on. The monitor panel, the settings
 * and the top bar go through the same round in one window: spoil the member, make the view read
 * it, wait for the failure, mend the member, then press the retry button. Mending must come before
 * the retry, because the view reads the member again at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { Page } from 'playwright-core';
import { workspaceOf } from './drivers/workspaceDriver.ts';

/** Makes a member of the store throw, which only one view reads; answers the way to mend it. */
async function spoil(page: Page, member: 'isMonitorSourceEnabled' | 'settingsSection' | 'isDetachedWindow') {
  // A handle keeps the mending function alive inside the page; a function cannot travel back as a
  // plain value.
  const mend = await page.evaluateHandle((member) => {
    // An inherited member has no own descriptor, so `before` is undefined and deleting the getter
    // uncovers the original again.
    const before = Object.getOwnPropertyDescriptor(appStore, member);
    const get = () => {
      throw new Error(`Spoiled ${member}`);
    };
    Object.defineProperty(appStore, member, { get, configurable: true });
    return () =>
      before ? Object.defineProperty(appStore, member, before) : Reflect.deleteProperty(appStore, member);
  }, member);
  // `void` drops the answer of `defineProperty`, which is the whole store and would otherwise be
  // sent back.
  return () => mend.evaluate((mend) => void mend());
}

test('a view that throws says so in its own place, and comes back when it is tried again', async (t) => {
  const desktop = await startDesktop(t);
  desktop.expectProblem(/Spoiled/);
  const { page, panels, tabs, button, openTerminals } = workspaceOf(desktop.page);
  await page.setViewportSize({ width: 1400, height: 800 });
  await openTerminals(1);

  const mendMonitor = await spoil(page, 'isMonitorSourceEnabled');
  await page.evaluate(() => void appStore.layout.ensurePrimaryPanelForKind('monitor'));
  await panels('monitor').getByText('Spoiled isMonitorSourceEnabled').waitFor();
  assert.equal(await tabs('terminal').count(), 1);
  assert.equal(await panels('monitor').getByRole('button', { name: 'Panel Menu' }).count(), 1);
  assert.deepEqual(await seriousViolations(page), []);
  await desktop.screenshot('view-failure');
  await mendMonitor();
  await button('Try Again').click();
  await tabs('monitor').waitFor();

  const mendSettings = await spoil(page, 'settingsSection');
  await page.evaluate(() => appStore.openSettings());
  await page.getByText('Spoiled settingsSection').waitFor();
  await desktop.screenshot('overlay-failure');
  await button('Back').click();
  await tabs('terminal').click();
  await mendSettings();
  await page.evaluate(() => appStore.openSettings());
  // The failure outlives closing and reopening the settings, even with the member mended.
  await button('Try Again').click();
  await page.locator('.settings-content').waitFor();

  await button('Back').click();
  const mendTopBar = await spoil(page, 'isDetachedWindow');
  // Replacing the member tells no view about it; the new language makes the top bar render and
  // meet the getter.
  await page.evaluate(() => appStore.setLanguage('zh-CN'));
  const failedTopBar = page.locator('.app').getByRole('alert').getByRole('button');
  await failedTopBar.waitFor();
  assert.match(String(await failedTopBar.getAttribute('title')), /Spoiled isDetachedWindow/);
  assert.deepEqual(await seriousViolations(page), []);
  await desktop.screenshot('top-bar-failure');
  await page.locator('.rail__kind').first().waitFor();
  await mendTopBar();
  await failedTopBar.click();
  await page.locator('.top-bar').waitFor();

  assert.ok((await page.pageErrors()).length >= 2, 'a contained error still reaches the tests');
});
