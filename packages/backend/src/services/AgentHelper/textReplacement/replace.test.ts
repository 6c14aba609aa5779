import assert from 'node:assert/strict';
import { test } from 'node:test';
import { replace } from './replace.ts';

const MISSING = 'oldString not found in content';
const AMBIGUOUS =
  'Found multiple matches for oldString. Provide more surrounding lines in oldString to identify the correct match.';

interface Case {
  content: string;
  quote: string;
  all?: boolean;
  /** The new content, or the failure. */
  becomes: string;
}

const found: Record<string, Case> = {
  'inside a line, inserted literally': { content: 'say hello', quote: 'hello', becomes: 'say $&' },
  'every occurrence': { content: 'a b a', quote: 'a', all: true, becomes: '$& b $&' },
  'the one line that is more than the text found twice': {
    content: 'xfoo\nfoox\n  foo',
    quote: 'foo',
    becomes: 'xfoo\nfoox\n$&',
  },
  'other indentation': { content: 'if\n    a\n      b\nend', quote: '  a\n    b', becomes: 'if\n$&\nend' },
  'line feeds for CR LF': { content: 'a\r\nb\r\nc\r\n', quote: 'a\nb', becomes: '$&\nc\r\n' },
  'a stale line between two anchors': { content: '(\nnew\n)\nz', quote: '(\nold\n)', becomes: '$&\nz' },
  'a block with a line that the quote lacks': {
    content: 'web:\n  name: x\n  port: 80\n  tls: on\nend',
    quote: 'web:\n  port: 80\n  tls: on\nend',
    becomes: '$&',
  },
  'the more similar of two blocks': {
    content: '{\nzzzzz\n}\n{\napple pie\n}',
    quote: '{\napple tie\n}',
    becomes: '{\nzzzzz\n}\n$&',
  },
  'words with other white space': { content: 'x = a  +  b;', quote: 'a + b', becomes: 'x = $&;' },
  'words broken into other lines': { content: '1\na b\nc d\n2', quote: 'a\nb c d', becomes: '1\n$&\n2' },
  'an escaped line break': { content: 'one\ntwo\nthree', quote: 'one\\ntwo', becomes: '$&\nthree' },
  'white space around the quote': { content: 'a word b', quote: '\n word\n', becomes: 'a $& b' },
};

const refused: Record<string, Case> = {
  'a quote found nowhere': { content: 'a\nb', quote: 'c', becomes: MISSING },
  'two identical lines': { content: 'same\nsame', quote: 'same', becomes: AMBIGUOUS },
  'blanks that match only empty lines': { content: 'a\n\nb', quote: '  ', all: true, becomes: MISSING },
  'blanks in an empty file': { content: '', quote: '  ', becomes: MISSING },
  'two lines that stand far apart': {
    content: 'begin\nprecious\nwork\nend',
    quote: 'begin\nend\n',
    becomes: MISSING,
  },
  'a block much longer than the quote and unlike it': {
    content: `begin\n${'precious work\n'.repeat(20)}end`,
    quote: 'begin\n0123456789\nend',
    becomes: MISSING,
  },
  'two blocks unlike the quote': {
    content: '{\naaaa\n}\n{\nbbbb\n}',
    quote: '{\n0123\n}',
    becomes: MISSING,
  },
};

test('a quote that is slightly off finds its one place', async () => {
  for (const [name, { content, quote, all, becomes }] of Object.entries(found)) {
    assert.equal(await replace(content, quote, '$&', all), becomes, name);
  }
});

test('a quote that could mean something else is refused', async () => {
  for (const [name, { content, quote, all, becomes: message }] of Object.entries(refused)) {
    await assert.rejects(replace(content, quote, 'new', all), { message }, name);
  }
});

test('long lines are compared exactly', async () => {
  const line = (character: string) => `${'0123456789'.repeat(30)}é${character.repeat(300)}`;
  const block = (character: string) => `{\n${line(character)}\n}`;
  const content = `${block('a')}\n${block('b')}`;
  assert.equal(await replace(content, `{\n${line('b').slice(5)}\n}`, 'new'), `${block('a')}\nnew`);
});

test('a tolerant match takes in all that the quote names', async () => {
  const nested = 'location /a {\n  if ($x) {\n    return 403;\n  }\n  root /a;\n}\n';
  const continued = 'run \\\n\t-a \\\n\t-b \\\n\t-c\n';
  const cases: [content: string, quote: string, replacement: string, result: string][] = [
    [
      nested,
      nested.replace('403', '404').trimEnd(),
      'location /a {\n  root /b;\n}',
      'location /a {\n  root /b;\n}\n',
    ],
    [continued, '  -a \\\n  -b \\\n', '  -a \\\n  -x \\\n', 'run \\\n  -a \\\n  -x \\\n\t-c\n'],
    ['a\r\nb\r\nc\r\n', 'a\nb\n', 'x\n', 'x\r\nc\r\n'],
    ['a\r\nb\r\nc\r\n', 'a\nb\n', '', 'c\r\n'],
  ];
  for (const [content, quote, replacement, result] of cases) {
    assert.equal(await replace(content, quote, replacement), result);
  }
});
