import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { fileChangedMessage } from '@tovrel/shared/terminals/fileChanged.ts';
import type { TerminalRuntimeState } from '@tovrel/shared/terminals/terminals.ts';
import { checksum } from '@tovrel/shared/util/checksum.ts';
import { listedTab, standInPage, storedPanels } from '../../../tests/drivers/standInWindow.ts';
import { AppStore } from '../AppStore.ts';
import { resolveFilePreviewSupport } from './filePreviewSupport.ts';

const text = (path: string) => ({ path, content: `text of ${path}`, size: 1, encoding: 'utf8' as const });

async function openEditor(t: TestContext) {
  const page = standInPage(t);
  page.host.terminals = [listedTab('tab')];
  page.host.store(storedPanels({ terminal: ['tab'], fileEditor: [] }));
  page.host.handlers['filesystem:readTextFile'] = (_tab, path) => {
    const [, , written] =
      page.host.requests('filesystem:writeTextFile').findLast((write) => write[1] === path) ?? [];
    return { ...text(path), ...(typeof written === 'string' && { content: written }) };
  };
  const store = await page.started();
  const open = (path: string) => store.openFileEditorFromFileSystem('tab', path);
  return { ...page, store, editor: store.fileEditor, open };
}

test('only the load that was started last shows', async (t) => {
  const { host, editor, open } = await openEditor(t);
  const reads = host.defer('filesystem:readTextFile');
  const opening = [open('/slow'), open('/quick')];
  await host.settled();
  reads[1]!.resolve(text('/quick'));
  reads[0]!.reject(new Error('too late'));
  assert.deepEqual(
    [await Promise.all(opening), editor.mode, editor.content],
    [[false, true], 'text', 'text of /quick'],
  );
});

test('unsaved text is dropped only when the user agrees', async (t) => {
  const { host, store, editor, open } = await openEditor(t);
  await open('/a');
  editor.updateContent('mine');
  assert.ok(await open('/a'));
  const answered = async (losing: Promise<boolean>, isAgreed: boolean) => {
    await host.settled();
    assert.ok(editor.asksToDiscard);
    editor.answerDiscard(isAgreed);
    return losing;
  };
  for (const lose of [() => open('/b'), editor.refresh, () => store.canClosePanel('fileEditor')])
    assert.equal(await answered(lose(), false), false);
  assert.equal(editor.content, 'mine');
  editor.updateContent('text of /a');
  assert.ok(!editor.dirty, 'it is all undone');
  editor.updateContent('mine');
  assert.ok(await answered(open('/b'), true));
  assert.deepEqual([editor.content, editor.asksToDiscard], ['text of /b', false]);
});

test('what others write during a save shows once that is done', async (t) => {
  const { host, editor, open } = await openEditor(t);
  await open('/a');
  editor.updateContent('mine');
  const writes = host.defer('filesystem:writeTextFile');
  const saving = editor.save();
  await host.settled();
  host.handlers['filesystem:readTextFile'] = () => ({ ...text('/a'), content: 'theirs' });
  await editor.followWrite({ terminalId: 'tab', filePath: '/a' });
  assert.equal(editor.content, 'mine');
  writes[0]!.resolve(undefined as never);
  assert.ok(await saving);
  await host.settled();
  assert.deepEqual([editor.content, editor.dirty], ['theirs', false]);
});

test('unsaved text outlives a page that crashes, and a saved document is closed', async (t) => {
  const { host, started, editor, open } = await openEditor(t);
  host.handlers['filesystem:writeTextFile'] = () => ({ ok: true });
  await open('/a');
  editor.updateContent('mine');
  t.mock.timers.runAll();
  const { fileEditor: reloaded } = await started(new AppStore());
  assert.deepEqual([reloaded.filePath, reloaded.content, reloaded.dirty], ['/a', 'mine', true]);
  await reloaded.save();
  t.mock.timers.runAll();
  assert.equal((await started(new AppStore())).fileEditor.filePath, null);
});

test('a file whose tab was closed is saved through another tab of the same machine', async (t) => {
  const { host, store, editor } = await openEditor(t);
  const written: string[] = [];
  host.handlers['filesystem:writeTextFile'] = (terminalId) => {
    written.push(terminalId);
    return { ok: true };
  };
  const machine = { type: 'ssh', monitorIdentity: 'ssh://ops@db:22' } as const;
  const list = (...ids: string[]) =>
    store.reconcileTerminalTabs({
      terminals: [listedTab('tab'), ...ids.map((id) => listedTab(id, machine))],
    });
  list('first');
  await store.openFileEditorFromFileSystem('first', '/etc/motd');
  editor.updateContent('mine');
  list('again');
  assert.deepEqual([await editor.save(), written], [true, ['again']]);
});

test('a save vouches only for the text that it wrote', async (t) => {
  const { host, editor, open } = await openEditor(t);
  const writes = host.defer('filesystem:writeTextFile');
  const saveWhile = async (meanwhile: () => unknown, failure?: Error) => {
    const saving = editor.save();
    await host.settled();
    await meanwhile();
    if (failure) writes.at(-1)!.reject(failure);
    else writes.at(-1)!.resolve({ ok: true });
    return [await saving, editor.dirty, editor.errorMessage ?? editor.statusMessage];
  };
  await open('/a');
  editor.updateContent('one');
  assert.deepEqual(await saveWhile(() => editor.updateContent('two')), [true, true, 'File saved.']);
  assert.deepEqual(await saveWhile(() => {}, new Error('')), [false, true, 'Failed to save file.']);
  assert.deepEqual(await saveWhile(() => {}), [true, false, 'File saved.']);
  editor.updateContent('three');
  const goOn = async () => {
    const opening = open('/b');
    await host.settled();
    editor.answerDiscard(true);
    await opening;
    editor.updateContent('three');
  };
  assert.deepEqual(await saveWhile(goOn), [true, true, null]);
});

test('a save asks before it replaces what somebody else has written', async (t) => {
  const { host, store, editor, open } = await openEditor(t);
  let file = 'as opened';
  let writtenMeanwhile: string | undefined;
  host.handlers['filesystem:readTextFile'] = (_tab, path) => ({ ...text(path), content: file });
  host.handlers['filesystem:writeTextFile'] = (_tab, path, content, _encoding, replacedChecksum) => {
    file = writtenMeanwhile ?? file;
    writtenMeanwhile = undefined;
    if (typeof replacedChecksum === 'number' && replacedChecksum !== checksum(file)) {
      throw new Error(fileChangedMessage(path));
    }
    file = content;
    return { ok: true };
  };
  const outcome = (isSaved: boolean) => [isSaved, editor.dirty, file, editor.foreignText?.question ?? ''];
  const save = async (mine: string) => {
    editor.updateContent(mine);
    return outcome(await editor.save());
  };
  const { changedFileConfirm, unreadFileConfirm } = store.i18n.t.fileEditor;
  await open('/a');
  assert.deepEqual(await save('mine'), [true, false, 'mine', '']);
  file = 'theirs';
  assert.deepEqual(await save('mine, too'), [false, true, 'theirs', changedFileConfirm]);
  // Who agrees has read one change, and not the next.
  file = 'theirs again';
  editor.updateContent('mine, and more');
  assert.deepEqual(outcome(await editor.replaceForeignText()), [
    false,
    true,
    'theirs again',
    changedFileConfirm,
  ]);
  assert.deepEqual(outcome(await editor.replaceForeignText()), [true, false, 'mine, and more', '']);
  writtenMeanwhile = 'theirs, just now';
  assert.deepEqual(await save('mine again'), [false, true, 'theirs, just now', changedFileConfirm]);
  assert.deepEqual(outcome(await editor.replaceForeignText()), [true, false, 'mine again', '']);
  let failure = 'File appears to be binary';
  host.handlers['filesystem:readTextFile'] = () => {
    throw new Error(failure);
  };
  file = '';
  const unread = `${unreadFileConfirm}\n\n${failure}`;
  assert.deepEqual(await save('all the same'), [false, true, '', unread]);
  assert.deepEqual(outcome(await editor.replaceForeignText()), [true, false, 'all the same', '']);
  failure = 'File not found: /a';
  file = '';
  assert.deepEqual(await save('back'), [true, false, 'back', '']);
});

test('while its machine is disconnected the editor says so and saves nothing, and then saves unasked', async (t) => {
  const { host, editor, open } = await openEditor(t);
  const reach = (runtimeState: TerminalRuntimeState) =>
    host.push('terminal:tabs', {
      terminals: [listedTab('tab', { type: 'ssh', title: 'web-01', runtimeState })],
    });
  await open('/a');
  editor.updateContent('mine');
  reach('exited');
  assert.deepEqual([await editor.save(), editor.disconnection], [false, 'web-01 is disconnected.']);
  assert.deepEqual(host.requests('filesystem:writeTextFile'), []);
  reach('ready');
  host.handlers['filesystem:writeTextFile'] = () => ({ ok: true });
  assert.deepEqual([await editor.save(), editor.disconnection], [true, null]);

  editor.updateContent('mine, too');
  const reads = host.defer('filesystem:readTextFile');
  const saving = editor.save();
  reach('exited');
  reads[0]!.reject(new Error('No response from server'));
  assert.deepEqual([await saving, editor.foreignText, editor.errorMessage], [false, null, null]);

  editor.clear();
  const opening = open('/b');
  await host.settled();
  reads[1]!.reject(new Error('web-01 is disconnected'));
  assert.deepEqual([await opening, editor.mode], [false, 'error']);
  for (const state of ['initializing', 'ready'] as const) {
    reach(state);
    await host.settled();
    assert.equal(reads.length, state === 'ready' ? 3 : 2);
  }
  reads[2]!.resolve(text('/b'));
  await host.settled();
  assert.deepEqual([editor.mode, editor.content], ['text', 'text of /b']);
});

test('what somebody else writes into the file shows, but never in the place of what the user has typed', async (t) => {
  const { host, editor, open } = await openEditor(t);
  await open('/a');
  const reads = host.defer('filesystem:readTextFile');
  const write = (filePath: string) => host.push('filesystem:fileWritten', { terminalId: 'tab', filePath });
  const answer = async (content: string) => {
    reads.at(-1)!.resolve({ ...text('/a'), content });
    await host.settled();
    return editor.content;
  };
  write('/b');
  assert.equal(reads.length, 0);
  write('/a');
  assert.equal(await answer('theirs'), 'theirs');
  write('/a');
  editor.updateContent('mine');
  assert.equal(await answer('theirs, too'), 'mine');
  write('/a');
  assert.equal(reads.length, 2);
});

test('the document goes along when its file or a directory above it is renamed, and only then', async (t) => {
  const { host, editor, open } = await openEditor(t);
  const rename = (sourcePath: string, targetPath: string, terminalId = 'tab') => {
    host.push('filesystem:pathRenamed', { terminalId, sourcePath, targetPath });
    return editor.filePath;
  };
  host.handlers['filesystem:writeTextFile'] = () => ({ ok: true });
  host.handlers['filesystem:readTextFile'] = (_tab, path) => ({ ...text(path), content: 'as opened' });
  await open('/srv/app/a.ini');
  editor.updateContent('mine');
  assert.equal(rename('/srv/app', '/srv/old', 'another'), '/srv/app/a.ini');
  assert.equal(rename('/srv/ap', '/srv/old'), '/srv/app/a.ini');
  assert.equal(rename('/srv/app', '/srv/old'), '/srv/old/a.ini');
  assert.equal(rename('/srv/old/a.ini', '/srv/old/b.ini'), '/srv/old/b.ini');
  assert.ok(await editor.save());
  assert.deepEqual(host.requests('filesystem:writeTextFile').at(-1)?.slice(0, 3), [
    'tab',
    '/srv/old/b.ini',
    'mine',
  ]);
});

test('a text that did not decode is never written back, not in another window either', async (t) => {
  const { host, editor, open, newWindow } = await openEditor(t);
  host.handlers['filesystem:readTextFile'] = (_tab, path) => ({ ...text(path), lossy: true });
  await open('/latin1.txt');
  editor.updateContent('Gr\ufffd\ufffde!');
  const elsewhere = newWindow().fileEditor;
  elsewhere.restoreSnapshot(JSON.parse(JSON.stringify(editor.captureSnapshot())));
  for (const each of [editor, elsewhere]) {
    assert.deepEqual([await each.save(), each.dirty], [false, true]);
    assert.match(each.errorMessage!, /not valid UTF-8/);
  }
  assert.deepEqual(host.requests('filesystem:writeTextFile'), []);
});

test('name and size decide what may be opened', () => {
  const KIB = 1024;
  const cases: [name: string, size: number, verdict: string][] = [
    ['.env.local', 1024 * KIB, 'text'],
    ['MAKEFILE', 1024 * KIB + 1, 'fileTooLarge'],
    ['LICENSE', 128 * KIB, 'text'],
    ['notes.unknown', 128 * KIB + 1, 'unsupportedType'],
    ['drawing.SVG', 32 * KIB * KIB, 'image'],
    ['manual.pdf', 32 * KIB * KIB + 1, 'fileTooLarge'],
    ['empty.zip', 0, 'unsupportedType'],
  ];
  for (const [name, size, verdict] of cases) {
    const support = resolveFilePreviewSupport({ name, size, isDirectory: false });
    assert.equal(support.supported ? support.kind : support.reason, verdict, name);
  }
});
