/*
 * Checks the connection manager's layout and accessibility at several window sizes, themes and
 * languages. One test compares the positions of a toast and the editor's buttons after a failed
 * save. The others are generated from LOOKS and walk through CONNECTION_MANAGER_SECTIONS, opening
 * an entry where there is one, measuring overflow, looking for serious accessibility violations
 * and taking a screenshot. Their sample entries come from the sections' own createDraft, so they
 * follow the drafts when those change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { CONNECTION_MANAGER_SECTIONS } from '../pages/connections/sectionTable.ts';
import { managerOf } from './drivers/connectionsDriver.ts';

const LONG_NAME = 'payments-reconciliation-primary-eu-central-1b-do-not-restart-without-asking-the-owner';

/** Three entries of the section, as its Add button would begin them. */
function entriesOf(section: string, fields: object = {}): never[] {
  // The section must be in the table, or this throws while the module loads. The given fields are
  // spread last and win over the draft, and the cast to never lets the result fit the type of any
  // list.
  const { createDraft } = CONNECTION_MANAGER_SECTIONS.find(({ id }) => id === section)!;
  return ['production', LONG_NAME, 'staging'].map((name) => ({ ...createDraft(), name, ...fields }) as never);
}

const address = { host: 'db-01.internal.example.com', username: 'deploy', password: 'secret' };
const steps = [
  { id: 'a', kind: 'command', command: 'systemctl restart nginx', timeoutSeconds: 30, env: { MODE: 'fast' } },
  { id: 'b', kind: 'healthCheck', name: 'Is it back?', healthUrl: 'http://localhost/health' },
];
/**
 * The ids "edge" and "bastion" used by the SSH entries belong to the extra entries at the end of
 * their lists, so the references resolve. The cron line asks for 31 February, a day that never
 * comes, so no task falls due during a test.
 */
const FULL = {
  connections: {
    ssh: [
      ...entriesOf('ssh', { ...address, proxyId: 'edge', jumpHost: { ...address, id: 'bastion' } }),
      { id: 'bastion', name: 'bastion', ...address } as never,
    ],
    winrm: entriesOf('winrm', address),
    serial: entriesOf('serial'),
    proxies: [...entriesOf('proxies', address), { id: 'edge', name: 'edge', ...address } as never],
    tunnels: entriesOf('tunnels'),
  },
  automation: {
    groups: entriesOf('groups'),
    scripts: entriesOf('scripts', { command: 'df -h\nuptime' }),
    scheduledTasks: entriesOf('scheduledTasks', {
      cron: '0 0 31 2 *',
      timezone: 'Africa/Lagos',
      retryAttempts: 3,
    }),
    templates: entriesOf('templates', { body: 'hostname {{ name }}' }),
    playbooks: entriesOf('playbooks', { steps, lastRunAt: '2026-03-01T02:00:00Z', lastRunOk: true }),
    triggers: entriesOf('triggers', { match: 'Out of memory', fireCount: 2, lastFiredAt: 1_772_330_400_000 }),
  },
};

const LOOKS = [
  { name: 'light', themeId: 'tovrel-light', language: 'en', width: 1440, settings: FULL },
  { name: 'narrow', themeId: 'tovrel-dark', language: 'zh-CN', width: 520, settings: FULL },
  { name: 'empty', themeId: 'tovrel-dark', language: 'en', width: 1100, settings: undefined },
] as const;

test("a toast stands above the editor's buttons", async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  // The functions are called without their object, so managerOf must return ones that do not rely
  // on "this".
  const { button, open, view } = managerOf(page);
  desktop.expectProblem(/no space left/);
  await page.setViewportSize({ width: 520, height: 600 });
  await page.evaluate(() => {
    korvash.settings.set = () => Promise.reject(new Error('no space left'));
  });
  await open();
  await view.locator('.kit-section__header').getByRole('button').last().click();
  await button('Save').click();
  const toast = (await page.locator('.toast').boundingBox())!;
  // Positions grow downwards, so the toast's lower edge has to be above the button's top. A toast
  // at 480 that is 60 high ends at 540, and the button must begin below that.
  assert.ok(toast.y + toast.height < (await button('Delete').boundingBox())!.y);
});

for (const { name, themeId, language, width, settings } of LOOKS) {
  test(`every section fits its window and names its fields: ${name}`, async (t) => {
    const desktop = await startDesktop(t, { settings, uiSettings: { themeId, language } });
    const { page } = desktop;
    const { view, editor } = managerOf(page);
    await page.setViewportSize({ width, height: 900 });
    await page.evaluate(() => appStore.openConnections());
    for (const [index, { id }] of CONNECTION_MANAGER_SECTIONS.entries()) {
      // Navigation items are matched to sections by position, so the visible ones must follow the
      // order of the table.
      await page.locator('.kit-nav-item:visible').nth(index).click();
      // Without settings there are no rows to open, and only the empty section is examined.
      if (settings) {
        await view.locator('.kit-row').first().click();
        const overflow = await editor
          .locator('.kit-card')
          .evaluateAll((cards) => cards.map((card) => card.scrollWidth - card.clientWidth));
        // A card of 500 pixels with content of 520 gives 20, and one whose content fits gives 0.
        // If no card is found, Math.max returns -Infinity and the check fails instead of passing
        // unnoticed.
        assert.equal(Math.max(...overflow), 0, id);
      }
      assert.deepEqual(await seriousViolations(page), [], id);
      await desktop.screenshot(`connections-${name}-${id}`);
    }
  });
}
