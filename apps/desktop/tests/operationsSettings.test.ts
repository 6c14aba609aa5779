import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { openSection, storedSettings } from './drivers/settingsDriver.ts';

function controlsOf(desktop: TestDesktop, page = desktop.page) {
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  return {
    press,
    fill: (placeholder: string, value: string) =>
      page.getByPlaceholder(placeholder, { exact: true }).last().fill(value),
    async save() {
      await press('Save');
      await page.getByText(/^Saved \d/).waitFor();
    },
    /** Saves a plugin's block. Its mark soon goes again, so the page looks out for it from before the press. */
    async saveBlock(title: string) {
      const marked = page.waitForFunction(() =>
        [...document.querySelectorAll('.block-form__saved')].some((mark) => mark.textContent === 'Saved ✓'),
      );
      await Promise.all([marked, press(`Save ${title}`)]);
    },
    async look(name: string) {
      assert.deepEqual(await seriousViolations(page), [], name);
      await desktop.screenshot(`operations-${name}`);
    },
  };
}

test('a paging channel that is added in the window receives a page, and outlives pushes and a restart', async (t) => {
  const receiver = createServer().listen(0, '127.0.0.1');
  await once(receiver, 'listening');
  t.after(() => receiver.close());
  const url = `http://127.0.0.1:${(receiver.address() as AddressInfo).port}/pager`;
  const desktop = await startDesktop(t);
  const client = await desktop.connect();
  const { press, fill, save, look } = controlsOf(desktop);

  await press('Settings');
  await press('On-Call');
  await press('Add paging channel');
  await fill('name (page target)', 'night shift');
  await press('Alerts');
  await press('On-Call');
  await client.call('settings:set', { settings: { recursionLimit: 321 } });
  await desktop.page.waitForFunction(() => appStore.settings?.recursionLimit === 321);
  await fill('webhook URL (inline) — or leave blank + secretRef', url);
  await save();
  await look('oncall');

  const received = once(receiver, 'request').then(async ([request, response]) => {
    const body = await text(request);
    response.end();
    return body;
  });
  const levels = [{ targets: [{ id: 'ada', channel: 'night shift' }], ackTimeoutMs: 60_000 }];
  await client.call('observability:oncallRegisterPolicy', { id: 'night', name: 'Night', levels });
  await client.call('observability:oncallPage', { incidentId: 'i', policyId: 'night', title: 'Disk full' });
  assert.match(await received, /Disk full/);

  await desktop.restart();
  assert.deepEqual(
    await desktop.page.evaluate(() =>
      appStore.settings?.oncall.pagingChannels.map(({ webhookUrl }) => webhookUrl),
    ),
    [url],
  );
});

test('alerts, costs, accounts and plugins are saved as typed, and a key that the tool refuses is said to be', async (t) => {
  const desktop = await startDesktop(t, {
    settings: { nats: { prefix: 'old' } },
    uiSettings: { themeId: 'tovrel-light' },
    prepare: (home) =>
      home.install(
        'zavio',
        'while [ ! -e ~/answer ]; do sleep 0.1; done; echo "no such key: $4" >&2; exit 1',
      ),
  });
  const { page } = desktop;
  const { press, fill, save, saveBlock, look } = controlsOf(desktop);
  await press('Settings');

  await press('Alerts');
  await press('Add channel');
  await page.getByLabel('type', { exact: true }).click();
  await page.getByText('smtp', { exact: true }).click();
  await fill('smtp host', 'mail.example');
  await fill('from', 'tovrel@example.org');
  await fill('to (comma separated)', 'a@example.org, b@example.org,');
  await save();
  await look('alerts');

  await press('AI Cost');
  await page.getByPlaceholder('0.00').last().pressSequentially('1,5');
  await press('Add budget');
  await fill('daily-all', 'day');
  await fill('25', '40');
  await save();
  await look('cost');

  await press('Cloud');
  await press('Add account');
  await fill('account id (123456789012)', '123456789012');
  await save();
  await look('cloud');

  await press('Pellamar');
  await look('pellamar');

  await press('Plugins');
  await page.getByLabel('Subject prefix').fill('');
  await saveBlock('NATS Event Mesh');
  await page.getByLabel('Key label').fill('mine');
  await fill('Paste key — not shown again', 'secret-key');
  await press('Save Zavio');
  await page.getByText('Saving…').waitFor();
  writeFileSync(join(desktop.home.path, 'answer'), '');
  await page.getByText('no such key: [REDACTED]').waitFor();
  assert.equal(await page.getByPlaceholder('Paste key').inputValue(), 'secret-key');
  await look('plugins');

  const { alerts, cost, cloud, nats, zavio } = await page.evaluate(() => korvash.settings.get());
  assert.deepEqual(alerts.channels[0].smtp?.to, ['a@example.org', 'b@example.org']);
  assert.deepEqual([cost.modelPrices.default.completionPer1M, cost.budgets[0].capUsd], [1.5, 40]);
  assert.equal(cloud.accounts[0].name, '123456789012');
  assert.deepEqual([nats.prefix, zavio], [undefined, { enabled: true, keyLabel: 'mine' }]);
});

test('a row that still lacks a field stays in the form, marked, until it can be saved', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const { press, fill, save, look } = controlsOf(desktop);
  await press('Settings');
  const webhook = 'webhook URL (inline) — or leave blank + secretRef';
  for (const [section, add, [typed, text], [missing, value]] of [
    ['AI Cost', 'Add budget', ['25', '40'], ['daily-all', 'day']],
    ['On-Call', 'Add paging channel', [webhook, 'https://example.org/hook'], ['name (page target)', 'night']],
    ['Cloud', 'Add account', ['alias', 'prod'], ['account id (123456789012)', '123456789012']],
  ] as const) {
    await press(section);
    await press(add);
    await fill(typed, text);
    await save();
    const gap = page.getByPlaceholder(missing, { exact: true });
    assert.equal(await gap.getAttribute('aria-invalid'), 'true', section);
    assert.equal(await page.getByPlaceholder(typed, { exact: true }).inputValue(), text);
    await look(`gap-${section}`);
    await gap.fill(value);
    await press('Save');
    await page.getByText('A row without its marked field').waitFor({ state: 'detached' });
  }
  const { cost, oncall, cloud } = await storedSettings(
    page,
    (settings) => settings.cloud.accounts.length > 0,
  );
  assert.deepEqual(
    [cost.budgets, oncall.pagingChannels, cloud.accounts].map((rows) => rows.length),
    [1, 1, 1],
  );
});

test('what is typed while the host is saving stays in the form', async (t) => {
  const { page } = await startDesktop(t);
  const section = await openSection(page, 'Pellamar');
  const [server, key] = [section.getByLabel('Server URL'), section.getByLabel(/^authSecretRef/)];
  const saving = await page.evaluateHandle(() => {
    const { set } = korvash.settings;
    const held = Promise.withResolvers<void>();
    korvash.settings.set = (...change) => held.promise.then(() => set(...change));
    return held;
  });
  await server.fill('http://localhost:1');
  await section.getByRole('button', { name: 'Save' }).click();
  await section.getByRole('button', { name: 'Saving…' }).waitFor();
  await key.fill('vault');
  await saving.evaluate((held) => held.resolve());
  await section.getByText(/^Saved \d/).waitFor();
  assert.deepEqual([await server.inputValue(), await key.inputValue()], ['http://localhost:1', 'vault']);
});

test('the ledger and the dashboard show a run, and a fleet row leads to its tab', async (t) => {
  const desktop = await startDesktop(t);
  const { page, model } = desktop;
  const { press, look } = controlsOf(desktop);
  model.expect('All is well.');
  await (await desktop.connect()).call('agent:startTask', {
    sessionId: 'chat',
    userInput: 'How is the fleet?',
  });
  await page.evaluate(() => appStore.layout.ensurePrimaryPanelForKind('monitor'));
  await page.locator('[data-monitor-presentation]').waitFor();

  await press('Settings');
  await press('Run Ledger');
  await page.getByRole('cell', { name: 'How is the fleet?' }).waitFor();
  await look('ledger');

  await press('Dashboard');
  const row = page.getByRole('table', { name: 'Fleet' }).getByRole('cell', { name: 'Local' });
  await row.waitFor();
  await page.getByRole('heading', { name: 'Agent runs' }).waitFor();
  await look('dashboard');
  const id = await page.evaluate(() => {
    const watched = appStore.activeTerminalId;
    appStore.createLocalTab();
    return watched;
  });
  await row.click();
  await page.waitForFunction(() => appStore.view === 'main');
  await page
    .locator(`.terminal-view[data-terminal-id="${id}"] textarea:focus`)
    .waitFor({ state: 'attached' });
});

test('what two windows save in one panel both survives', async (t) => {
  const price = { promptPer1M: 1, completionPer1M: 1 };
  const desktop = await startDesktop(t, { settings: { cost: { modelPrices: { old: price } } } });
  const windows = [desktop.page, await desktop.openWindow()];
  for (const [place, page] of windows.entries()) {
    const { press, fill, save, saveBlock } = controlsOf(desktop, page);
    await openSection(page, 'AI Cost');
    if (place === 0) await press('Remove');
    await press('Add price');
    await fill('model id or default', place === 0 ? '__proto__' : 'small');
    await save();
    await press('Plugins');
    await page.getByLabel(place === 0 ? 'Subject prefix' : 'Queue group').fill('ours');
    // The user comes back to this window, which then learns what the other one has saved.
    await page.evaluate(() => appStore.rereadSettings());
    await saveBlock('NATS Event Mesh');
  }
  const stored = await desktop.page.evaluate(async () => {
    const { cost, nats } = await korvash.settings.get();
    return [Object.keys(cost.modelPrices).sort(), nats.prefix, nats.queue];
  });
  assert.deepEqual(stored, [['__proto__', 'small'], 'ours', 'ours']);
});

test('a window without its settings cannot save its empty forms over them', async (t) => {
  const { page } = await startDesktop(t);
  await page.addInitScript(() =>
    Object.defineProperty(globalThis, 'korvash', {
      configurable: true,
      set(bridge: typeof korvash) {
        bridge.settings.get = () => new Promise(() => {});
        Object.defineProperty(globalThis, 'korvash', { value: bridge });
      },
    }),
  );
  await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
  for (const name of ['AI Cost', 'Alerts', 'On-Call', 'Cloud', 'Pellamar', 'Plugins']) {
    const panel = await openSection(page, name);
    assert.ok(await panel.getByRole('button', { name: /^Save/ }).first().isDisabled(), name);
  }
});
