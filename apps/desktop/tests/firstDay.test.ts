/*
 * Drives the desktop through one long session against a local SSH server and a scripted model,
 * then restarts it and checks what survived. Later steps build on earlier ones: the profile added
 * first answers the chat, the saved connection supplies the remote tab, and that tab's id carries
 * on through the file, monitor, second-window and restart steps. Replies are queued on the model
 * before the step that makes it ask. After the restart, the token created on the first day opens a
 * gateway connection that reads back the tabs and the playbook.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { GatewayClient } from '@tovrel/testing/GatewayClient.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { managerOf } from './drivers/connectionsDriver.ts';
import { filePanelOf } from './drivers/filesDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { addModel, NO_MODELS, PROBE_REQUESTS } from './drivers/settingsDriver.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

test("a stranger's first day, by keyboard and pointer, is all there on the second", async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  // NO_MODELS comes after the spread, so it replaces any models in CHAT_SETTINGS and the profile
  // has to be added by hand below.
  const desktop = await startDesktop(t, { settings: { ...CHAT_SETTINGS, models: NO_MODELS } });
  const { page, model, home } = desktop;
  const { keyboard } = page;
  const [workspace, chat, manager] = [workspaceOf(page), chatOf(page), managerOf(page)];
  const press = (name: string) => workspace.button(name).click();
  const look = (name: string) => desktop.screenshot(`first-day-${name}`);
  // Finds a tab by its title but keeps its id, which still identifies the terminal after the tab
  // has moved to another window or the desktop has restarted.
  const shown = async (title: string) => {
    const tab = workspace.tabs('terminal').filter({ hasText: title });
    return new ShownTerminal(page, (await tab.getAttribute('data-layout-tab-id'))!);
  };
  await look('start');

  await press('Settings');
  await press('Model');
  await look('no-model');
  // One reply is queued for each probe request before the model is added, so that none of them
  // finds the queue empty.
  for (let request = 0; request < PROBE_REQUESTS; request++) model.expect('OK');
  await addModel(page, model);
  await page.getByText('Active', { exact: true }).waitFor();
  await press('New Profile');
  await look('model');
  await press('Back');

  // The first reply asks for a command and the second is the closing answer, so both must be
  // queued before the question is sent. The shell works out 40+2, so a line beginning with sum=42
  // can come only from the command's output, not from the echo of its text.
  model.expect([{ call: 'exec_command', args: { tabIdOrName: 'Local', command: 'echo sum=$((40+2))' } }]);
  model.expect('It is 42.');
  await chat.say('What is the sum?');
  await chat.button('Allow').click();
  await (await shown('Local')).shows(/^sum=42/m);
  await chat.transcript.getByText('It is 42.').waitFor();
  await look('asked');

  await manager.open();
  await manager.button('Add').click();
  const { host, port, password } = server;
  await manager.fill({ Name: 'web-01', Host: host, Port: String(port), User: 'alice', Password: password });
  await manager.save();
  await press('Back');
  await workspace.panels('terminal').getByRole('button', { name: 'New Tab' }).click();
  await page.getByRole('menuitem', { name: 'web-01' }).click();
  const remote = await shown('web-01');
  // A prompt ending in $ or # shows that the login is complete; keys typed earlier could be lost
  // or reach the wrong place.
  await remote.shows(/[$#] ?$/m);
  await keyboard.type('echo "I am $USER"\n');
  await remote.shows(/^I am alice/m);

  writeFileSync(join(home.path, 'site.conf'), 'listen 80;\n');
  // This is the server's side of the copy, read straight from disk later, so the check does not
  // depend on what the file panel shows.
  const copy = join(server.homeOf('alice'), 'site.conf');
  await press('Files · Open File Panel');
  const files = filePanelOf(
    page,
    (await workspace.panels('filesystem').getAttribute('data-layout-panel-id'))!,
  );
  await workspace.tabs('filesystem').filter({ hasText: 'Local' }).click();
  await files.choose('site.conf', 'Copy');
  await workspace.tab(remote.id, 'filesystem').click();
  // The local listing contains site.conf and the remote one does not yet, so the row's
  // disappearance shows that the panel has changed sides. Pasting earlier could act on the local
  // folder.
  await files.row('site.conf').waitFor({ state: 'detached' });
  await files.button('Paste').click();
  const editor = await desktop.openWindow(() => files.row('site.conf').dblclick());
  // The cursor goes to the very end, after the newline of "listen 80;", so the typed text becomes
  // a second line with no newline of its own.
  await editor.getByRole('textbox', { name: 'site.conf' }).press('Control+End');
  await editor.keyboard.type('gzip on;');
  await editor.keyboard.press('Control+s');
  await editor.getByText('File saved.').waitFor();
  await desktop.screenshot('first-day-editor', editor);
  await editor.close();
  assert.equal(readFileSync(copy, 'utf8'), 'listen 80;\ngzip on;');

  await press('Monitor · Open Resource Monitor');
  await workspace.tab(remote.id, 'monitor').click();
  await page.locator('[data-monitor-presentation]').waitFor();
  await look('monitor');

  const second = await desktop.openWindow(() =>
    workspace.drag(workspace.tab(remote.id), workspace.zone('detach')),
  );
  // Nothing is typed again here: the detached window has to show the output that the terminal
  // produced before it moved.
  await new ShownTerminal(second, remote.id).shows(/^I am alice/m);
  await desktop.screenshot('first-day-second-window', second);
  await page.bringToFront();

  await manager.open();
  await manager.section('Playbooks');
  await manager.button('Add').click();
  await manager.fill({ Name: 'greet' });
  await manager.button('Add step').click();
  await manager.fill({ Command: 'touch ~/greeted' }, manager.step(1));
  await manager.save();
  await look('playbook');
  await press('Back');
  model.expect([{ call: 'run_playbook', args: { name: 'greet' } }]).expect('Greeted.');
  await chat.say('Run the playbook greet.');
  await chat.button('Allow').waitFor();
  await look('run');
  await chat.button('Allow').click();
  await chat.transcript.getByText('Greeted.').waitFor();
  // The file is looked for in the desktop's own home, which shows that the step ran locally and
  // not on web-01.
  assert.ok(existsSync(join(home.path, 'greeted')));

  await press('Dashboard');
  await page.getByRole('table', { name: 'Fleet' }).getByRole('cell', { name: 'web-01' }).waitFor();
  await look('dashboard');
  await press('Settings');
  await press('Gateway');
  await page.getByRole('textbox', { name: 'Token name' }).fill('phone');
  await press('Create');
  const token = await page.getByRole('dialog').locator('pre').innerText();

  // The restart brings a new page, so the drivers are built again from desktop.page; those made
  // above belong to the old one. Only plain values such as remote.id and token carry over.
  await desktop.restart();
  const again = workspaceOf(desktop.page);
  await chatOf(desktop.page).transcript.getByText('Greeted.').waitFor();
  await again.tab(remote.id).click();
  await new ShownTerminal(desktop.page, remote.id).shows(/[$#] ?$/m);
  for (const kind of ['filesystem', 'monitor'] as const) await again.panels(kind).waitFor();
  await look('second-day');
  // The connection goes over loopback, but the forwarded header names an outside client, and the
  // token is sent as the bearer credential.
  const afar = { 'x-forwarded-for': '203.0.113.7', authorization: `Bearer ${token}` };
  const client = await GatewayClient.connect(`ws://127.0.0.1:${desktop.gatewayPort}/`, afar);
  await waitFor('both tabs', async () =>
    /Local.*web-01/.test(JSON.stringify(await client.call('terminal:list'))),
  );
  assert.match(JSON.stringify(await client.call('settings:get')), /"name":"greet"/);
});
