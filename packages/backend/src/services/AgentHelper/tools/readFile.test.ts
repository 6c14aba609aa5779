import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { runReadFile } from './readFile.ts';
import { waitForReconnectTerminalState } from './tabTools.ts';

/** A PDF of one page with one line. */
const pdf = (text: string) => `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 300 99]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>> endobj
4 0 obj <</Length ${text.length + 27}>> stream
BT /F 12 Tf 9 50 Td (${text}) Tj ET
endstream endobj
5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj
trailer <</Root 1 0 R>>
`;
/** Long, and without a line end. */
const manual = pdf(Array(3000).fill('a'.repeat(40)).join(') Tj 0 0 Td ('));
const png = Buffer.from('89504e470d0a1a0a0000000d', 'hex');
const lines = (count: number, line: string) => Array(count).fill(line).join('\n');

test('a file is shown by its kind, in windows of lines', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context, records } = createToolContext(terminalService);
  const read = async (filePath: string, window = {}, image = false) =>
    (await runReadFile({ tabIdOrName: 'Local', filePath, ...window }, context, { image })).resultText;
  const cases: [content: string | Buffer, window: object, answer: RegExp][] = [
    ['', {}, /^<file>\n00001\| \n\n\(End of file - total 1 lines\)\n<\/file>$/],
    ['\uFEFFa\r\nb\n', {}, /^<file>\n00001\| a\r\n00002\| b\n00003\| \n\n\(End of file - total 3 lines\)/],
    ['a\nb\nc', { offset: 1, limit: 1 }, /^<file>\n00002\| b\n\n\(File has more lines\. .* beyond line 2\)/],
    ['a\nb\nc', { offset: 1, limit: 2 }, /^<file>\n00002\| b\n00003\| c\n\n\(End of file - total 3 lines\)/],
    ['a\nb\nc', { offset: 7 }, /^<file>\n\n\n\(End of file - total 3 lines\)\n<\/file>$/],
    ['a\nb\nc', { offset: 2, limit: 0 }, /^<file>\n\n\n\(File has more lines\. .* beyond line 2\)/],
    [
      lines(100, 'x'.repeat(1000)),
      {},
      /\n00051\| x+\n\n\(Output truncated at 51200 bytes\. .* beyond line 51\)/,
    ],
    [lines(3000, 'x'), {}, /\n02000\| x\n\n\(File has more lines\. .* beyond line 2000\)/],
    [`${'é'.repeat(1999)}🙂`, {}, /^<file>\n00001\| é{1999}\.\.\.\n/],
    [Buffer.from('\uFEFFtext', 'utf16le'), {}, /^Cannot read binary file: file$/],
    [Buffer.from('caf\xe9', 'latin1'), {}, /^<file>\n00001\| caf\uFFFD\n/],
    [pdf('Hello paper'), {}, /^Hello paper$/],
    [manual, {}, /^<file>\n00001\| a{1000}\n[\s\S]*\(Output truncated .* beyond line 51\)/],
    [manual, { offset: 119 }, /^<file>\n00120\| a{1000}\n\n\(End of file - total 120 lines\)/],
    [pdf(''), {}, /^No extractable text found in PDF: file$/],
    [png, {}, /^Current model does not support image input\.$/],
  ];
  for (const [content, window, answer] of cases) {
    writeFileSync(join(directory, 'file'), content);
    assert.match(await read('file', window), answer);
  }
  writeFileSync(join(directory, 'graph.png'), '<html>502 Bad Gateway</html>');
  assert.match(await read('graph.png'), /^File is not a PNG, JPEG, GIF or WEBP image/);
  mkdirSync(join(directory, 'folder'));
  assert.equal(await read('folder'), 'Path is a directory, not a file: folder');
  writeFileSync(join(directory, 'unknown file'), 'not asked for');
  assert.equal(await read(''), 'File not found: unknown file');
  assert.match(await read('/proc/self/status'), /^<file>\n00001\| Name:/);
  assert.equal(records.events.length, cases.length + 4);

  writeFileSync(join(directory, 'picture.dat'), png);
  const result = await runReadFile({ tabIdOrName: 'Local', filePath: 'picture.dat' }, context, {
    image: true,
  });
  assert.equal(result.resultText, 'Image read successfully.');
  assert.match(JSON.stringify(result.imageMessage), /"url":"data:image\/png;base64,iVBORw0KGgoAAAAN"/);

  t.mock.method(terminalService, 'readFileChunk', async () => {
    throw new Error("EACCES: permission denied, open 'file'");
  });
  assert.equal(await read('file'), "EACCES: permission denied, open 'file'");
});

test('over SSH a pipe is refused, and the files of the tab stay within reach', async (t) => {
  const server = await startSshServer();
  t.after(server.close);
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  t.after(() => terminalService.kill('web'));
  const { host, port, password } = server;
  const login = { host, port, username: 'alice', authMethod: 'password', password } as const;
  await terminalService.createTerminal({
    type: 'ssh',
    id: 'web',
    title: 'web',
    cols: 80,
    rows: 24,
    ...login,
  });
  await waitForReconnectTerminalState(terminalService, 'web');
  const { context } = createToolContext(terminalService);
  const read = async (filePath: string) =>
    (await runReadFile({ tabIdOrName: 'web', filePath }, context, { image: false })).resultText;

  execFileSync('mkfifo', [join(server.homeOf('alice'), 'pipe')]);
  assert.equal(await read('~/pipe'), 'Path is a pipe, a socket or a device, not a file: ~/pipe');
  assert.match(await read('/proc/version'), /^<file>\n00001\| Linux version/);
});

test('the end of a log of gigabytes is read in flat memory', async (t) => {
  const { terminalService, directory } = await openBashTab(t);
  const { context } = createToolContext(terminalService);
  const log = join(directory, 'huge.log');
  writeFileSync(log, lines(1000, 'an ordinary line of a log'));
  truncateSync(log, 2 * 1024 ** 3);
  await appendFile(log, '\nlast line');

  let highest = 0;
  const readFileChunk = terminalService.readFileChunk.bind(terminalService);
  // A mock would hold every chunk that it has answered.
  terminalService.readFileChunk = (...args) => {
    highest = Math.max(highest, process.memoryUsage().rss);
    return readFileChunk(...args);
  };
  const before = process.memoryUsage().rss;
  const read = (offset: number) =>
    runReadFile({ tabIdOrName: 'Local', filePath: log, offset }, context, { image: false });
  assert.match(
    (await read(1000)).resultText,
    /^<file>\n01001\| last line\n\n\(End of file - total 1001 lines\)/,
  );
  assert.ok(highest - before < 500 * 1024 ** 2, `${highest - before} bytes more`);
});
