import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { BACKEND_SETTINGS_FILE } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';

const TAB = { type: 'local', id: 'tab', title: 'Tab', cols: 80, rows: 24 } as const;

test('a page runs a shell, reads and writes files, and hears each push until it unsubscribes', async (t) => {
  const { page, home } = await startDesktop(t);
  const heard = await page.evaluate(async (tab) => {
    let [kept, dropped] = ['', ''];
    const done = Promise.withResolvers<void>();
    korvash.terminal.onData(({ data }) => {
      kept += data;
      if (kept.includes('sum=42')) done.resolve();
    });
    korvash.terminal.onData(({ data }) => {
      dropped += data;
    })();
    await korvash.terminal.createTab(tab);
    await korvash.terminal.write(tab.id, 'echo sum=$((40 + 2))\n');
    await done.promise;
    const { terminals } = await korvash.terminal.list();
    return {
      groups: Object.keys(korvash).length,
      dropped,
      identity: terminals.find(({ id }) => id === tab.id)?.monitorIdentity,
    };
  }, TAB);
  assert.deepEqual(heard, { groups: 25, dropped: '', identity: 'local://default' });

  const bytes = randomBytes(3_000_000);
  writeFileSync(join(home.path, 'large'), bytes);
  await page.evaluate(async (folder) => {
    const { contentBase64 } = await korvash.filesystem.readFileBase64('tab', `${folder}/large`, undefined);
    await korvash.filesystem.writeFileBase64('tab', `${folder}/copy`, contentBase64);
  }, home.path);
  assert.ok(readFileSync(join(home.path, 'copy')).equals(bytes));
  await assert.rejects(
    page.evaluate(() => korvash.filesystem.readFileBase64('tab', '/none')),
    /File not found: \/none/,
  );
  await assert.rejects(
    page.evaluate(() => korvash.agent.getSessionSnapshot('none')),
    /Session not found: none/,
  );

  const sampled = await page.evaluate(async () => {
    const sample = new Promise<string>((resolve) =>
      korvash.monitor.onSnapshot(({ terminalId }) => resolve(terminalId)),
    );
    await korvash.monitor.subscribe('tab');
    await korvash.monitor.start('tab', 500);
    return [
      await sample,
      typeof (await korvash.dashboard.state()),
      (await korvash.agentRunLedger.summary()).totalRuns,
    ];
  });
  assert.deepEqual(sampled, ['tab', 'object', 0]);
});

test('the synchronous write takes layouts only, also while the page unloads, and a tree replaces the stored one', async (t) => {
  const desktop = await startDesktop(t);
  const refusals: [unknown, string][] = [
    [[], 'only accepts a layout settings object.'],
    [{ layout: {}, theme: 1, x: 2 }, 'only accepts layout settings. Unsupported keys: theme, x.'],
    [{}, 'requires a layout payload.'],
    [{ layout: [] }, 'requires a layout object.'],
  ];
  for (const [patch, text] of refusals) {
    const written = desktop.page.evaluate((sent) => korvash.settings.setSync(sent as never), patch);
    await assert.rejects(written, (error: Error) => error.message.includes(`settings.setSync ${text}`));
  }
  const tree = await desktop.page.evaluate(async () => {
    // The window's own writes of its layout would come between.
    const { setSync } = korvash.settings;
    Object.assign(korvash.settings, { setSync() {}, async set() {} });
    await korvash.settings.get();
    setSync({ layout: { v2: { panelTabs: { closed: {} } } } });
    setSync({ layout: { v2: { panelTabs: { open: {} } } } });
    addEventListener('beforeunload', () => setSync({ layout: { panelOrder: ['x'.repeat(60_000)] } }));
    return (await korvash.settings.get()).layout.v2;
  });
  assert.deepEqual(tree, { panelTabs: { open: {} } });
  assert.equal(await desktop.stop(), 0);
  assert.equal(JSON.parse(desktop.home.read(BACKEND_SETTINGS_FILE)).layout.panelOrder[0].length, 60_000);
});

test('a gateway policy is saved only when it is in force', async (t) => {
  const desktop = await startDesktop(t);
  const taken = createServer().listen(0, '127.0.0.1');
  t.after(() => taken.close());
  await once(taken, 'listening');
  const before = await desktop.page.evaluate(() => korvash.settings.get());
  const refused: [object, RegExp][] = [
    [{ access: 'all' }, /Invalid websocket gateway access mode: all/],
    [{ port: 1.5 }, /Invalid websocket gateway port: 1.5/],
    [{ access: 'custom' }, /requires at least one allowed CIDR/],
    [{ port: (taken.address() as AddressInfo).port }, /cannot listen on port/],
  ];
  for (const [ws, text] of refused) {
    await assert.rejects(
      desktop.page.evaluate((sent) => korvash.settings.set({ debugMode: true, gateway: { ws: sent } }), ws),
      text,
    );
  }
  const after = await desktop.page.evaluate(() => korvash.settings.get());
  assert.deepEqual([after.gateway, after.debugMode], [before.gateway, false]);
  assert.ok((await fetch(`http://127.0.0.1:${before.gateway.ws.port}/api/v1/health`)).ok);

  const port = await findFreePort();
  const ws = { access: 'localhost', port: String(port), allowedCidrs: [' 10.0.0.0/8 ', 1, ''] };
  const saved = await desktop.page.evaluate((sent) => korvash.settings.setWsGatewayConfig(sent as never), ws);
  assert.deepEqual(saved, { access: 'localhost', port, allowedCidrs: ['10.0.0.0/8'] });
  assert.ok((await fetch(`http://127.0.0.1:${port}/dashboard/json`)).ok);
});

test('a remote client gets what a desktop offers, and its writes reach the windows with the secrets that it never sees', async (t) => {
  const desktop = await startDesktop(t);
  const client = await desktop.connect();
  for (const method of ['history:search', 'settings:listBackups', 'settings:export', 'tools:getPlugins']) {
    assert.equal((await client.request(method, { query: 'x' })).error?.code, 'METHOD_NOT_FOUND', method);
  }
  await client.call('terminal:createTab', { config: {} });
  assert.match(JSON.stringify(await client.call('terminal:list')), /^(?!.*monitorIdentity).*"cols":120/);

  const listening = await desktop.page.evaluateHandle(() => ({
    pushed: new Promise<BackendSettings>((resolve) => korvash.settings.onUpdated(resolve)),
  }));
  await client.call('settings:set', { settings: { recursionLimit: 321 } });
  const pushed = await listening.evaluate(({ pushed }) => pushed);
  assert.deepEqual([pushed.recursionLimit, pushed.models.items[0]?.apiKey], [321, desktop.model.apiKey]);
  const second = { ...pushed.models.profiles[0], id: 'second' };
  await client.call('settings:set', {
    settings: { models: { profiles: [...pushed.models.profiles, second] } },
  });
  await client.call('models:setActiveProfile', { profileId: 'second' });
  await desktop.page.waitForFunction(() => appStore.settings?.models.activeProfileId === 'second');
  for (const text of [
    JSON.stringify(client.pushes),
    desktop.host.output,
    desktop.home.read(BACKEND_SETTINGS_FILE),
  ]) {
    assert.ok(!text.includes(desktop.model.apiKey));
  }
});

test('a run keeps the machine awake, and its conversation is exported to the file that the user names', async (t) => {
  const desktop = await startDesktop(t, {
    prepare: (home) => home.install('systemd-inhibit', 'touch ~/awake; cat; touch ~/released'),
  });
  const { page, home, model } = desktop;
  model.expect('All is well.');
  await page.evaluate(async () => {
    await korvash.agent.startTask('chat', 'How is it?');
    await korvash.agent.renameSession('chat', ' ..a/b?.. ');
  });
  await waitFor('the blocker to end', () => readdirSync(home.path).includes('released'));

  const cancelled = page.evaluate(() => korvash.agent.exportHistory('chat', 'simple'));
  assert.match(await page.getByLabel('File name').inputValue(), /^a_b__\d{4}(-\d\d){2}_\d\d(-\d\d){2}\.md$/);
  await desktop.screenshot('save-dialog');
  await page.keyboard.press('Escape');
  await cancelled;

  writeFileSync(join(home.path, 'chat.json'), 'mine');
  const exported = page.evaluate(() => korvash.agent.exportHistory('chat'));
  await page.getByLabel('File name').fill('chat.json');
  await page.keyboard.press('Enter');
  await page.getByText('already exists').waitFor();
  await page.keyboard.press('Enter');
  await page.getByText('already exists').waitFor();
  await desktop.screenshot('save-dialog-replace');
  assert.equal(readFileSync(join(home.path, 'chat.json'), 'utf8'), 'mine');
  await page.getByRole('button', { name: 'Replace' }).click();
  await exported;
  const document = JSON.parse(readFileSync(join(home.path, 'chat.json'), 'utf8'));
  assert.deepEqual(
    Object.keys(document).join(),
    'sessionId,title,lastCheckpointOffset,createdAt,updatedAt,frontendMessages,backendMessages',
  );
  assert.match(JSON.stringify(document.backendMessages), /All is well/);

  home.install('zenity', 'echo "$HOME/chat.md"');
  await page.evaluate(() => korvash.agent.exportHistory('chat', 'simple'));
  assert.match(readFileSync(join(home.path, 'chat.md'), 'utf8'), /All is well/);
});

test('links and files go to the system, and the window stays on its page', async (t) => {
  const desktop = await startDesktop(t);
  const { page, home } = desktop;
  await page.evaluate(async () => {
    await korvash.system.openExternal('file:///etc/passwd');
    await korvash.system.openExternal('https://example.test/asked');
    await korvash.settings.openCommandPolicyFile();
    await korvash.themes.openCustomConfig();
    open('https://example.test/opened');
    for (const href of ['https://example.test/link', '/elsewhere']) {
      document.body
        .appendChild(Object.assign(document.createElement('a'), { href, target: '_blank' }))
        .click();
    }
    location.href = 'https://example.test/navigated';
  });
  await waitFor('six openings', () => home.opened().length >= 6);
  assert.deepEqual(
    home
      .opened()
      .map((target) => target.split('/').at(-1))
      .sort(),
    ['asked', 'command-policy.json', 'custom-themes.json', 'link', 'navigated', 'opened'],
  );
  assert.deepEqual(
    page
      .context()
      .pages()
      .map((open) => open.url()),
    ['http://tovrel.localhost/'],
  );
  assert.equal(home.read('custom-themes.json'), '[]\n');
});

test('the context menu answers by pointer or keys, and a dropped file tells its path at once', async (t) => {
  const desktop = await startDesktop(t);
  const { page, home } = desktop;
  const heard = await page.evaluateHandle(() => {
    const events: string[] = [];
    korvash.ui.onContextMenuAction(({ id, action }) => events.push(`${id} ${action}`));
    const zone = document.body.appendChild(document.createElement('div'));
    zone.className = 'terminal-host';
    zone.style.cssText = 'position: fixed; inset: 0 auto auto 0; width: 100px; height: 100px';
    zone.ondragover = (event) => event.preventDefault();
    zone.ondrop = ({ dataTransfer }) =>
      events.push(...[...dataTransfer!.files].map(korvash.system.getPathForFile));
    return events;
  });
  const show = async (id: string, canRename: boolean) => {
    await page.mouse.click(50, 50, { button: 'right' });
    await page.evaluate((request) => korvash.ui.showContextMenu(request), {
      id,
      canCopy: false,
      canPaste: true,
      canRename,
    });
    await page.getByRole('menu').waitFor();
  };
  await show('dismissed', false);
  assert.deepEqual(await page.getByRole('menuitem').allTextContents(), ['Copy', 'Paste']);
  await page.keyboard.press('Escape');
  await show('keys', true);
  await page.keyboard.press('ArrowDown');
  await desktop.screenshot('context-menu');
  await page.keyboard.press('Enter');
  await show('pointer', true);
  await page.getByRole('menuitem', { name: 'Rename' }).click();
  await page.waitForFunction((events) => events.length === 2, heard);

  const files = [join(home.path, 'a file'), home.userDataDir];
  writeFileSync(files[0]!, '');
  const session = await page.context().newCDPSession(page);
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', {
      type,
      x: 50,
      y: 50,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  }
  await page.waitForFunction((events) => events.length > 2, heard);
  assert.deepEqual(await heard.jsonValue(), ['keys paste', 'pointer rename', ...files]);
});

test('a window that attaches to a tab too late does not open it again', async (t) => {
  const { page } = await startDesktop(t);
  const listedIds = await page.evaluate(async (tab) => {
    await korvash.terminal.createTab(tab);
    await korvash.terminal.kill(tab.id);
    await korvash.terminal.createTab(tab);
    return (await korvash.terminal.list()).terminals.map(({ id }) => id);
  }, TAB);
  assert.ok(!listedIds.includes(TAB.id));
});
