/*
 * Exercises the file service on real tabs and files: how text is recognised and decoded, whether
 * text written back unchanged keeps its bytes, where the byte limits apply, and which paths a
 * deletion refuses. The files are laid down with Node's own functions and not through the service,
 * so a mistake shared by its reading and writing cannot hide itself.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { TextFileReadResult } from '@tovrel/shared/terminals/files.ts';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';
import { FileSystemService } from './FileSystemService.ts';

const utf16 = (text: string) => Buffer.from(text, 'utf16le');

test('text is read in the encoding that the file has, and anything else is refused', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const files = new FileSystemService(terminalService);
  const binary = 'File appears to be binary and cannot be opened as text: ';
  // Content of `undefined` means that the file must be refused. `marks` lists the extra fields, so
  // a case without it also proves that neither `fileEncoding` nor `lossy` is set. The near pairs
  // matter: the invalid byte 0xff and a genuine replacement sign give the same content, but only
  // the first is lossy. A NUL after five bytes refuses a file, while one after 4096 does not. In
  // `utf16le.txt` 24 bytes make 12 characters, and the odd 25th is dropped as a loss.
  const cases: [
    name: string,
    bytes: Buffer,
    content: string | undefined,
    marks?: Partial<TextFileReadResult>,
  ][] = [
    ['empty', Buffer.alloc(0), ''],
    ['utf8-mark.txt', Buffer.from('\ufeffGrüße'), 'Grüße', { fileEncoding: 'utf8-bom' }],
    ['utf16le-mark.txt', utf16('\ufeff日本'), '日本', { fileEncoding: 'utf16le-bom' }],
    ['utf16be-mark.txt', utf16('\ufeff日本').swap16(), '日本', { fileEncoding: 'utf16be-bom' }],
    [
      'utf16le.txt',
      Buffer.concat([utf16('plain words\n'), Buffer.from('x')]),
      'plain words\n',
      { fileEncoding: 'utf16le', lossy: true },
    ],
    ['utf16be.txt', utf16('plain words\n').swap16(), 'plain words\n', { fileEncoding: 'utf16be' }],
    ['broken.txt', Buffer.from([0x61, 0xff]), 'a\ufffd', { lossy: true }],
    ['replacement-sign.txt', Buffer.from('a\ufffd'), 'a\ufffd'],
    ['.env', Buffer.from('KEY=1'), 'KEY=1'],
    ['drawing.SVG', Buffer.from('<svg/>'), undefined],
    ['zero', Buffer.from('words\0words'), undefined],
    ['zero-late', Buffer.from(`${'a'.repeat(4096)}\0`), `${'a'.repeat(4096)}\0`],
    ['controls', Buffer.from('\x01\x02\x03abcdef'), undefined],
    ['colours', Buffer.from('\x1b[1mabcdef'), '\x1b[1mabcdef'],
  ];
  for (const [name, bytes, content, marks] of cases) {
    const path = join(directory, name);
    writeFileSync(path, bytes);
    const read = files.readTextFile(tab.id, path);
    if (content === undefined) await assert.rejects(read, { message: binary + path });
    else assert.deepEqual(await read, { path, content, size: bytes.length, encoding: 'utf8', ...marks });
  }
});

test('a text that comes back as it was read leaves the file as it was', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const files = new FileSystemService(terminalService);
  // The last text is not valid UTF-8: 0xfc and 0xdf decode to replacement signs, and writing those
  // back would destroy the letters.
  const texts = {
    plain: Buffer.from('Grüße\r\n'),
    marked: Buffer.from('\ufeffGrüße'),
    windows: utf16('\ufeff[Settings]\r\n'),
    latin: Buffer.from('Gr\xfc\xdfe', 'latin1'),
  };
  for (const [name, bytes] of Object.entries(texts)) {
    const path = join(directory, name);
    writeFileSync(path, bytes);
    const { content, lossy } = await files.readTextFile(tab.id, path);
    const writing = files.writeTextFile(tab.id, path, content);
    if (lossy) await assert.rejects(writing, /neither UTF-8 nor UTF-16/);
    else await writing;
    // Holds for both outcomes: a write that succeeds gives the same bytes, and one that is refused
    // has not touched the file.
    assert.deepEqual(readFileSync(path), bytes, name);
  }
});

test('no call reads or writes more than its limit', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const files = new FileSystemService(terminalService);
  const { id } = tab;
  const path = join(directory, 'five.json');
  writeFileSync(path, 'five!');
  assert.equal((await files.readTextFile(id, path, { maxBytes: 5 })).size, 5);
  // The limit is rounded down to 5, which five bytes still fit; a limit equal to the size is
  // allowed.
  assert.deepEqual(await files.readFileBase64(id, path, { maxBytes: 5.9 }), {
    path,
    contentBase64: 'Zml2ZSE=',
    size: 5,
    mimeType: 'application/json',
  });

  // Must not exist until the last write, because one refusal below relies on its absence.
  const target = join(directory, 'written');
  // A limit of 0.5 becomes 1 byte and not 0, as its message shows. The base64 text without padding
  // still decodes to five bytes, so its limit of 4 refuses it.
  const refusals: [() => Promise<unknown>, string][] = [
    [
      () => files.readTextFile(id, path, { maxBytes: 4 }),
      'File is too large for text read (5 bytes > 4 bytes).',
    ],
    [
      () => files.readFileBase64(id, path, { maxBytes: 0.5 }),
      'File is too large to transfer (5 bytes > 1 bytes).',
    ],
    [() => files.readTextFile(id, target), `File not found: ${target}`],
    [() => files.readFileBase64(id, directory), `Path is a directory: ${directory}`],
    [
      () => files.writeFileBase64(id, target, 'Zml2ZSE', { maxBytes: 4 }),
      'Payload is too large (5 bytes > 4 bytes).',
    ],
    [() => files.writeFileBase64(id, target, 5 as never), 'contentBase64 must be a base64 string.'],
  ];
  for (const [refusal, message] of refusals) await assert.rejects(refusal, { message });

  // White space is skipped and the URL-safe signs are accepted: `_`, `-` and `8` stand for 63, 62
  // and 60, whose first 16 bits are 0xff 0xef.
  await files.writeFileBase64(id, target, ' _-8\n');
  assert.deepEqual([...readFileSync(target)], [0xff, 0xef]);
});

test('a path that names no entry of its own deletes nothing', async (t) => {
  const { terminals, close } = await openTestTabs();
  t.after(close);
  const files = new FileSystemService(terminals);
  const directory = temporaryDirectory(t);
  mkdirSync(join(directory, 'x'));
  for (const id of ['local', 'alice']) {
    // Each of these ends at a current, parent or root directory once its dots are resolved;
    // `recursive` is set so that nothing but the path check can stop the deletion.
    for (const path of ['', '.', './', '..', '/', '//', 'x/..', `${directory}/.`, `${directory}/x/../`]) {
      await assert.rejects(
        files.deletePath(id, path, { recursive: true }),
        /is not deleted/,
        `${id} ${path}`,
      );
    }
  }
  assert.deepEqual(readdirSync(directory), ['x']);
});
