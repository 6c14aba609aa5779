/*
 * Drives a desktop window with three SSH hosts to check that a panel stays on the machine chosen
 * for it, and that keys pressed after a machine has gone do not act on the one shown next. Both
 * tests build on `startThreeHosts`, whose `servers`, `homes` and `terminals` share the order of
 * `HOSTS`, so index 1 means db-01 throughout. Keys pass through the virtual display and reach
 * whatever holds the focus, while `page.evaluate` changes the store without touching the focus.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { filePanelOf, showLayout } from './drivers/filesDriver.ts';
import { row, treeOf } from './drivers/layoutSketch.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

await requireDisplay();

const HOSTS = ['web-01', 'db-01', 'box-01'] as const;

/** Three hosts in one window, each with a report of its own at home. Keys and clicks come from the display. */
async function startThreeHosts(t: TestContext) {
  const servers = await Promise.all(HOSTS.map(() => startSshServer({ unprivileged: true })));
  // Registered before the desktop starts, so the servers are closed even when that start fails.
  for (const server of servers) t.after(() => server.close());
  const desktop = await startDesktop(t, { display: true });
  const { page, display } = desktop;
  const terminals: ShownTerminal[] = [];
  // One after the other, because the position in `terminals` has to match that in `servers`; the
  // connection must be saved before a terminal can be opened by its name.
  for (const [index, name] of HOSTS.entries()) {
    const { host, port, password } = servers[index];
    const entry = {
      id: name,
      name,
      host,
      port,
      username: 'alice',
      authMethod: 'password',
      password,
    } as const;
    await page.evaluate((entry) => appStore.saveSshConnection(entry), entry);
    terminals.push(await ShownTerminal.open(page, name));
  }
  // Four homes for three hosts: `homes[3]` is the desktop's own. The report in a home holds the
  // path of that home.
  const homes = [...servers.map((server) => server.homeOf('alice')), desktop.home.path];
  for (const home of homes) writeFileSync(join(home, 'report.txt'), home);
  await showLayout(page, treeOf(row(['chat', 'terminal', 'filesystem', 'monitor'], [25, 30, 25, 20])));
  const workspace = workspaceOf(page);
  // A terminal has a tab in several panels, so the kind of panel is needed to find the right one.
  const choose = (kind: 'terminal' | 'filesystem' | 'monitor', index: number) =>
    workspace.tab(terminals[index].id, kind).locator('.panel-tab__label').click();
  return {
    page,
    servers,
    homes,
    terminals,
    workspace,
    choose,
    files: filePanelOf(page),
    press: (...keys: string[]) => display.xdotool('key', '--delay', 20, ...keys),
    type: (text: string) => display.xdotool('type', '--delay', 20, text),
  };
}

test('panels keep their machines while chats, panels and a third host come and go', async (t) => {
  const { page, servers, homes, terminals, workspace, choose, files, press, type } = await startThreeHosts(t);
  const [web, db, box] = terminals;
  // Three panels on three different machines, so that a panel which follows another one shows up
  // in the comparison below.
  await choose('monitor', 2);
  await choose('filesystem', 0);
  await files.open(homes[0]);
  // This selection has to last through the whole test: the Delete near the end acts on it.
  await files.row('report.txt').click();
  await choose('terminal', 1);
  const shown = () =>
    page.evaluate(() =>
      ['terminal', 'filesystem', 'monitor'].map((id) => appStore.layout.getPanelActiveTabId(id)),
    );
  // The order matters: the list panel must exist before it is removed, and box-01 must be seen as
  // exited before it is restarted and as ready at the end. The eight positions are also the
  // numbers typed below.
  const disturbances = [
    () => workspace.button('New session').click(),
    () => page.evaluate(() => appStore.layout.ensurePrimaryPanelForKind('listPanel')),
    () => page.evaluate(() => appStore.layout.removePanel(appStore.layout.getPrimaryPanelId('listPanel')!)),
    () => servers[2].crash(),
    () => page.waitForFunction((id) => appStore.getTerminalTab(id)?.runtimeState === 'exited', box.id),
    () => servers[2].restart(),
    () => page.evaluate((id) => appStore.reconnectTerminal(id), box.id),
    () => page.waitForFunction((id) => appStore.getTerminalTab(id)?.runtimeState === 'ready', box.id),
  ];
  // Without a line end the command stays open at the prompt of db-01 while the disturbances run.
  await db.view.click();
  await type('echo ');
  for (const [index, disturb] of disturbances.entries()) {
    await disturb();
    // The source of the disturbance serves as the message, so a failure tells which step moved a
    // panel.
    assert.deepEqual(await shown(), [db.id, web.id, box.id], String(disturb));
    // A step such as the click on "New session" may take the focus, so the terminal gets it back
    // before the next number.
    await db.view.click();
    await type(`${index} `);
  }
  // Completes `echo 0 1 2 3 4 5 6 7 >typed`. A number lost or sent to another machine would be
  // missing from the file in the home of db-01.
  await type('>typed\n');
  const typed = await waitFor('the line', () => existsSync(join(homes[1], 'typed')) && 'there');
  assert.equal(typed, 'there');
  assert.equal(readFileSync(join(homes[1], 'typed'), 'utf8'), '0 1 2 3 4 5 6 7\n');

  // Focused without a click on a row, so the selection made at the start is what Delete applies
  // to.
  await files.list.focus();
  await press('Delete');
  const question = page.getByRole('alertdialog');
  await question.getByText(`web-01: ${homes[0]}`).waitFor();
  await question.getByRole('button', { name: 'Cancel' }).last().click();
});

test('the machine that takes the place of one that has gone is given no key and no selection', async (t) => {
  const { page, homes, terminals, choose, files, press } = await startThreeHosts(t);
  const [web, db, box] = terminals;
  // Both machines get a selected report, db-01 first, so it has an old selection when it comes to
  // the front again.
  await choose('filesystem', 1);
  await files.open(homes[1]);
  await files.row('report.txt').click();
  await choose('filesystem', 0);
  await files.open(homes[0]);
  await files.row('report.txt').click();
  // Gives the later ctrl+v something to paste.
  await press('ctrl+c');
  await files.says('Copied 1 item(s).');
  await page.evaluate((id) => appStore.closeTab(id), web.id);
  await files.root.locator(`[data-layout-tab-id="${db.id}"][data-active]`).waitFor();
  // Pressed without a click in between, as by somebody who still believes web-01 is shown. Neither
  // a question nor a selection may come of it.
  await press('Delete', 'ctrl+v', 'Delete');
  assert.deepEqual(await files.selected(), []);
  assert.equal(await page.getByRole('alertdialog').count(), 0);
  // The counterpart: after a click on the new machine the same key does ask, and names db-01.
  await files.row('report.txt').click();
  await press('Delete');
  await page.getByRole('alertdialog').getByText(`db-01: ${homes[1]}`).waitFor();

  // What has the keys by then gives them back to nobody.
  await page.evaluate((id) => appStore.closeTab(id), db.id);
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  // Would select a row if the list had got the focus back when the question went away.
  await press('Down');
  assert.deepEqual(await files.selected(), []);
  await choose('filesystem', 2);
  // The same with an open menu in place of a question.
  await files.row('report.txt').click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await page.evaluate((id) => appStore.closeTab(id), box.id);
  // The tabs of the three hosts are closed by now; the desktop's own home has a report as well, so
  // there is still a row to wait for.
  await files.row('report.txt').waitFor();
  await press('Escape', 'Down');
  assert.deepEqual(await files.selected(), []);
});
