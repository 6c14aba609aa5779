import assert from 'node:assert/strict';
import { appendFileSync, existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { editFile, writeAndEdit, writeAndEditSchema, writeFile } from './editTools.ts';
import { runReadFile } from './readFile.ts';

test('an edit changes the quoted text and nothing else', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const path = join(directory, 'file.txt');
  const cases: [name: string, before: string, quote: string, after: string][] = [
    ['CR LF', 'one\r\ntwo\r\nthree\r\n', 'two', 'one\r\nNEW\r\nline\r\nthree\r\n'],
    ['CR LF in the quote', 'one\r\ntwo\r\nthree\r\n', '  two\n  three', 'one\r\nNEW\r\nline\r\n'],
    ['both line ends', 'one\r\ntwo\nthree\r\n', 'two', 'one\r\nNEW\nline\nthree\r\n'],
    ['no final line feed', 'one\ntwo', 'two', 'one\nNEW\nline'],
    ['byte order mark', '\uFEFFone\ntwo\n', '  one', '\uFEFFNEW\nline\ntwo\n'],
    ['line numbers', 'one\n\ntwo\nthree\n', '00001| one\n00002|\n00003| two', 'NEW\nline\nthree\n'],
    ['outside ASCII', 'naïve 🙂\ntwo\n', 'two', 'naïve 🙂\nNEW\nline\n'],
  ];
  for (const [name, before, oldString, after] of cases) {
    writeFileSync(path, before);
    // A relative path is one of the tab's working directory.
    const answer = await editFile(
      { tabIdOrName: 'Local', filePath: 'file.txt', oldString, newString: 'NEW\nline' },
      context,
    );
    assert.equal(readFileSync(path, 'utf8'), after, name);
    assert.match(answer, /^Edited file: file\.txt\nEdit applied successfully\.\n\n--- file\.txt\n/, name);
    assert.match(answer, /^\+\uFEFF?NEW$/m, name);
    assert.doesNotMatch(answer, /\r/, name);
  }
  assert.equal(records.events.length, cases.length);
});

test('an edit that cannot be made says why and changes nothing', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  mkdirSync(join(directory, 'folder'));
  const cases: [name: string, content: Buffer | undefined, reason: RegExp][] = [
    ['latin1.txt', Buffer.from('caf\xe9\ntwo', 'latin1'), /^File is not valid UTF-8 text: latin1\.txt\./],
    ['utf16.txt', Buffer.from('\uFEFFone\ntwo', 'utf16le'), /^File is not valid UTF-8 text: utf16\.txt\./],
    ['twice.txt', Buffer.from('two\ntwo'), /^Found multiple matches for oldString\./],
    ['other.txt', Buffer.from('one'), /^oldString not found in content$/],
    [
      'large.txt',
      Buffer.alloc(11 * 1024 * 1024, 'two\n'),
      /^File is too large to edit: large\.txt has 11534336 /,
    ],
    ['missing.txt', undefined, /^File not found: missing\.txt$/],
    ['folder', undefined, /^Path is a directory, not a file: folder$/],
    ['', undefined, /^filePath is required$/],
  ];
  for (const [filePath, content, reason] of cases) {
    if (content) writeFileSync(join(directory, filePath), content);
    const args = { tabIdOrName: 'Local', filePath, oldString: 'two', newString: 'new' };
    assert.match(await editFile(args, context), reason);
    if (content) assert.ok(content.equals(readFileSync(join(directory, filePath))), filePath);
  }
  for (const event of records.events) {
    assert.ok(event.type === 'file_edit');
    assert.deepEqual([event.action, event.tabName], ['error', 'Local']);
  }
  assert.equal(records.events.length, cases.length);

  // Too large to compare, it can still be replaced.
  const large = { tabIdOrName: 'Local', filePath: 'large.txt', content: 'new' };
  assert.equal(await writeFile(large, context), 'Edited file: large.txt\nWrote file successfully.');
});

test('a file that has been changed is never reported as failed', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const run = new AbortController();
  const { context } = createToolContext(terminalService, { signal: run.signal });
  const path = join(directory, 'file.txt');
  writeFileSync(path, 'one');
  const readFile = terminalService.readFile.bind(terminalService);
  t.mock.method(terminalService, 'readFile', (id: string, file: string) => {
    if (readFileSync(path, 'utf8') === 'one') return readFile(id, file);
    run.abort();
    throw new Error('The connection was lost.');
  });
  const args = { tabIdOrName: 'Local', filePath: path, oldString: 'one', newString: 'two' };
  assert.match(await editFile(args, context), /^Edited file: .*\nEdit applied successfully\.[\s\S]*^\+two$/m);
});

test('edits that several chats make to one file at once are all kept', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const filePath = join(directory, 'file.txt');
  const names = ['one', 'two', 'three'];
  writeFileSync(filePath, names.join('\n'));
  await Promise.all(
    names.map((oldString) =>
      editFile({ tabIdOrName: 'Local', filePath, oldString, newString: oldString.toUpperCase() }, context),
    ),
  );
  assert.equal(readFileSync(filePath, 'utf8'), 'ONE\nTWO\nTHREE');
});

test('a whole file is created, replaced and emptied', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  // The tab in the path wins over the argument.
  const filePath = `@terminal(${tab.id}):new.txt`;
  const write = (content: string) => writeFile({ tabIdOrName: 'none', filePath, content }, context);
  assert.match(
    await write('    a\n    b\n'),
    /^Created file: new\.txt\nWrote file successfully\.\n\n[\s\S]*\n\+a\n\+b\n$/,
  );
  assert.match(await write('    a\n'), /^Edited file: new\.txt\n[\s\S]*\n a\n-b\n$/);
  assert.match(await write(''), /^Edited file: new\.txt\n/);
  assert.equal(readFileSync(join(directory, 'new.txt'), 'utf8'), '');
  assert.deepEqual(
    records.events.map((event) => event.type === 'file_edit' && event.action),
    ['created', 'edited', 'edited'],
  );
  const nowhere = { tabIdOrName: 'Local', filePath: 'no/such/folder.txt', content: '' };
  assert.match(await writeFile(nowhere, context), /ENOENT/);
  assert.ok(!existsSync(join(directory, 'no')));
});

test('a whole file keeps its encoding, and no letter of an unknown one is lost', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const utf16 = (text: string) => Buffer.from(`\ufeff${text}`, 'utf16le');
  const latin = Buffer.from('Gr\xfc\xdfe\n', 'latin1');
  const cases: [name: string, before: Buffer, content: string, after: Buffer, answer: RegExp][] = [
    ['marked', Buffer.from('\ufeffone'), 'two', Buffer.from('\ufefftwo'), /^Edited file/],
    ['utf16', utf16('one'), 'two', utf16('two'), /^Edited file/],
    ['read', latin, 'Gr\ufffd\ufffde\nnew\n', latin, /^File is neither UTF-8 nor UTF-16/],
    ['guessed', latin, 'Grüße\n', Buffer.from('Grüße\n'), /it is UTF-8 now\./],
  ];
  for (const [filePath, before, content, after, answer] of cases) {
    writeFileSync(join(directory, filePath), before);
    // The second time, the chat knows what it has written.
    for (let times = 0; times < (after === before ? 1 : 2); times++) {
      const written = await writeFile({ tabIdOrName: 'Local', filePath, content }, context);
      assert.match(written, times === 0 ? answer : /^Edited file/);
      assert.deepEqual(readFileSync(join(directory, filePath)), after, filePath);
    }
  }
});

test('what others have changed since a chat read or wrote a file is not written over unread', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context } = createToolContext(terminalService, { sessionId: 'reader' });
  const path = join(directory, 'app.conf');
  symlinkSync(path, join(directory, 'link.conf'));
  const target = { tabIdOrName: 'Local', filePath: 'app.conf' };
  const read = () => runReadFile({ ...target, filePath: 'link.conf' }, context, { image: false });
  const write = (content: string) => writeFile({ ...target, content }, context);
  const changed = /^app\.conf has changed since it was read, and was not written\. Read it again\.$/;
  const addLine = () => appendFileSync(path, 'by=hand\n');

  writeFileSync(path, 'a=1\n');
  await read();
  addLine();
  assert.match(await write('a=2\n'), changed);
  assert.equal(readFileSync(path, 'utf8'), 'a=1\nby=hand\n');
  await read();
  assert.match(await write('a=2\nby=hand\n'), /^Edited file/);
  assert.match(await write('a=3\n'), /^Edited file/);

  // An edit keeps the added line, and tells the chat nothing of it.
  addLine();
  assert.match(await editFile({ ...target, oldString: 'a=3', newString: 'a=4' }, context), /^Edited file/);
  assert.match(await write('a=5\n'), changed);
  await read();
  assert.match(await editFile({ ...target, oldString: 'a=4', newString: 'a=5' }, context), /^Edited file/);
  assert.match(await write('a=6\n'), /^Edited file/);

  addLine();
  const other = createToolContext(terminalService, { sessionId: 'other' });
  assert.match(await writeFile({ ...target, content: 'new' }, other.context), /^Edited file/);
});

test('the former combined call is a write or an edit', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const file = { tabIdOrName: 'Local', filePath: 'file.txt' };
  const call = async (args: object) => writeAndEdit(writeAndEditSchema.parse({ ...file, ...args }), context);
  await call({ content: 'one', oldString: '', newString: '' });
  await call({ oldString: 'one', newString: 'two' });
  assert.equal(readFileSync(join(directory, 'file.txt'), 'utf8'), 'two');
  await call({ oldString: '', newString: 'three' });
  assert.equal(readFileSync(join(directory, 'file.txt'), 'utf8'), 'three');
  assert.ok(records.events.every((event) => 'toolName' in event && event.toolName === 'create_or_edit'));

  const refused: [args: object, reason: RegExp][] = [
    [{ content: 'a', oldString: 'b' }, /not both\./],
    [{ oldString: 'b' }, /Both oldString and newString are required/],
    [{}, /Provide content for write mode or oldString\/newString/],
    [{ oldString: '', newString: '' }, /or a non-empty oldString for edit mode\./],
  ];
  for (const [args, reason] of refused) await assert.rejects(call(args), reason);
});

test('marks are not doubled, and neither binary content nor endless lines go to the model', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const file = { tabIdOrName: 'Local', filePath: join(directory, 'file') };
  writeFileSync(file.filePath, '\uFEFFone\n');
  await editFile({ ...file, oldString: '\uFEFFone', newString: '\uFEFFtwo' }, context);
  assert.equal(readFileSync(file.filePath, 'utf8'), '\uFEFFtwo\n');

  writeFileSync(file.filePath, Buffer.alloc(60_000, '\0\x01ab\n'));
  assert.match(
    await writeFile({ ...file, content: `before ${'x'.repeat(120_000)}` }, context),
    /successfully\.$/,
  );
  const answer = await editFile({ ...file, oldString: 'before', newString: 'behind' }, context);
  assert.match(answer, /^\+behind x+\.\.\.$/m);
  assert.ok(answer.length < 5000);
});
