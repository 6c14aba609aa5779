/*
 * Drives the desktop app's connection manager through Playwright, from filling in a form to what
 * the app stores, runs and deletes. Each test starts an app of its own, wraps its page with
 * managerOf and then checks the result in the stored settings, on the page or on disk. Where the
 * agent takes part, the model's answers are queued with model.expect before the click or call that
 * makes the agent ask for them. A driver stays bound to the page it was made from, so a second
 * window or a restart needs a fresh look at the page.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import type { Page } from 'playwright-core';
import { managerOf } from './drivers/connectionsDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

/**
 * String.raw keeps the backslashes of the registry path as typed. PuTTY stores a space in a
 * session name as %20, so this session has to appear as "core switch" after the import.
 */
const PUTTY_EXPORT = String.raw`[HKEY_CURRENT_USER\Software\SimonTatham\PuTTY\Sessions\core%20switch]
"HostName"="10.0.0.1"
`;

const storedIn = (page: Page) => page.evaluate(() => korvash.settings.get());

test('a connection with a pasted key behind a jump host is saved, outlives a restart and opens', async (t) => {
  // One server plays both ends. The two users keep the hops apart in its log: bob logs in at the
  // jump host, alice at the target.
  const server = await startSshServer({ users: { alice: '/bin/bash', bob: '/bin/bash' } });
  t.after(() => server.close());
  const key = readFileSync(server.keyPath, 'utf8');
  const desktop = await startDesktop(t);
  const manager = managerOf(desktop.page);
  const { keyboard } = desktop.page;
  await manager.open();

  // This form is filled by keyboard alone. Enter on Add has to leave the focus in the Name field,
  // and each Tab has to reach the next field in order, or a value lands in the wrong one.
  await manager.button('Add').press('Enter');
  // From Name on: Host, Port, User, the login method, Password.
  for (const text of ['bastion', server.host, String(server.port), 'bob', '']) {
    await keyboard.type(text);
    await keyboard.press('Tab');
  }
  await keyboard.type(server.password);
  await keyboard.press('Enter');
  // The editor leaving the page shows that Enter submitted the form. The next entry needs this one
  // saved, since it picks it as its jump host by name.
  await manager.editor.waitFor({ state: 'detached' });

  await manager.button('Add').click();
  await manager.fill({ Name: 'web-01', Host: server.host, Port: String(server.port), User: 'alice' });
  await manager.choose('Authentication', 'Private Key');
  await manager.field('PrivateKey (Inline)').focus();
  // insertText delivers the key as one input without key presses, so the line breaks inside it do
  // not act as Enter.
  await keyboard.insertText(key);
  await manager.choose('Jump Host', 'bastion');
  await desktop.screenshot('connections-key');
  await manager.save();
  await desktop.page.getByText('SSH: web-01').first().waitFor();

  await desktop.restart();
  // The page is taken from desktop again, because manager and keyboard still belong to the one
  // from before the restart.
  const { page } = desktop;
  // The bastion was saved first and has index 0, so web-01 is at index 1. The key is compared
  // whole, line breaks included.
  assert.equal((await storedIn(page)).connections.ssh[1].privateKey, key);
  await page.getByRole('button', { name: 'New Tab', exact: true }).click();
  await page.getByRole('menuitem', { name: 'web-01' }).click();
  const id = await page.evaluate(() => appStore.activeTerminalId);
  const terminal = new ShownTerminal(page, id!);
  // Waits for a shell prompt, a $ or # at the end of a line, before anything is typed.
  await terminal.shows(/[$#] ?$/m);
  await terminal.run('echo "I am $USER"');
  await terminal.shows(/I am alice/);
  // The s flag lets the pattern span lines. It also fixes the order: bob's password login has to
  // come before alice's key login, as it does when the connection goes through the jump host.
  assert.match(server.log(), /Accepted password for bob.*Accepted publickey for alice/s);

  // The app is stopped before the search, so that files written on its way out are read too.
  await desktop.stop();
  for (const entry of readdirSync(desktop.home.userDataDir, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const content = readFileSync(join(entry.parentPath, entry.name));
    // One line from inside the key is searched for rather than the whole key. A file that stores
    // line breaks as escapes would not match the whole text, but would still match a single line.
    for (const secret of [server.password, key.split('\n')[3]])
      assert.ok(!content.includes(secret), entry.name);
  }
});

test('a playbook is written step by step, planned and run', async (t) => {
  const desktop = await startDesktop(t, { settings: { commandPolicyMode: 'smart' } });
  const { page, model } = desktop;
  const manager = managerOf(page);
  await manager.open();
  await manager.section('Playbooks');
  await manager.button('Add').click();
  await manager.fill({ Name: 'greet' });
  for (let added = 0; added < 3; added++) await manager.button('Add step').click();
  // Typed without a click, so the last "Add step" must have moved the focus to the command of step
  // 3.
  await page.keyboard.type('echo "hello $WHO" > ~/greeting');
  await manager.field(/^Env vars/, manager.step(3)).pressSequentially('WHO = world,');
  await manager.choose('Kind', 'wait', manager.step(2));
  // Typed character by character: the field passes through "0" and "0." and must not lose them on
  // the way to the number 0.05.
  await manager.field('Wait seconds').pressSequentially('0.05');
  // Steps are addressed by position, and each change shifts them. The list is empty step, wait,
  // command; deleting step 1 leaves wait, command; moving step 2 up gives command, wait.
  await manager.button('Delete', manager.step(1)).click();
  await manager.button('Move up', manager.step(2)).press('Enter');
  // The focus has to travel with the moved step, from the button of step 2 to that of step 1, so
  // that a keyboard user can go on from there.
  await manager.button('Move up', manager.step(1)).and(page.locator(':focus')).waitFor();
  assert.equal(await manager.field(/^Env vars/, manager.step(1)).inputValue(), 'WHO = world,');
  await manager.save();
  // Ids are dropped before comparing, as the test cannot know them. The trailing comma typed after
  // "WHO = world" must not produce a second variable.
  const [{ steps }] = (await storedIn(page)).automation.playbooks;
  assert.deepEqual(
    steps.map(({ id: _id, ...step }) => step),
    [
      { kind: 'command', command: 'echo "hello $WHO" > ~/greeting', env: { WHO: 'world' } },
      { kind: 'wait', command: '', waitSeconds: 0.05 },
    ],
  );

  // Gathers the tool results that the agent has sent back to the model so far. The text is JSON,
  // where quotes are escaped, so the search below uses a fragment of the command without quotes.
  const toolAnswers = () =>
    JSON.stringify(model.requests.flatMap(({ body }) => body.messages.filter(({ role }) => role === 'tool')));
  model.expect([{ call: 'run_playbook', args: { name: 'greet', dryRun: true } }]);
  model.expect('That is the plan.');
  await manager
    .row('greet')
    .getByRole('button', { name: /^Dry-run/ })
    .click();
  await waitFor('the plan', () => toolAnswers().includes('hello $WHO'));
  // Clicking a button inside a row must not also open that row's editor.
  assert.equal(await manager.editor.count(), 0);

  model.expect([{ call: 'run_playbook', args: { name: 'greet' } }]);
  model.expect('Done.');
  await page.evaluate(() => korvash.agent.startTask('run', 'Run the playbook greet.'));
  // Read without waiting, so startTask has to settle only once the playbook has run. "world" in
  // the file shows that the step's variable reached the shell.
  assert.equal(readFileSync(join(desktop.home.path, 'greeting'), 'utf8'), 'hello world\n');
  await manager.row('greet').getByText(/^✓ /).waitFor();
});

test('tasks that are run at once each ask for approval in a chat that the history opens', async (t) => {
  const scheduledTasks = ['one', 'two'].map((id) => ({
    ...{ id, name: `task ${id}`, cron: '0 2 * * *', enabled: true },
    command: `touch ~/${id}`,
  }));
  const desktop = await startDesktop(t, {
    settings: { commandPolicyMode: 'standard', automation: { scheduledTasks } },
  });
  const { page, model } = desktop;
  const manager = managerOf(page);
  await manager.open();
  await manager.section('Scheduled Tasks');
  for (const [index, { id, name }] of scheduledTasks.entries()) {
    model.expect([{ call: 'manage_scheduled_task', args: { action: 'runNow', id } }]);
    // Only one tool call is queued per task, so the second click of the double click must not
    // start another run.
    await manager.row(name).getByRole('button', { name: 'Run now' }).dblclick();
    await page.locator('.toast').getByText(name).waitFor();
    // Waits until this task's request has arrived before queueing the next call; otherwise a task
    // could be handed the other one's answer.
    await waitFor('the request', () => model.requests.length > index);
  }
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  // One way to a waiting chat for each task, in the order of scheduledTasks: task one through its
  // toast, task two through the history.
  const ways = [
    () =>
      page.locator('.toast', { hasText: 'task one' }).getByRole('button', { name: 'Open its chat' }).click(),
    async () => {
      await page.getByRole('button', { name: 'Chat History', exact: true }).click();
      const entry = page.locator('.chat-history__entry', { hasText: 'task two' });
      await entry.getByRole('img', { name: 'Waits for you' }).waitFor();
      await entry.click();
    },
  ];
  for (const [index, { id }] of scheduledTasks.entries()) {
    // Queued before the approval, because the agent turns to the model again once the allowed
    // command has run.
    model.expect('Done.');
    await ways[index]!();
    await page.locator('.panel-tab[data-active]').getByTitle('waits for you').waitFor();
    await page.getByRole('alert').getByRole('button', { name: 'Allow' }).click();
    await waitFor('the run', () => existsSync(join(desktop.home.path, id)));
  }

  await page.evaluate(async () => {
    for (const { id } of appStore.settings!.models.profiles) await appStore.deleteProfile(id);
  });
  await manager.open();
  await manager.section('Scheduled Tasks');
  await manager.row('task one').getByRole('button', { name: 'Run now' }).click();
  await page.locator('.toast').getByText('The agent has no model yet.').waitFor();
});

test('two windows and the agent change one list, and a half-filled form outlives all of it', async (t) => {
  const scripts = ['a', 'b'].map((id) => ({ id, name: id, command: 'true' }));
  const desktop = await startDesktop(t, { settings: { automation: { scripts } } });
  const { page, model } = desktop;
  const secondPage = await desktop.openWindow();
  const [first, second] = [managerOf(page), managerOf(secondPage)];
  await first.open();
  await secondPage.evaluate(() => appStore.openConnections());
  // Each window is left with an unsaved draft of a different script.
  for (const [manager, name] of [
    [first, 'a'],
    [second, 'b'],
  ] as const) {
    await manager.section('Scripts');
    await manager.row(name).click();
    await manager.fill({ 'Command(s)': `echo ${name}` });
  }

  model.expect([{ call: 'manage_script', args: { action: 'create', name: 'c', command: 'echo c' } }]);
  // The agent changes the description of script a while the first window holds a draft of its
  // command.
  model.expect([{ call: 'manage_script', args: { action: 'update', id: 'a', description: 'by the agent' } }]);
  model.expect('Done.');
  await page.evaluate(() => korvash.agent.startTask('edit', 'Change the scripts.'));
  await first.row('c').waitFor();
  await page.getByRole('button', { name: 'Back' }).click();
  await first.open();
  assert.equal(await first.field('Command(s)').inputValue(), 'echo a');

  // Both drafts began before the agent's changes. A save may therefore write only what its form
  // changed: a keeps the agent's description next to the new command, and c must survive both
  // saves.
  await Promise.all([first.save(), second.save()]);
  assert.deepEqual(
    (await storedIn(page)).automation.scripts.map(({ command, description }) => [command, description]),
    [
      ['echo a', 'by the agent'],
      ['echo b', undefined],
      ['echo c', undefined],
    ],
  );

  await first.button('Add').click();
  await first.fill({ Name: 'd' });
  await first.save();
  await secondPage.evaluate(() => dispatchEvent(new Event('focus')));
  await second.row('d').waitFor();
});

test('of two windows that save at the very same moments, neither loses an entry', async (t) => {
  const desktop = await startDesktop(t);
  const windows = [desktop.page, await desktop.openWindow()];
  // Each window saves its 8 groups in turn while the other does the same. The window's index is
  // part of the id, so no two ids meet, and a save built on an outdated list would leave fewer
  // than 2 × 8 = 16.
  await Promise.all(
    windows.map((page, window) =>
      page.evaluate(async (window) => {
        for (let count = 0; count < 8; count++)
          await appStore.saveGroup({ id: `${window}-${count}`, name: '' });
      }, window),
    ),
  );
  assert.equal((await storedIn(desktop.page)).automation.groups.length, 16);
});

test('of 2,000 entries those in sight are drawn; the place and the draft outlive closing and a failed save', async (t) => {
  const ssh = Array.from({ length: 2000 }, (_, index) => ({
    id: `ssh-${index}`,
    name: `host-${index}`,
    host: '10.0.0.1',
    port: 22,
    username: 'ops',
    authMethod: 'password' as const,
  }));
  const desktop = await startDesktop(t, { settings: { connections: { ssh } } });
  const { page } = desktop;
  const manager = managerOf(page);
  const rows = manager.view.locator('.kit-row');
  assert.equal(await rows.count(), 0);
  await manager.open();
  // The wheel acts on whatever is under the pointer, so the pointer is put over the list first.
  // 1500 × 28 = 42,000 pixels, at 28 a row, bring host-1505 into view.
  await manager.row('host-0').hover();
  await page.mouse.wheel(0, 1500 * 28);
  await manager.row('host-1505').getByRole('button').first().press('Enter');
  assert.ok((await rows.count()) < 60);
  await page.keyboard.press('End');
  await page.keyboard.type('-b');
  const jumpHost = manager.editor.getByRole('combobox', { name: 'Jump Host' });
  await jumpHost.press('Enter');
  await page.keyboard.type('host-1999');
  await page.keyboard.press('Enter');
  assert.equal(await jumpHost.getAttribute('title'), 'host-1999');

  await page.evaluate(() => {
    const { set } = korvash.settings;
    // Fails just once: patches without connections pass through, while the first one with them
    // puts the original function back and rejects. The second save below therefore succeeds.
    korvash.settings.set = (patch, basis) => {
      if (!patch.connections) return set(patch, basis);
      korvash.settings.set = set;
      return Promise.reject(new Error('The disk is full.'));
    };
  });
  await manager.button('Save').click();
  await page.getByText('The disk is full.').waitFor();
  await manager.button('Save').and(page.locator(':focus')).waitFor();
  await desktop.screenshot('connections-failed');
  await page.getByRole('button', { name: 'Back' }).click();
  await manager.open();
  // Found without scrolling, so the list kept its place. The row still has its old name because
  // the save failed.
  await manager.row('host-1505').waitFor();
  // Nothing is typed again; the new name "host-1505-b" has to come from the kept draft.
  await manager.save();
  await manager.row('host-1505-b').waitFor();
});

test('a PuTTY export is imported once, and an entry is deleted only after the question', async (t) => {
  const { page } = await startDesktop(t);
  const manager = managerOf(page);
  await manager.open();
  // The registry editor exports .reg files as UTF-16 LE with a byte order mark, so the sample is
  // encoded the same way.
  const sessions = Buffer.from(`\ufeff${PUTTY_EXPORT}`, 'utf16le');
  for (const toast of ['Imported 1 SSH connection(s).', 'No new SSH sessions found in the file.']) {
    // The wait begins before the click, or the chooser could open unnoticed.
    const chooser = page.waitForEvent('filechooser');
    await manager.button('Import PuTTY sessions (.reg)').click();
    await (await chooser).setFiles({ name: 'sessions.reg', mimeType: 'text/plain', buffer: sessions });
    await page.getByText(toast).waitFor();
  }

  await manager.row('core switch').click();
  // The second round finds the entry still there, which shows that Cancel deleted nothing.
  for (const answer of ['Cancel', 'Delete']) {
    await manager.button('Delete').click();
    await page.getByRole('alertdialog').getByText('core switch').waitFor();
    await manager.button(answer, page.getByRole('alertdialog')).last().click();
  }
  await page.getByText('SSH: core switch').waitFor();
  await manager.view.getByText('No SSH connections yet.').waitFor();
});
