/*
 * Checks the pure text functions behind the memory: splitting into entries, search, adding a note
 * under a cap, and recall for a prompt. Expected texts are exact, since line feeds and order are
 * part of the result.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { appendMemoryNote } from './appendMemoryNote.ts';
import { DEFAULT_MEMORY_CONTENT } from './FileMemoryStore.ts';
import { parseMemoryEntries, searchMemory } from './memoryEntries.ts';
import { recallForPrompt } from './recallForPrompt.ts';

test('headings, bullets and long lines are entries of their section', () => {
  assert.deepEqual(parseMemoryEntries(DEFAULT_MEMORY_CONTENT), []);
  const plain = 'x'.repeat(24);
  // The plain line of 24 characters is dropped and the one of 25 stays. Neither "+" nor "1." marks
  // an entry, and a level-3 heading leaves the section as it was.
  const memory = `# Memory\r\n- use apt\r\n## Web \r\n${plain}\r\n${plain}y\r\n### Deep\r\n+ plus\r\n1. one`;
  assert.deepEqual(
    parseMemoryEntries(memory).map(({ text, section, position }) => [position, text, section]),
    [
      [0, '- use apt', undefined],
      [1, '## Web', 'Web'],
      [2, `${plain}y`, 'Web'],
      [3, '### Deep', 'Web'],
    ],
  );
  const [entry] = parseMemoryEntries('- Restart nginx.service via systemctl on host-01');
  assert.deepEqual(entry?.tokens, ['restart', 'nginx.service', 'systemctl', 'host-01']);
});

test('search ranks by shared words, newer entries first among equals', () => {
  const memory = '- nginx old\n- other\n- nginx new\n- nginx NGINX twice';
  assert.deepEqual(
    searchMemory(memory, 'the nginx').map(({ text }) => text),
    ['- nginx NGINX twice', '- nginx new', '- nginx old'],
  );
  // Position 2 of 4 entries with one shared word gives 0.6 + 0.4 * 2 / 4 = 0.8.
  assert.ok(Math.abs(searchMemory(memory, 'nginx', 2)[1]!.score - 0.8) < 1e-9);
  // Stop words and words under three characters leave no tokens; a negative or NaN limit cuts the
  // hits to none.
  for (const [query, limit] of [
    ['the via', 10],
    ['ab', 10],
    ['nginx', -1],
    ['nginx', Number.NaN],
  ] as const) {
    assert.deepEqual(searchMemory(memory, query, limit), []);
  }
});

test('a note becomes the last line and replaces what says the same', () => {
  const cases: [memory: string, note: string, result: string][] = [
    ['', 'first', 'first\n'],
    ['# Memory\n\n* Use   APT\n- keep\n', '- use apt', '# Memory\n\n- keep\n\n- use apt\n'],
    ['- a\r\n\r\n\r\n- b', 'two\r\nlines', '- a\n\n- b\n\ntwo lines\n'],
  ];
  for (const [memory, note, result] of cases) assert.equal(appendMemoryNote(memory, note), result);
});

test('over its cap the memory loses what is oldest, never its title or the new note', () => {
  const bullets = Array.from({ length: 100 }, (_, i) => `- note ${String(i).padStart(13, '0')}`);
  // The cap of 500 is raised to 1000. Bullets of 21 characters with their line feed are kept from
  // the end until they pass 900, which leaves 43 of them and 920 characters in all.
  const capped = appendMemoryNote(`# Memory\n\n${bullets.join('\n')}\n`, '- new', 500);
  assert.ok(capped.startsWith('# Memory\n\n- note '));
  assert.ok(capped.endsWith(`${bullets.at(-1)}\n\n- new\n`));
  assert.ok(capped.length > 900 && capped.length < 1000, `${capped.length} characters`);

  const long = 'x'.repeat(5000);
  // The overlong line stands below the title, first without a title, and as the title itself.
  for (const memory of [`# Memory\n${long}\n- recent`, `${long}\n- recent`, `# ${long}\n- recent`]) {
    const cut = appendMemoryNote(memory, '- new', 1000);
    assert.ok(cut.endsWith('- recent\n\n- new\n'), memory.slice(0, 20));
    assert.ok(cut.startsWith(memory.slice(0, 50)));
    assert.ok(cut.length <= 1001);
  }
  // A note beyond the cap keeps 1000 characters, and the closing line feed makes 1001.
  assert.equal(appendMemoryNote('# Memory', long, 1000).length, 1001);
});

test('a prompt recalls all that fits, else matches, else the newest entries in file order', () => {
  const filler = (name: string) => `- ${name} ${'.'.repeat(600 - name.length)}`;
  const [a, b, c, d] = ['alpha', 'beta', 'gamma', 'delta'].map(filler) as [string, string, string, string];
  const memory = ['# Memory', a, '## One', b, '## Two', c, d, '## Empty', ''].join('\n');

  assert.equal(recallForPrompt(memory, { maxChars: memory.length }), memory);
  // Each filler line has 603 characters, so this expected text is well over the 500 asked for
  // below.
  const newest = ['## One', b, '## Two', c, d, '## Empty'].join('\n');
  assert.equal(recallForPrompt(memory, { maxChars: 500 }), newest);
  assert.equal(recallForPrompt(memory, { query: 'of it', maxChars: 500 }), newest);
  assert.equal(recallForPrompt(memory, { query: 'beta', maxChars: 500 }), ['## One', b].join('\n'));
  assert.equal(recallForPrompt(memory, { query: 'alpha delta' }), memory);

  const tight = [
    '# Memory',
    '## One',
    filler('a'),
    filler('b'),
    '## Two',
    filler('c'),
    `- ${'d'.repeat(1380)}`,
  ];
  // The last three lines take 6 + 603 + 1382 characters and two line feeds, 1993 in all; the
  // filler before them would pass 2000.
  assert.equal(recallForPrompt(tight.join('\n'), { maxChars: 2000 }), tight.slice(4).join('\n'));
});
