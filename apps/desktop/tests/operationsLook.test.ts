import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentRunRecord, AgentRunSummary } from '@tovrel/shared/chat/agentRuns.ts';
import { presentDashboard } from '@tovrel/shared/observability/presentDashboard.ts';
import type { SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { troubledFleet } from '@tovrel/testing/observability/troubledFleet.ts';
import { zh } from '../pages/shell/i18n/translations.ts';
import { openSection } from './drivers/settingsDriver.ts';

const FORMS = ['cost', 'alerts', 'oncall', 'cloud', 'pellamar', 'plugins'] as const;
const LONG = 'the-production-cluster-of-the-northern-region-behind-the-second-bastion-and-its-standby';

const smtp = { host: LONG, port: 465, secure: true, user: 'ops', from: 'a@example.org', to: [LONG, LONG] };
const channels = [
  { id: 'ops', name: 'Operations', type: 'slack', enabled: true, secretRef: 'slack-ops' },
  { id: LONG, name: LONG, type: 'smtp', enabled: false, minSeverity: 'warning', smtp },
  { id: 'phone', name: '值班', type: 'telegram', enabled: true, secretRef: 'bot', chatId: '-100123' },
] as const;
const FULL = {
  cost: {
    modelPrices: {
      default: { promptPer1M: 3, completionPer1M: 15 },
      [LONG]: { promptPer1M: 0.075, completionPer1M: 1200.5 },
    },
    budgets: [
      { id: 'daily-all', period: 'daily', capUsd: 25 },
      { id: LONG, model: LONG, period: 'monthly', capUsd: 12_500, warnAt: 0.75, overAction: 'deny' },
    ],
  },
  alerts: { channels: [...channels] },
  oncall: {
    pagingChannels: [
      {
        id: 'hook',
        name: 'pager',
        type: 'webhook',
        enabled: true,
        webhookUrl: `https://example.org/${LONG}`,
      },
      ...channels,
    ],
  },
  cloud: {
    accounts: [
      {
        id: 'a',
        provider: 'aws',
        name: 'prod',
        accountId: '123456789012',
        region: 'eu-west-1',
        enabled: true,
      },
      { id: 'b', provider: 'azure', name: LONG, accountId: LONG, secretRef: LONG, enabled: false },
    ],
  },
  pellamar: { serverUrl: `https://example.org/${LONG}`, authSecretRef: LONG },
  nats: { url: `nats://${LONG}:4222`, prefix: 'fleet' },
} satisfies SettingsPatch;

const runs = (['running', 'completed', 'failed', 'aborted'] as const).map(
  (status, place): AgentRunRecord => ({
    runId: status,
    sessionId: 'chat',
    status,
    startedAt: 1_798_000_000_000,
    ...(place > 0 && { endedAt: 1_798_000_000_000 + 123 ** place }),
    ...(place > 0 && { model: place === 2 ? LONG : 'large-2', inputPreview: `Why is ${LONG} slow?` }),
    promptTokens: 111 ** place,
    completionTokens: 33 ** place,
    lastTotalTokens: 0,
    usageEvents: 1,
  }),
);
const tokens = { promptTokens: 1_234_567_890, completionTokens: 12_345_678 };
const summary: AgentRunSummary = {
  ...{ totalRuns: 12_000, completedRuns: 11_900, failedRuns: 60, abortedRuns: 39, ...tokens },
  byModel: [LONG, 'large-2'].map((model) => ({ model, runs: 6000, ...tokens })),
};

const LOOKS = [
  { name: 'light', themeId: 'tovrel-light', language: 'en', width: 1200 },
  { name: 'narrow', themeId: 'tovrel-dark', language: 'zh-CN', width: 520 },
] as const;

/** Nothing has a serious fault for a screen reader, and nothing but the table of runs is scrolled sideways. */
async function inspect(desktop: TestDesktop, name: string): Promise<void> {
  const { page } = desktop;
  await desktop.screenshot(`operations-${name}`);
  assert.deepEqual(await seriousViolations(page), [], name);
  const tooWide = await page
    .locator(':is(.settings-content, .dashboard__grid, .kit-card):visible')
    .evaluateAll((boxes) =>
      boxes.filter((box) => box.scrollWidth > box.clientWidth).map((box) => box.className),
    );
  assert.deepEqual(tooWide, [], name);
}

async function walk(desktop: TestDesktop, state: string, inEachForm?: () => Promise<void>): Promise<void> {
  const { page } = desktop;
  for (const look of LOOKS) {
    await page.setViewportSize({ width: look.width, height: 800 });
    await page.evaluate(async ({ language, themeId }) => {
      await appStore.setLanguage(language);
      await appStore.setThemeId(themeId);
      appStore.openSettings();
    }, look);
    for (const section of ['runLedger', ...FORMS] as const) {
      await page.evaluate((id) => appStore.setSettingsSection(id), section);
      if (section === 'runLedger')
        await page.locator('.run-ledger [aria-busy]').waitFor({ state: 'detached' });
      else await inEachForm?.();
      await inspect(desktop, `${state}-${look.name}-${section}`);
    }
    await page.evaluate(() => appStore.openDashboard());
    await page.locator('.dashboard').locator('.dashboard__row, [role=alert]').first().waitFor();
    await inspect(desktop, `${state}-${look.name}-dashboard`);
  }
}

test('the empty panels are sound', async (t) => {
  await walk(await startDesktop(t), 'empty');
});

test('the full panels are sound', async (t) => {
  const desktop = await startDesktop(t, { settings: FULL });
  const { fleet, extras } = troubledFleet((text) =>
    /db-01|Rotate|Why/.test(text) ? `${text}-${LONG}` : text,
  );
  const state = { ...fleet, ...presentDashboard(fleet, extras) };
  await desktop.page.evaluate(
    ({ runs, summary, state }) => {
      korvash.agentRunLedger.list = async () => runs;
      korvash.agentRunLedger.summary = async () => summary;
      korvash.dashboard.state = async () => state;
    },
    { runs, summary, state },
  );
  await walk(desktop, 'full');
});

test('the failed panels are sound, and a ledger that cannot be read does not pass for an empty one', async (t) => {
  const desktop = await startDesktop(t, { settings: FULL });
  const { page } = desktop;
  desktop.expectProblem(/no space left/);
  await page.evaluate((path) => {
    const fail = () => Promise.reject(new Error(`ENOSPC: no space left on device, write '/srv/${path}'`));
    korvash.settings.set = korvash.agentRunLedger.list = korvash.dashboard.state = fail;
  }, LONG);
  await walk(desktop, 'failed', async () => {
    await page
      .locator('.settings-content')
      .getByRole('button', { name: /^(Save|保存)/ })
      .first()
      .click();
    await page
      .getByText(/no space left/)
      .last()
      .waitFor();
  });
  const ledger = await openSection(page, '运行记录');
  await ledger.getByRole('alert').waitFor();
  assert.equal(await ledger.getByText(zh.operations.ledger.empty).count(), 0);
});
