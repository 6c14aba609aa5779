import assert from 'node:assert/strict';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { filePanelOf, showLayout } from './drivers/filesDriver.ts';
import { row, treeOf } from './drivers/layoutSketch.ts';
import { pointIn, workspaceOf } from './drivers/workspaceDriver.ts';

const ODD_NAMES = ['two words.txt', `it's "quoted".txt`, 'line\nbreak.txt', '配置 文件.conf', 'blank '];

function fill(directory: string, files: Record<string, string>): string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(directory, name)), { recursive: true });
    writeFileSync(join(directory, name), content);
  }
  return directory;
}

const read = (...path: string[]) => readFileSync(join(...path), 'utf8');

/** Two file panels: a local tab in the left one, an SSH tab in the right one. */
async function localAndRemote(t: TestContext, sftp?: string) {
  const server = await startSshServer({ unprivileged: true, sftp });
  t.after(() => server.close());
  const { host, port, password } = server;
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const entry = {
    id: 'web',
    name: 'web-01',
    host,
    port,
    username: 'alice',
    authMethod: 'password',
    password,
  } as const;
  const [localId, remoteId] = await page.evaluate(async (entry) => {
    await appStore.saveSshConnection(entry);
    return [appStore.terminalTabs[0].id, appStore.createSshTab(entry.id)!];
  }, entry);
  await showLayout(
    page,
    treeOf(row(['filesystem', 'filesystem2']), { filesystem: [localId], filesystem2: [remoteId] }),
  );
  const [local, remote] = [filePanelOf(page), filePanelOf(page, 'filesystem2')];
  const answer = (name: string) =>
    page.getByRole('alertdialog').getByRole('button', { name, exact: true }).last().click();
  return {
    server,
    desktop,
    page,
    local,
    remote,
    answer,
    here: join(desktop.home.path, 'work'),
    there: server.homeOf('alice'),
  };
}

test('files go between a local and an SSH tab, whatever their names', async (t) => {
  const { desktop, page, local, remote, answer, here, there } = await localAndRemote(t);
  fill(here, {
    ...Object.fromEntries(ODD_NAMES.map((name) => [name, name])),
    'conf.d/a.conf': 'a',
    blank: 'twin',
  });
  await local.open(here);
  await remote.open(there);

  for (const name of ODD_NAMES) await local.row(name).click({ modifiers: ['Control'] });
  await local.button('Copy').click();
  await local.says('Copied 5 item(s).');
  await remote.says('Clipboard: copy 5 item(s).');
  await remote.list.click();
  await page.keyboard.press('Control+v');
  for (const name of ODD_NAMES) await remote.row(name).waitFor();
  assert.deepEqual(
    ODD_NAMES.map((name) => read(there, name)),
    ODD_NAMES,
  );

  fill(here, { 'two words.txt': 'newer' });
  await remote.button('Paste').click();
  await page
    .getByText(/^web-01: \/\S+?5 conflicting item\(s\) exist in target: .* \.\.\.\. Choose/s)
    .waitFor();
  await answer('Cancel');
  await remote.button('Paste').click();
  await answer('Keep Both');
  await remote.row('two words (1).txt').waitFor();
  assert.deepEqual(
    [read(there, 'two words.txt'), read(there, 'two words (1).txt')],
    ['two words.txt', 'newer'],
  );
  await remote.button('Paste').click();
  await answer('Overwrite and Paste');
  await page.waitForFunction(() => Object.values(appStore.fileTransferTasks).at(2)?.status === 'success');
  assert.equal(read(there, 'two words.txt'), 'newer');
  await local.row('blank').click({ button: 'right' });
  assert.deepEqual(await seriousViolations(page), []);
  await desktop.screenshot('files-dark');
  await page.keyboard.press('Escape');

  await local.row('conf.d').click();
  await page.keyboard.press('Control+x');
  await remote.button('Paste').click();
  await local.row('conf.d').waitFor({ state: 'detached' });
  await remote.row('conf.d').waitFor();
  await remote.button('Cut').waitFor();
  assert.equal(read(there, 'conf.d/a.conf'), 'a');

  await workspaceOf(page).drag(remote.row('conf.d'), local.list, 0.5, 0.8);
  await local.row('conf.d').waitFor();
  await workspaceOf(page).drag(local.row('blank'), remote.list, 0.5, 0.8);
  await remote.row('blank').waitFor();

  for (const [panel, directory] of [
    [local, here],
    [remote, there],
  ] as const) {
    await panel.row('line\nbreak.txt').click();
    await page.keyboard.press('F2');
    await panel.enterName('blank');
    await panel.says('An entry named "blank" already exists.');
    await panel.button('Rename').click();
    await panel.composeName('xin', '新');
    await panel.enterName(`新 'name'`);
    await panel.says('Rename completed.');
    assert.equal(read(directory, `新 'name'`), 'line\nbreak.txt');

    await panel.row('blank ').click();
    await panel.row('conf.d').click({ modifiers: ['Control'] });
    await panel.button('Delete').click();
    await answer('Delete');
    await panel.says('Delete completed.');
    assert.deepEqual(
      ['blank ', 'conf.d', 'blank'].map((name) => existsSync(join(directory, name))),
      [false, false, true],
    );
  }
});

test('a remote file in a window of its own is saved once its host is open again in another tab', async (t) => {
  const { desktop, page, remote, there } = await localAndRemote(t);
  const path = join(there, 'motd');
  await page.waitForFunction(() => appStore.terminalTabs[1].runtimeState === 'ready');
  const closed = await page.evaluate(async (path) => {
    const { id } = appStore.terminalTabs.find(({ config }) => config.type === 'ssh')!;
    await korvash.filesystem.writeTextFile(id, path, 'one');
    return id;
  }, path);
  await remote.open(there);
  const window = await desktop.openWindow(() => remote.row('motd').dblclick());
  await window.getByRole('textbox', { name: 'motd' }).focus();
  await window.keyboard.type('more than ');
  const opened = await page.evaluate(async (id) => {
    await appStore.closeTab(id);
    return appStore.createSshTab('web', null, { startRuntime: true })!;
  }, closed);
  await window.waitForFunction((id) => appStore.getTerminalTab(id)?.runtimeState === 'ready', opened);
  await window.keyboard.press('Control+s');
  await window.getByText('File saved.').waitFor();
  assert.equal(read(path), 'more than one');
});

test('a link to a directory is entered as one, and one to a file is opened', async (t) => {
  const { desktop, page, local, remote, here, there } = await localAndRemote(t);
  for (const [panel, directory] of [
    [local, here],
    [remote, there],
  ] as const) {
    fill(directory, { 'releases/42/app.conf': 'port = 80' });
    symlinkSync('releases/42', join(directory, 'current'));
    symlinkSync('releases/42/app.conf', join(directory, 'active.conf'));
    await panel.open(directory);

    await panel.row('current').dblclick();
    await panel.row('app.conf').waitFor();
    assert.equal(await panel.pathInput.inputValue(), join(directory, 'current'));
    await panel.button('Open Parent Folder').click();
    await panel.row('current').click();
    await page.keyboard.press('Enter');
    await panel.row('app.conf').waitFor();
    await panel.button('Open Parent Folder').click();

    const window = await desktop.openWindow(() => panel.row('active.conf').dblclick());
    await window.getByRole('textbox', { name: 'active.conf' }).waitFor();
    await window.close();
  }

  chmodSync(join(there, 'releases/42'), 0);
  await remote.row('current').dblclick();
  await remote.says(/permission denied/i);
  chmodSync(join(there, 'releases/42'), 0o755);
});

test('a closed directory, a full disk, a cancel and a lost connection each say so, and lose nothing', async (t) => {
  // A limit on the size of files fails a write as a full disk does.
  const sftp = `/bin/sh -c "trap '' XFSZ; test -e full && ulimit -f 8; exec /usr/lib/openssh/sftp-server"`;
  const { server, page, local, remote, answer, here, there } = await localAndRemote(t, sftp);
  fill(here, { 'big.log': 'x'.repeat(100_000), 'huge.img': '' });
  truncateSync(join(here, 'huge.img'), 8 * 1024 ** 3);
  fill(there, { 'closed/secret': '', 'locked/kept': '' });
  chmodSync(join(there, 'closed'), 0);
  chmodSync(join(there, 'locked'), 0o555);
  await local.open(here);
  // The panel may have listed the home before the files were there.
  await remote.open(there);

  await remote.open(join(there, 'closed'));
  await remote.says(/permission denied/i);
  await remote.choose('locked', 'Delete');
  await answer('Delete');
  await page
    .getByRole('alertdialog')
    .getByText(/permission denied/i)
    .waitFor();
  await answer('Cancel');
  for (const name of ['closed', 'locked']) chmodSync(join(there, name), 0o755);

  await local.choose('huge.img', 'Cut');
  await remote.button('Paste').click();
  await remote.button('Cancel transfer').click();
  await remote.says('Cancelled');
  assert.ok(!readdirSync(there).some((name) => name.includes('huge')));

  await remote.button('Paste').click();
  await remote.root.getByText('Running', { exact: true }).waitFor();
  await page.setViewportSize({ width: 1720, height: 280 });
  await waitFor('the progress in a low panel', () =>
    remote.root.locator('.transfer-list').evaluate((list) => {
      const progress = list.querySelector('.transfer-row__foot')!.getBoundingClientRect();
      return progress.bottom <= list.getBoundingClientRect().bottom;
    }),
  );
  await page.setViewportSize({ width: 1720, height: 880 });
  fill(there, { full: '' });
  await server.crash();
  await remote.root.getByText('Failed', { exact: true }).waitFor();
  await remote.button('Refresh').click();
  await remote.root.locator('.kit-status-line[data-tone="danger"]').waitFor();

  await server.restart();
  await page.evaluate(() => appStore.reconnectTerminal(appStore.terminalTabs[1].id));
  await page.waitForFunction(() => appStore.terminalTabs[1].runtimeState === 'ready');
  await remote.root.locator('.kit-status-line[data-tone="danger"]').waitFor({ state: 'detached' });
  await remote.row('full').waitFor();
  await local.choose('big.log', 'Cut');
  await remote.button('Paste').click();
  await remote.root
    .locator('.transfer-row[data-status="error"]')
    .getByText('big.log', { exact: true })
    .waitFor();
  await remote.says('its disk may be full');
  assert.deepEqual(readdirSync(here), ['big.log', 'huge.img']);
  assert.ok(!existsSync(join(there, 'big.log')));
});

test('a long directory is sorted, filtered and walked by the keys, and takes a file of the desktop', async (t) => {
  const desktop = await startDesktop(t, { uiSettings: { themeId: 'tovrel-light' } });
  const { page } = desktop;
  const names = Array.from({ length: 3000 }, (_, index) => `file${index}.txt`);
  const here = fill(join(desktop.home.path, 'many'), {
    ...Object.fromEntries(names.map((name) => [name, ''])),
    '.env': '',
    'a dir /inner.zip': '',
    'secret/.key': '',
  });
  await showLayout(page, treeOf('filesystem'));
  const panel = filePanelOf(page);
  await panel.open(here);

  await panel.button('Modified Newest').click();
  await page.getByRole('menuitemradio', { name: 'Name A-Z' }).click();
  await panel.row('file2.txt').click();
  await panel.row('file4.txt').click({ modifiers: ['Shift'] });
  assert.deepEqual(await panel.selected(), ['file2.txt', 'file3.txt', 'file4.txt']);
  assert.ok((await panel.root.getByRole('option').count()) < 100);

  await page.keyboard.press('Control+f');
  await panel.root.getByPlaceholder('Filter current directory...').fill('FILE29');
  await page.keyboard.press('ArrowUp');
  await panel.root.getByText('111/111').waitFor();
  await panel.row('file2998.txt').click({ modifiers: ['Control'] });
  assert.deepEqual(await panel.selected(), ['file2998.txt', 'file2999.txt']);
  await page.setViewportSize({ width: 380, height: 520 });
  await page.locator('[data-toolbar="stacked"]').waitFor();
  assert.deepEqual(await seriousViolations(page), []);
  await desktop.screenshot('files-narrow');
  await panel.button('Close search').click();

  await panel.open(join(here, 'secret'));
  await panel.root.getByText('Nothing but hidden entries: 1').waitFor();
  await desktop.screenshot('files-hidden');
  await panel.open(here);
  await panel.button('Show more').click();
  await page.getByRole('menuitemcheckbox', { name: 'Show Hidden Files' }).click();
  await panel.list.press('Home');
  await panel.row('.env').waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await panel.row('inner.zip').dblclick();
  await panel.says('Preview is unavailable for this file type: inner.zip');

  await panel.button('Create File').click();
  await panel.enterName('a/b');
  await panel.says('Name cannot contain');
  await panel.enterName(' notes.txt ');
  await panel.says('File created.');
  assert.deepEqual(readdirSync(join(here, 'a dir ')), ['inner.zip', 'notes.txt']);

  const session = await page.context().newCDPSession(page);
  const drag = {
    ...(await pointIn(panel.list)),
    data: { items: [], files: [join(here, 'file7.txt')], dragOperationsMask: 1 },
  };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, ...drag });
  await panel.row('file7.txt').waitFor();
  // On a folder's row it goes into that folder.
  await panel.button('Create Directory').click();
  await panel.enterName('sub');
  const onFolder = { ...drag, ...(await pointIn(panel.row('sub'))) };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, ...onFolder });
  await waitFor('the copy', () => existsSync(join(here, 'a dir /sub/file7.txt')));
});

test('names that are not UTF-8 leave no row behind, and what is done to one is not done to a neighbour', async (t) => {
  const { page, local, remote, answer, here, there } = await localAndRemote(t);
  for (const [panel, directory] of [
    [local, here],
    [remote, there],
  ] as const) {
    const old = join(directory, 'old');
    fill(directory, { 'old/\ufffd\ufffd': 'precious', 'next/file': '' });
    // Letters in GBK, all of which look like the name above.
    for (let index = 0; index < 300; index++) {
      const letter = Buffer.from([0xb0 + Math.floor(index / 60), 0xc0 + (index % 60)]);
      writeFileSync(Buffer.concat([Buffer.from(`${old}/`), letter]), '');
    }
    await panel.open(old);
    assert.equal(await panel.row('\ufffd\ufffd').first().getAttribute('aria-setsize'), '301');
    await panel.row('\ufffd\ufffd').first().click();
    await page.keyboard.press('Delete');
    await answer('Delete');
    await panel.says(/Several entries look like/);
    await answer('Cancel');
    assert.equal(read(old, '\ufffd\ufffd'), 'precious');
    await panel.open(join(directory, 'next'));
    assert.deepEqual(await panel.list.getByRole('option').allTextContents(), ['file0 B']);
  }
});

test('a deletion that takes long lets the user go on in the window', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const here = fill(join(desktop.home.path, 'work'), { 'old.log': '' });
  await showLayout(page, treeOf('filesystem'));
  const panel = filePanelOf(page);
  await panel.open(here);
  const finish = await page.evaluateHandle(() => {
    const { deletePath } = korvash.filesystem;
    const { promise, resolve } = Promise.withResolvers<void>();
    korvash.filesystem.deletePath = (...path) => promise.then(() => deletePath(...path));
    return resolve;
  });
  await panel.choose('old.log', 'Delete');
  const question = page.getByRole('alertdialog');
  await question.getByRole('button', { name: 'Delete', exact: true }).click();
  await question.getByRole('button', { name: 'Continue in Background' }).click();
  await question.waitFor({ state: 'detached' });
  await panel.says('Deleting…');
  await finish.evaluate((resolve) => resolve());
  await panel.says('Delete completed.');
  assert.deepEqual(readdirSync(here), []);
});
