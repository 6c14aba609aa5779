import assert from 'node:assert/strict';
import { hostname } from 'node:os';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { lacks } from '@tovrel/testing/lacks.ts';

test('the monitor shows this machine in each layout, opens a list in full, and pauses', {
  skip: lacks('ss'),
}, async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  await page.evaluate(async () => {
    await appStore.startTerminalRuntime(appStore.terminalTabs[0]);
    const { layout } = appStore;
    layout.ensurePrimaryPanelForKind('monitor');
    for (const id of [
      ...layout.getPanelIdsByKind('chat'),
      ...layout.getPanelIdsByKind('terminal'),
      ...layout.getPanelIdsByKind('listPanel'),
    ])
      layout.removePanel(id);
  });
  const body = page.locator('.monitor-body');
  await body.getByText(hostname()).first().waitFor();
  await body.getByText('CPU00').waitFor();

  await page.setViewportSize({ width: 1300, height: 1000 });
  await body.getByText('SOCKETS', { exact: true }).click();
  await body.getByRole('columnheader', { name: 'STATE' }).waitFor();
  const cutHeads = await body
    .getByRole('columnheader')
    .evaluateAll((heads) =>
      heads.filter((it) => it.scrollWidth > it.clientWidth).map((it) => it.textContent),
    );
  assert.deepEqual(cutHeads, []);

  const windows = {
    standard: [1500, 1000],
    'compact-horizontal': [960, 270],
    'compact-vertical': [270, 800],
    dense: [960, 560],
  };
  for (const [mode, [width, height]] of Object.entries(windows)) {
    await page.setViewportSize({ width, height });
    await page.locator(`[data-monitor-presentation="${mode}"]`).waitFor();
    assert.ok(await body.evaluate(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth), mode);
    assert.deepEqual(await seriousViolations(page), [], mode);
    await desktop.screenshot(`monitor-${mode}`);
  }

  const dock = page.locator('[data-monitor-detail-section="memory-processes"]');
  await body.getByRole('button', { name: 'Open processes detail' }).click();
  await dock.getByRole('columnheader', { name: 'COMMAND' }).waitFor();
  await desktop.screenshot('monitor-detail');
  await page.keyboard.press('Escape');
  await dock.waitFor({ state: 'detached' });

  await page.getByRole('switch', { name: 'Pause monitoring' }).click();
  await body.getByRole('button', { name: 'Start collecting' }).click();
  await body.getByText('UPTIME').waitFor();
});
