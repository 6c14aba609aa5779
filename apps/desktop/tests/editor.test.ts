import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Page } from 'playwright-core';
import { filePanelOf, showLayout } from './drivers/filesDriver.ts';
import { row, treeOf } from './drivers/layoutSketch.ts';
import { samplePdf } from './drivers/samplePdf.ts';
import { leaveClosingToHost, workspaceOf } from './drivers/workspaceDriver.ts';

async function browse(t: TestContext, files: Record<string, string | Buffer>, beside = 'fileEditor') {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const directory = join(desktop.home.path, 'work');
  mkdirSync(directory);
  for (const [name, content] of Object.entries(files)) writeFileSync(join(directory, name), content);
  await showLayout(page, treeOf(row(['filesystem', beside], [40, 60])));
  const panel = filePanelOf(page);
  await panel.open(directory);
  const editor = page.locator('.file-editor');
  const edit = async (name: string) => {
    await panel.row(name).dblclick();
    const area = editor.getByRole('textbox', { name });
    await area.focus();
    return area;
  };
  return { desktop, page, panel, editor, edit, directory };
}

/** A window with unsaved text asks before it goes; at the test's end its browser may be gone before the answer. */
function acceptQuestions(page: Page): void {
  page.on('dialog', (dialog) => void dialog.accept().catch(() => {}));
}

test('a save gives back byte for byte what was not edited', async (t) => {
  const utf16 = (text: string) => Buffer.from(text, 'utf16le');
  const kinds: Record<string, [before: string, after: string, encode?: (text: string) => Buffer]> = {
    'dos.txt': ['one\r\ntwo\r\n', 'one\r\n新\r\ntwo\r\n'],
    'mixed.txt': ['one\ntwo\r\nthree\rfour\nend', 'one\n新\ntwo\r\nthree\rfour\nend'],
    'marked.txt': ['\ufeffone\ntwo', '\ufeffone\n新\ntwo'],
    'little.txt': ['\ufeffone\r\n😀', '\ufeffone\r\n新\r\n😀', utf16],
    'big.txt': ['one\ntwo\n', 'one\n新\ntwo\n', (text) => utf16(text).swap16()],
  };
  const files = Object.entries(kinds).map(([name, [before, , encode]]) => [name, encode?.(before) ?? before]);
  const { page, editor, edit, directory } = await browse(t, Object.fromEntries(files));
  for (const [name, [, after, encode]] of Object.entries(kinds)) {
    await edit(name);
    await page.keyboard.press('End');
    await page.keyboard.type('\n新');
    await editor.getByText('Unsaved').waitFor();
    await page.keyboard.press('Control+s');
    await editor.getByText('File saved.').waitFor();
    assert.deepEqual(readFileSync(join(directory, name)), encode?.(after) ?? Buffer.from(after), name);
  }

  await edit('dos.txt');
  for (const key of ['Control+a', 'Delete', 'Control+z', 'Control+End', '!', 'Control+s'])
    await page.keyboard.press(key);
  await editor.getByText('File saved.').waitFor();
  assert.equal(readFileSync(join(directory, 'dos.txt'), 'utf8'), `${kinds['dos.txt'][1]}!`);
});

test('what is typed during a save stays, and a second save writes it', async (t) => {
  const { page, edit, directory } = await browse(t, { 'notes.txt': '' });
  const area = await edit('notes.txt');
  const write = await page.evaluateHandle(() => {
    const { writeTextFile } = korvash.filesystem;
    const { promise, resolve } = Promise.withResolvers<void>();
    korvash.filesystem.writeTextFile = (...file) => promise.then(() => writeTextFile(...file));
    return resolve;
  });
  await page.keyboard.type('one');
  await page.keyboard.press('Control+s');
  await page.getByText('Saving…').waitFor();
  await page.keyboard.type(' two');
  await page.keyboard.press('Control+s');
  await page.keyboard.type(' three');
  await write.evaluate((resolve) => resolve());
  const path = join(directory, 'notes.txt');
  await waitFor('the second save', () => readFileSync(path, 'utf8') === 'one two three');
  assert.equal(await area.inputValue(), 'one two three');
});

test('of two windows that save one file at once, the second asks', async (t) => {
  const { desktop, page, edit, directory } = await browse(t, { 'app.conf': 'old\n' });
  const path = join(directory, 'app.conf');
  await edit('app.conf');
  const window = await desktop.openWindow(() =>
    page.evaluate((path) => appStore.openDetachedFileEditorForPath(appStore.terminalTabs[0].id, path), path),
  );
  await window.locator('textarea:focus').waitFor();
  const windows = [page, window];
  windows.forEach(acceptQuestions);
  await Promise.all(windows.map((each, index) => each.keyboard.type(`${index} `)));
  await Promise.all(windows.map((each) => each.keyboard.press('Control+s')));
  const questions = windows.map((each) => each.getByText('has changed since'));
  const second = await Promise.any(questions.map((question, index) => question.waitFor().then(() => index)));
  await windows[second]!.getByText('Unsaved').waitFor();
  assert.equal(readFileSync(path, 'utf8'), `${1 - second} old\n`);
  assert.equal(await windows[second]!.locator('.file-editor textarea').inputValue(), `${second} old\n`);
});

test('the find never takes the keys, and unsaved text survives a failed save and a moved panel', async (t) => {
  const text = `${'listen 80;\r\n'.repeat(200)}\tproxy_read_timeout 30s;\r\n${' '.repeat(300)}proxy_read`;
  const { desktop, page, editor, edit, directory } = await browse(t, { 'nginx.conf': text });
  const area = await edit('nginx.conf');
  const selection = () =>
    area.evaluate(({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) =>
      value.slice(selectionStart, selectionEnd),
    );
  await page.keyboard.press('Control+f');
  await editor.getByPlaceholder('Find in file...').fill('PROXY_read');
  await editor.getByText('1/2').waitFor();
  assert.equal(await selection(), 'proxy_read');
  assert.deepEqual(await seriousViolations(page), []);
  await desktop.screenshot('editor-find');
  await page.keyboard.press('Enter');
  await editor.getByText('2/2').waitFor();
  assert.ok(await area.evaluate(({ scrollLeft, scrollTop }) => scrollLeft > 0 && scrollTop > 0));

  await area.press('Control+Home');
  await page.keyboard.type('# a');
  await page.keyboard.press('Shift+Home');
  for (const item of ['Copy', 'Paste']) {
    await area.dispatchEvent('contextmenu');
    await page.getByRole('menuitem', { name: item }).click();
    await area.evaluate((element: HTMLTextAreaElement) => element.setSelectionRange(3, 3));
  }
  const startsWith = (text: string) =>
    page.waitForFunction((text) => appStore.fileEditor.content.startsWith(text), text);
  await startsWith('# a# alisten');
  await page.keyboard.press('Control+z');
  await startsWith('# alisten');
  await page.keyboard.press('Control+Shift+z');
  await startsWith('# a# alisten');

  renameSync(directory, `${directory}-gone`);
  writeFileSync(directory, 'in the way');
  await area.press('Control+s');
  await editor.getByText('could not be read').waitFor();
  acceptQuestions(page);
  const workspace = workspaceOf(page);
  await workspace.drag(editor.locator('.panel-header'), workspace.panels('filesystem'), 0.5, 0.95);
  await waitFor('the move', async () => (await editor.boundingBox())!.y > 200);
  await editor.getByText('Unsaved').waitFor();
  assert.equal(await area.inputValue(), `# a# a${text.replaceAll('\r', '')}`);

  // The browser writes down what stands in a page's fields. A plain field shows when it has done so.
  const sessions = join(desktop.home.userDataDir, 'browser/Default/Sessions');
  const hasWritten = (text: string) =>
    readdirSync(sessions).some((name) =>
      readFileSync(join(sessions, name)).includes(Buffer.from(text, 'utf16le')),
    );
  await page.evaluate(() => document.body.append(document.createElement('textarea')));
  await page.locator('body > textarea').pressSequentially('a plain field');
  await waitFor('the plain field on disk', () => hasWritten('a plain field'));
  assert.ok(!hasWritten('# a# alisten'));
});

test('a detached editor keeps its unsaved text through a reload, and follows its file to a new name and place', async (t) => {
  const { desktop, page, panel, directory } = await browse(t, { 'a.ini': '\ufeffa\r\nb' }, 'listPanel');
  const window = await desktop.openWindow(() => panel.row('a.ini').dblclick());
  acceptQuestions(window);
  await window.locator('textarea:focus').waitFor();
  // Whoever clicked into the window while the file was read can type all the same.
  await window.locator('.file-editor').focus();
  await window.evaluate(() => appStore.fileEditor.refresh());
  await window.locator('textarea:focus').waitFor();
  await window.keyboard.type('new\n');
  await desktop.reload(window);
  const otherTab = await page.evaluate(() => appStore.createLocalTab()!);
  await showLayout(page, treeOf('filesystem', { filesystem: [otherTab] }));
  await panel.open(directory);
  await panel.choose('a.ini', 'Rename');
  await panel.enterName('b.ini');
  await window.getByRole('textbox', { name: 'b.ini' }).waitFor();
  await window.getByRole('button', { name: 'Save', exact: true }).click();
  await window.getByText('File saved.').waitFor();
  assert.deepEqual(readdirSync(directory), ['b.ini']);
  assert.equal(readFileSync(join(directory, 'b.ini'), 'utf8'), '\ufeffnew\r\na\r\nb');
  await panel.row('b.ini').getByText('12 B').waitFor();

  mkdirSync(join(directory, 'moved'));
  await page.evaluate(
    ([id, directory]) =>
      korvash.filesystem.transferEntries(id, [`${directory}/b.ini`], id, `${directory}/moved`, {
        mode: 'move',
      }),
    [otherTab, directory] as const,
  );
  await window.waitForFunction(() => appStore.fileEditor.filePath?.endsWith('moved/b.ini'));
  await window.getByRole('textbox', { name: 'b.ini' }).press('x');
  await window.keyboard.press('Control+s');
  await waitFor('the save', () => readFileSync(join(directory, 'moved/b.ini'), 'utf8').includes('x'));
  assert.deepEqual(readdirSync(directory), ['moved']);
});

test('what the agent writes shows in the list and in the open file', async (t) => {
  const { desktop, page, panel, edit, directory } = await browse(t, { 'a.ini': 'port=80\n' });
  const area = await edit('a.ini');
  const { model } = desktop;
  const path = join(directory, 'a.ini');
  model.expect([
    {
      call: 'edit_file',
      args: { tabIdOrName: 'Local', filePath: path, oldString: '80', newString: '443 ; https' },
    },
  ]);
  model.expect('Done.');
  await page.evaluate(() => appStore.sendChatMessage(null, 'Use https.'));
  await waitFor('the new text', async () => (await area.inputValue()) === 'port=443 ; https\n');
  await panel.row('a.ini').getByText('17 B').waitFor();
});

test('what the agent has written meanwhile shows as soon as nothing unsaved is left', async (t) => {
  const { desktop, page, editor, edit, directory } = await browse(t, { 'a.ini': 'port=80\n' });
  const area = await edit('a.ini');
  const path = join(directory, 'a.ini');
  const { model } = desktop;
  const agentWrites = async (content: string) => {
    model.expect([{ call: 'write_file', args: { tabIdOrName: 'Local', filePath: path, content } }]);
    model.expect('Done.');
    await page.evaluate(() => appStore.sendChatMessage(null, 'Change it.'));
    await waitFor('the file', () => readFileSync(path, 'utf8') === content);
  };
  const shows = (text: string) => waitFor(text, async () => (await area.inputValue()) === text);

  await page.keyboard.type('#');
  await agentWrites('port=443\n');
  await shows('#port=80\n');
  await page.keyboard.press('Control+z');
  await shows('port=443\n');
  await editor.getByText('Unsaved').waitFor({ state: 'hidden' });

  // That is no edit of the user's, so there is nothing to undo or do again.
  for (const key of ['Control+z', 'Control+Shift+z']) {
    await page.keyboard.press(key);
    await shows('port=443\n');
  }
});

test('unsaved text is there again after the host was told to end, and after it was killed', async (t) => {
  const { desktop, page, edit, directory } = await browse(t, { 'a.txt': 'a\n', 'b.txt': 'b\n' });
  await edit('a.txt');
  await page.keyboard.type('mine ');
  const window = await desktop.openWindow(() =>
    page.evaluate(
      (path) => appStore.openDetachedFileEditorForPath(appStore.terminalTabs[0].id, path),
      join(directory, 'b.txt'),
    ),
  );
  await window.locator('textarea:focus').waitFor();
  await window.keyboard.type('too ');
  const stored = join(desktop.home.userDataDir, 'unsaved-texts.json');
  const shown = () =>
    Promise.all(
      desktop.pages.map((page) => page.evaluate(() => appStore.fileEditor.content).catch(() => '')),
    );
  for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
    if (signal === 'SIGKILL')
      await waitFor('the texts on disk', () => /mine.*too/.test(readFileSync(stored, 'utf8')));
    await desktop.restart(signal);
    assert.equal(statSync(stored).mode & 0o777, 0o600);
    await waitFor('both texts', async () => isDeepStrictEqual(await shown(), ['mine a\n', 'too b\n']));
  }

  // The file has changed meanwhile, so a save asks.
  writeFileSync(join(directory, 'a.txt'), 'theirs');
  desktop.pages.forEach(leaveClosingToHost);
  await desktop.page.locator('.file-editor textarea').press('Control+s');
  await desktop.page.getByText('has changed since').waitFor();
  await desktop.page.getByRole('button', { name: 'Cancel' }).click();
  await desktop.page.getByText('Unsaved').waitFor();
  assert.equal(readFileSync(join(directory, 'a.txt'), 'utf8'), 'theirs');

  // Who agrees to lose it does not meet it again.
  const [main, other] = desktop.pages;
  await main.evaluate(() => void korvash.windowControls.close());
  for (const page of [main, other])
    await page.getByRole('alertdialog').getByRole('button', { name: 'Close' }).last().click();
  await desktop.host.exited;
  assert.equal(readFileSync(stored, 'utf8'), '[]');
});

test('images and PDFs are shown, and broken ones say so', async (t) => {
  const { desktop, page, panel, editor } = await browse(t, {
    'plan.svg':
      '<svg xmlns="http://www.w3.org/2000/svg" width="4000" height="3000"><circle cx="2000" cy="1500" r="1400" fill="teal"/></svg>',
    'dot.gif': Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64'),
    'broken.png': 'no image',
    'broken.pdf': 'no document',
    'native.pdf': samplePdf(['Runbook']),
    'drawn.pdf': samplePdf(['First', 'Second']),
  });
  await panel.row('plan.svg').dblclick();
  const image = editor.getByRole('img', { name: 'plan.svg' });
  await image.waitFor();
  const fitted = (await image.boundingBox())!;
  const [x, y] = [fitted.x + fitted.width / 4, fitted.y + fitted.height / 2];
  await page.mouse.dblclick(x, y);
  const zoomed = (await image.boundingBox())!;
  assert.equal(Math.round(zoomed.width), 4000);
  assert.ok(Math.abs(zoomed.x + 1000 - x) < 8, 'the point under the pointer stays');
  await page.mouse.down();
  await page.mouse.move(x + 100, y);
  await page.mouse.up();
  assert.equal(Math.round((await image.boundingBox())!.x - zoomed.x), 100);
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, 1000);
  await page.keyboard.up('Control');
  await waitFor('half the size', async () => Math.round((await image.boundingBox())!.width) === 2000);

  await panel.row('dot.gif').dblclick();
  await editor.getByRole('img', { name: 'dot.gif' }).waitFor();
  await panel.row('broken.png').dblclick();
  await editor.getByText('File preview is unavailable.').waitFor();
  await panel.row('broken.pdf').dblclick();
  await editor.getByText(/Invalid PDF/).waitFor();
  await desktop.screenshot('editor-broken');

  await panel.row('native.pdf').dblclick();
  await editor.locator('iframe[src$="#pagemode=none&navpanes=0"]').waitFor();

  await page.evaluate(() => Object.defineProperty(navigator, 'pdfViewerEnabled', { value: false }));
  await panel.row('drawn.pdf').dblclick();
  await editor.getByRole('button', { name: 'Next' }).click();
  await editor.getByText('Page 2 / 2').waitFor();
  await editor.getByRole('button', { name: 'Zoom In' }).click();
  await editor.getByText('120%').waitFor();
  await editor.getByText('Rendering page...').waitFor({ state: 'detached' });
  const hasInk = await editor.locator('canvas').evaluate((canvas: HTMLCanvasElement) =>
    canvas
      .getContext('2d')!
      .getImageData(0, 0, canvas.width, canvas.height)
      .data.some((value, at) => at % 4 === 0 && value < 50),
  );
  assert.ok(hasInk);
  assert.deepEqual(await seriousViolations(page), []);
  await desktop.screenshot('editor-pdf');
});
