/*
 * Drives a whole FilePanelModel against a mocked korvash.filesystem and checks what its user would
 * see: path, rows, selection, messages and clipboard. openPanel brings tab "one" to a listed /home
 * and hands out the model's parts, the list mock and end, which plays the last event of a
 * transfer. The tests then hold answers back, refuse them or switch tabs in between, since much of
 * the panel's work is about answers that arrive late. The order of steps matters: a mocked answer
 * has to be set before the call it is for, and settled() lets pending promises run before the
 * state is read.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { DirectoryListing } from '@tovrel/shared/terminals/files.ts';
import type { FileTransferTaskSnapshot } from '@tovrel/shared/terminals/fileTransfers.ts';
import type { TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { listedTab, standInPage } from '../../../tests/drivers/standInWindow.ts';
import { toastStore } from '../../shell/state/toastStore.ts';
import { FilePanelModel } from './FilePanelModel.ts';

/**
 * Plain files of size 1, so listing('/srv', ['a']) holds the single entry /srv/a. Tests that need
 * a link override the flag on a copy of an entry.
 */
function listing(path: string, names = ['a', 'b', 'c']): DirectoryListing {
  const entries = names.map((name) => ({
    name,
    path: `${path}/${name}`,
    isDirectory: false,
    isSymbolicLink: false,
    size: 1,
  }));
  return { path, entries };
}

/** A panel whose tab "one" shows /home. */
async function openPanel(t: TestContext) {
  const { host, started } = standInPage(t);
  const store = await started();
  store.reconcileTerminalTabs({ terminals: [listedTab('one'), listedTab('two')] });
  // Asked without a path, the mock answers for /home, which thus plays the default directory. A
  // given path is echoed back, so a, b and c seem to lie wherever a test navigates.
  const list = t.mock.method(korvash.filesystem, 'list', async (_tabId: string, path = '/home') =>
    listing(path),
  );
  const [one, two] = ['one', 'two'].map((id) => store.getTerminalTab(id)!);
  const model = new FilePanelModel(store, one);
  const close = model.start();
  // Stops the panel's listeners and reactions even when an assertion throws. A test may also call
  // close earlier itself.
  t.after(close);
  model.showTab(one);
  await settled();
  // Plays a transfer's last event. The defaults describe a move within tab "one" that has just
  // succeeded, and the fields of a test override them.
  const end = async (fields: Partial<FileTransferTaskSnapshot>) => {
    const task = {
      id: crypto.randomUUID(),
      status: 'success',
      mode: 'move',
      sourceTerminalId: 'one',
      targetTerminalId: 'one',
      updatedAt: Date.now(),
      ...fields,
    };
    host.push('filesystem:transferTaskUpdated', task as FileTransferTaskSnapshot);
    await settled();
    // Reloads are scheduled rather than run at once, so the mocked clock has to move before a new
    // listing can be asked for. The wait before it lets the event be handled, the one after it
    // lets the answer arrive.
    t.mock.timers.tick(260);
    await settled();
  };
  // The spread copies the model's fields, which stay the same objects, but not the methods of its
  // class. That is why showTab is called on model itself.
  return { ...model, model, two, list, end, close };
}

test('only the newest listing of a tab counts, and a failed one keeps what was shown', async (t) => {
  const { browser, list } = await openPanel(t);
  const slow = Promise.withResolvers<DirectoryListing>();
  // Holds for the next call alone, so the request for /slow has to go out before the refusal for
  // /closed is set up.
  list.mock.mockImplementationOnce(() => slow.promise);
  browser.navigateDirectory('/slow');
  list.mock.mockImplementationOnce(() => Promise.reject(new Error('Permission denied')));
  browser.navigateDirectory('/closed');
  await settled();
  // The older request succeeds after the newer one has failed. Taking its answer would move the
  // user to /slow and wipe the message about /closed.
  slow.resolve(listing('/slow'));
  await settled();
  assert.deepEqual(
    [browser.currentPath, browser.state.errorMessage, browser.isBusy],
    ['/home', 'Permission denied', false],
  );
});

test('a new tab is listed once the host knows it', async (t) => {
  const { model, list } = await openPanel(t);
  const { store } = model;
  const id = store.createLocalTab();
  model.showTab(store.getTerminalTab(id)!);
  // The tab exists in the store, but the host has not reported it yet, so showTab returns before
  // it lists anything.
  assert.ok(!list.mock.calls.some((call) => call.arguments[0] === id));
  store.reconcileTerminalTabs({ terminals: [listedTab(id, { monitorIdentity: 'local' })] });
  // Fetched from the store again, so that the panel gets the tab as it is after the host's report.
  // The call is made before showTab returns, hence no wait before the assertion.
  model.showTab(store.getTerminalTab(id)!);
  assert.equal(list.mock.calls.at(-1)?.arguments[0], id);
});

test('a tab that nobody chose begins without a selection and a half-typed path', async (t) => {
  const { model, browser, two } = await openPanel(t);
  const one = browser.tab;
  for (const isChosen of [true, false]) {
    model.showTab(one);
    await settled();
    browser.select(browser.filteredEntries[0]);
    browser.setPathInput('/etc');
    model.showTab(two);
    // Coming back by choice keeps the selection of /home/a and the typed /etc. With isChosen false
    // both are dropped, and the path field shows the listed /home again.
    model.showTab(one, isChosen);
    const { selectedPaths, pathInput } = browser.state;
    assert.deepEqual([selectedPaths, pathInput], isChosen ? [['/home/a'], '/etc'] : [[], '/home']);
  }
});

test('a directory is listed anew over each connection, whatever was said while there was none', async (t) => {
  const { model, browser, list } = await openPanel(t);
  const show = async (runtimeState: 'ready' | 'exited' | 'initializing') => {
    model.store.reconcileTerminalTabs({ terminals: [listedTab('one', { type: 'ssh', runtimeState })] });
    model.showTab(model.store.getTerminalTab('one')!);
    await settled();
  };
  await show('ready');
  browser.navigateDirectory('/etc');
  await settled();
  browser.setPathInput('/etc/ss');
  const refresh = async () => {
    browser.navigateDirectory(browser.currentPath);
    await settled();
  };
  // Meant for the refresh below: showing an exited tab makes no request, so this refusal is still
  // unused when the refresh asks.
  list.mock.mockImplementationOnce(() => Promise.reject(new Error('one is disconnected')));
  await show('exited');
  await refresh();
  assert.equal(browser.state.errorMessage, 'one is disconnected');
  // Typed once more, because the refresh went through navigateDirectory, which passes no typed
  // text along to the listing.
  browser.setPathInput('/etc/ss');
  const { length } = list.mock.calls;
  // The change of runtimeState expires the old listing, but an initializing tab is not listed yet.
  // So the two steps make one request, for /etc and not for the default directory.
  for (const state of ['initializing', 'ready'] as const) await show(state);
  assert.deepEqual(
    list.mock.calls.slice(length).map((call) => call.arguments),
    [['one', '/etc']],
  );
  const { errorMessage, pathInput } = browser.state;
  // The new listing clears the message from the time without a connection, while showTab hands the
  // half-typed path on and so preserves it.
  assert.deepEqual([errorMessage, pathInput], [null, '/etc/ss']);
});

test('what was listed for a tab goes with the tab, also when the answer comes later', async (t) => {
  const { model, two, list } = await openPanel(t);
  const { store, listings } = model;
  const late = Promise.withResolvers<DirectoryListing>();
  list.mock.mockImplementationOnce(() => late.promise);
  model.showTab(two);
  assert.ok(listings.stateOf('two').loading);
  // Tab "two" is gone from the host's list while its listing is still under way. The panel forgets
  // its state, and the late answer must not bring it back. Tab "one" keeps its runtimeState and
  // therefore its listing.
  store.reconcileTerminalTabs({ terminals: [listedTab('one', {})] });
  late.resolve(listing('/late'));
  await settled();
  assert.deepEqual(
    ['one', 'two'].map((id) => listings.stateOf(id).hasBootstrapped),
    [true, false],
  );
});

test('a link whose target is told late does not call the user back', async (t) => {
  const { browser, actions } = await openPanel(t);
  const answer = Promise.withResolvers<never>();
  t.mock.method(korvash.filesystem, 'readFileBase64', () => answer.promise);
  const opening = actions.open({ ...browser.filteredEntries[0], isSymbolicLink: true });
  // The user leaves /home while open still waits to learn where the link leads. open compares the
  // current path with the one it began in and gives up when they differ.
  browser.navigateDirectory('/srv');
  await settled();
  // This wording is how a read tells that the link leads to a directory. Without the change of
  // path, open would now list /home/a.
  answer.reject(new Error('Path is a directory: /home/a'));
  await opening;
  assert.equal(browser.currentPath, '/srv');
});

test('a deletion takes what its question named, on the tab where it was confirmed', async (t) => {
  const { model, browser, actions, listings, list, two } = await openPanel(t);
  // The entry a is reported missing and b is deleted. As the listing below holds only c, a counts
  // as done and the whole deletion succeeds.
  const deletePath = t.mock.method(korvash.filesystem, 'deletePath', async (_tabId: string, path: string) => {
    if (path === '/home/a') throw new Error('No such file');
  });
  list.mock.mockImplementation(async () => listing('/home', ['c']));
  actions.askToDelete(browser.filteredEntries.slice(0, 2));
  // The filter moves the selection to c after the question was asked. The entries to delete were
  // fixed by then, so a and b are still the ones that go.
  browser.setFilter('c');
  const deleting = actions.confirmDeletion();
  // Switching tabs closes the question while the deletion runs on. It took the id of "one" when it
  // began, so the calls and the final message stay with that tab and "two" shows nothing.
  model.showTab(two);
  await deleting;
  assert.deepEqual(
    deletePath.mock.calls.map((call) => call.arguments.slice(0, 2).join()),
    ['one,/home/a', 'one,/home/b'],
  );
  assert.deepEqual(
    [listings.stateOf('one').statusMessage, browser.state.statusMessage],
    ['Delete completed.', null],
  );
});

test('an entry that is called missing but still listed was not deleted', async (t) => {
  const { browser, actions } = await openPanel(t);
  t.mock.method(korvash.filesystem, 'deletePath', () => Promise.reject(new Error('No such file')));
  // Both b and c are reported missing, but the mock still lists them. deleteEntries finds b in the
  // fresh listing and throws its failure, so the question stays open with that text.
  actions.askToDelete(browser.filteredEntries.slice(1));
  await actions.confirmDeletion();
  assert.equal(actions.deletion?.failure, 'No such file');
});

test('the end of a transfer neither moves the user nor empties a newer clipboard', async (t) => {
  const { store, browser, transfers, list, end } = await openPanel(t);
  transfers.setClipboardFromEntries(browser.filteredEntries.slice(0, 1), 'move');
  // Dated a minute back, before the clipboard was filled, so it must not empty it although the
  // path is the same. The next one is recent but concerns directories that are not shown. The
  // count stays at the one listing made when the panel opened.
  await end({ sourcePaths: ['/home/a'], targetDirPath: '/home', updatedAt: Date.now() - 60_000 });
  await end({ sourcePaths: ['/old/x'], targetDirPath: '/elsewhere' });
  assert.equal(list.mock.callCount(), 1);
  assert.ok(store.fileSystemClipboard);

  browser.navigateDirectory('/srv');
  await settled();
  // This move ends after the clipboard was filled and has its path as source, so the clipboard is
  // emptied. The third listing is the reload of /srv, after the first one and the navigation.
  await end({ sourcePaths: ['/home/a'], targetDirPath: '/srv' });
  assert.deepEqual(
    [list.mock.callCount(), browser.currentPath, store.fileSystemClipboard],
    [3, '/srv', null],
  );
});

test('a paste into a tab whose first listing has failed shows where that was', async (t) => {
  const { model, browser, two, list, end } = await openPanel(t);
  list.mock.mockImplementationOnce(() => Promise.reject(new Error('The server did not answer')));
  model.showTab(two);
  await settled();
  // The tab has no listed path yet, and the transfer names its target as "." alone. The mock would
  // echo a "." back, so /home in both fields shows that the directory was not asked for under that
  // name.
  await end({ targetTerminalId: 'two', targetDirPath: '.' });
  assert.deepEqual([browser.currentPath, browser.state.pathInput], ['/home', '/home']);
});

test('what was copied from a tab that is closed is not pasted', async (t) => {
  const { store, browser, transfers, two } = await openPanel(t);
  const start = t.mock.method(korvash.filesystem, 'startTransfer');
  store.setFileSystemClipboard({ sourceTerminalId: two.id, sourcePaths: ['/home/a'], itemNames: ['a'] });
  // Closes "two" after its entry was copied. The paste then has no source: it reports this on
  // "one", empties the clipboard and starts nothing.
  store.reconcileTerminalTabs({ terminals: [listedTab('one')] });
  transfers.handlePasteClipboard();
  assert.match(browser.state.errorMessage ?? '', /is closed/);
  assert.deepEqual(
    [transfers.pendingPaste, store.fileSystemClipboard, start.mock.callCount()],
    [null, null, 0],
  );
});

test('the end of a transfer says what was left out', async (t) => {
  const { browser, end } = await openPanel(t);
  const places = { sourcePaths: ['/x/d'], targetDirPath: '/srv' };
  // The target /srv is not the directory on display, yet the tab still gets the message, with the
  // notice added after the count.
  await end({ ...places, mode: 'copy', transferredFiles: 2, notice: 'Left out a link.' });
  assert.equal(browser.state.statusMessage, '2 item(s) copied. Left out a link.');
});

test('what a transfer did before it failed is shown beside its message, and a half-typed path stays', async (t) => {
  const { browser, list, end } = await openPanel(t);
  list.mock.mockImplementation(async () => listing('/home', ['a', 'b', 'c', 'new']));
  browser.setPathInput('/var/lo');
  // A failed transfer may have written some files, so /home is read again and shows the fourth
  // row. That reload must neither clear the transfer's message nor replace the typed path.
  await end({ status: 'error', errorMessage: 'Disk full.', sourcePaths: ['/x/new'], targetDirPath: '/home' });
  assert.deepEqual(
    [browser.filteredEntries.length, browser.state.errorMessage, browser.state.pathInput],
    [4, 'Disk full.', '/var/lo'],
  );
  // Now the reload fails as well. The transfer's own message has to win, since it tells the cause.
  list.mock.mockImplementation(() => Promise.reject(new Error('No session.')));
  await end({
    status: 'error',
    errorMessage: 'Connection lost.',
    sourcePaths: ['/x'],
    targetDirPath: '/home',
  });
  assert.equal(browser.state.errorMessage, 'Connection lost.');
});

test('a transfer that fails after its panel was closed has a notice that stays', async (t) => {
  const { store, transfers, end, close } = await openPanel(t);
  const task = { id: 'upload', itemNames: ['dump.sql', 'site'], targetDirPath: '/srv', sourcePaths: ['/x'] };
  t.mock.method(korvash.filesystem, 'startTransfer', async () => ({
    ...task,
    status: 'queued',
    updatedAt: 1,
  }));
  store.setFileSystemClipboard({ sourceTerminalId: 'two', sourcePaths: ['/x'], itemNames: ['dump.sql'] });
  transfers.handlePasteClipboard();
  // Lets the answer of startTransfer arrive, so that the panel knows the task by its id before it
  // is closed.
  await settled();
  close();
  // The id "upload" replaces the random one in end and ties the failure to the transfer begun
  // above. With the panel stopped, the message goes to a toast, which is still there after an hour
  // on the mocked clock. Its "+1" stands for the second of the task's two names.
  await end({ ...task, status: 'error', errorMessage: 'one is disconnected' });
  t.mock.timers.tick(3_600_000);
  assert.deepEqual(
    toastStore.items.map(({ title, message }) => [title, message]),
    [['Failed', 'dump.sql +1: one is disconnected']],
  );
});

test('files of the desktop are copied from a local tab, and a drop without paths says so', async (t) => {
  const { browser, transfers } = await openPanel(t);
  t.mock.method(korvash.gateway, 'isSameMachine', async () => ({ sameMachine: true }));
  // Lets a file's name serve as its path, so that drop('') acts as a file without a path.
  korvash.system.getPathForFile = ({ name }) => name;
  const drop = (path: string) =>
    transfers.handleExplorerDrop({ types: ['Files'], files: [new File([], path)], getData: () => '' });
  await drop('');
  assert.match(browser.state.errorMessage ?? '', /no readable file data/);
  // The name b is already among the rows of /home, so the drop waits for the user's answer instead
  // of starting.
  await drop('/desk/b');
  assert.deepEqual(transfers.pendingPaste?.conflictNames, ['b']);
  const start = t.mock.method(korvash.filesystem, 'startTransfer', () =>
    Promise.reject(new Error('Refused.')),
  );
  transfers.confirmConflictAndPaste('rename');
  await settled();
  const request = {
    mode: 'copy',
    sourcePaths: ['/desk/b'],
    targetDirPath: '/home',
    overwrite: false,
    conflictStrategy: 'rename',
  };
  assert.partialDeepStrictEqual(start.mock.calls[0].arguments[0], request);
  assert.equal(browser.state.errorMessage, 'Refused.');
});

test('on a Mac a rename does not replace an entry whose name differs in case alone', async (t) => {
  const { model, browser, actions } = await openPanel(t);
  const renamePath = t.mock.method(korvash.filesystem, 'renamePath', async () => {});
  // Only the platform differs and the id stays the same, so showTab treats it as a new state of
  // the active tab.
  model.showTab({ ...browser.tab, systemInfo: { platform: 'darwin' } as TerminalSystemInfo });
  // "B" matches the other entry b once case is ignored and is refused before renamePath. "A"
  // matches only the source itself, which the check leaves out, so one call is made.
  for (const name of ['B', 'A']) {
    actions.startRename(browser.filteredEntries[0]);
    actions.setInlineValue(name);
    await actions.applyInlineAction();
  }
  assert.deepEqual(
    renamePath.mock.calls.map((call) => call.arguments),
    [['one', '/home/a', '/home/A']],
  );
});

test('an entry that was selected is so under its new name', async (t) => {
  const { browser, actions, list } = await openPanel(t);
  t.mock.method(korvash.filesystem, 'renamePath', async () => {
    // The names change only when the rename is made. The read before it must not hold "new" yet,
    // or the name would count as taken, and the reload after it must hold "new" for the selection
    // to have a row.
    list.mock.mockImplementation(async (_tabId, path = '/home') => listing(path, ['b', 'c', 'new']));
  });
  const [entry] = browser.filteredEntries;
  browser.select(entry);
  actions.startRename(entry);
  actions.setInlineValue('new');
  await actions.applyInlineAction();
  assert.deepEqual(browser.state.selectedPaths, ['/home/new']);
});
