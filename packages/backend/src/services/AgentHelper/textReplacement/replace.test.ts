/*
 * Checks `replace` from outside: a quote that is slightly off must change the one place that it
 * can mean, or the edit must fail with a telling message. Tables of small texts run through a few
 * shared assertions, and two tests use real manifests of the repository. The earlier tests cover
 * finding the place; the later ones cover files changed since they were quoted, where foreign
 * changes must survive, and the indentation of new lines. No case depends on another, so their
 * order has no meaning.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { AmbiguousQuoteError, replace } from './replace.ts';

/**
 * Also the beginning of the longer message that shows the lines as they are now; a case that
 * expects just this text expects no lines to be shown.
 */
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

/**
 * The new text is `$&` throughout, so `becomes` shows exactly what the edit took. In 'other
 * indentation' the quote has two blanks before `a` and the file has four; `$&` has none, two fewer
 * than the quoted line, so it lands at 4 - 2 = 2 blanks.
 */
const found: Record<string, Case> = {
  'the whole line, not the same words deeper down': {
    content: 'debug: false\nweb:\n  debug: false',
    quote: 'debug: false',
    becomes: '$&\nweb:\n  debug: false',
  },
  'the whole lines with their line end': {
    content: '# a\nb\na\nb\n',
    quote: 'a\nb\n',
    becomes: '# a\nb\n$&\n',
  },
  'the lines that are indented like the quote': {
    content: '\tif a:\n\tb\nif a:\n  b',
    quote: '    if a:\n      b',
    becomes: '\tif a:\n\tb\n$&',
  },
  'inside a line, inserted literally': { content: 'say hello', quote: 'hello', becomes: 'say $&' },
  'every occurrence': { content: 'a b a', quote: 'a', all: true, becomes: '$& b $&' },
  'every occurrence, however it stands in its line': {
    content: 'xfoo\n  foo\nfoo',
    quote: 'foo',
    all: true,
    becomes: 'x$&\n  $&\n$&',
  },
  'every occurrence of what the quote is nearly': {
    content: 'x a b\n  a b',
    quote: 'a  b',
    all: true,
    becomes: 'x $&\n  $&',
  },
  'the one line that holds nothing else, which keeps its indentation': {
    content: 'xfoo\nfoox\n  foo',
    quote: 'foo',
    becomes: 'xfoo\nfoox\n  $&',
  },
  'other indentation': {
    content: 'if\n    a\n      b\nend',
    quote: '  a\n    b',
    becomes: 'if\n  $&\nend',
  },
  'line feeds for CR LF': { content: 'a\r\nb\r\nc\r\n', quote: 'a\nb', becomes: '$&\r\nc\r\n' },
  'every occurrence, whatever its line ends': {
    content: 'a\nb\n-\r\na\r\nb\r\n',
    quote: 'a\nb',
    all: true,
    becomes: '$&\n-\r\n$&\r\n',
  },
  'words with other white space': { content: 'x = a  +  b;', quote: 'a + b', becomes: 'x = $&;' },
  'words broken into other lines': { content: '1\na b\nc d\n2', quote: 'a\nb c d', becomes: '1\n$&\n2' },
  'an escaped line break': { content: 'one\ntwo\nthree', quote: 'one\\ntwo', becomes: '$&\nthree' },
  'white space around the quote': { content: 'a word b', quote: '  word  ', becomes: 'a $& b' },
};

/**
 * In 'two blocks about as much like the quote', `listen 80;` is one edit from `listen 81;` (1 -
 * 1/10 = 0.9) and two from `listen 8080;` (1 - 2/12, about 0.83). The gap is within LEAD, so
 * neither block wins. In 'two blocks that are as near to the quote' the inner lines have no
 * character in common with the quoted one, but either block needs one changed line, which is a tie
 * again.
 */
const refused: Record<string, Case> = {
  'a quote found nowhere': { content: 'a\nb', quote: 'c', becomes: MISSING },
  'two identical lines': { content: 'same\nsame', quote: 'same', becomes: AMBIGUOUS },
  'two places that differ only in their line ends': {
    content: 'a\nb\n-\r\na\r\nb\r\n',
    quote: 'a\nb',
    becomes: AMBIGUOUS,
  },
  'words that stand only within lines': { content: 'xfoo\nfoox\n(foo)', quote: 'foo', becomes: AMBIGUOUS },
  'two lines that differ only in what the quote lacks': {
    content: ' a = 1\n\ta = 1',
    quote: 'a  =  1',
    becomes: AMBIGUOUS,
  },
  'two depths that the quote has neither of': {
    content: 'x:\n  a: 1\n  b: 2\ny:\n    a: 1\n    b: 2',
    quote: ' a: 1\n b: 2',
    becomes: AMBIGUOUS,
  },
  'an escaped line break that stands for two': {
    content: 'a\nb\n\na\nb',
    quote: 'a\\nb',
    becomes: AMBIGUOUS,
  },
  'two blocks about as much like the quote': {
    content: '{\nlisten 81;\n}\n{\nlisten 8080;\n}',
    quote: '{\nlisten 80;\n}',
    becomes: AMBIGUOUS,
  },
  'blanks that match only empty lines': { content: 'a\n\nb', quote: '  ', all: true, becomes: MISSING },
  'blanks in an empty file': { content: '', quote: '  ', becomes: MISSING },
  'two lines that stand far apart': {
    content: 'begin\nprecious\nwork\nend',
    quote: 'begin\nend\n',
    becomes: MISSING,
  },
  'two blocks that are as near to the quote': {
    content: '{\naaaa\n}\n{\nbbbb\n}',
    quote: '{\n0123\n}',
    becomes: AMBIGUOUS,
  },
};

test('a quote that is slightly off finds its one place', async () => {
  for (const [name, { content, quote, all, becomes }] of Object.entries(found)) {
    // As a pattern of `String.prototype.replace`, `$&` would put the matched text back; finding it
    // in the result proves that new text goes in literally.
    assert.equal(await replace(content, quote, '$&', all), becomes, name);
  }
});

test('a quote that could mean something else is refused', async () => {
  for (const [name, { content, quote, all, becomes: message }] of Object.entries(refused)) {
    // The whole message is compared strictly, so a passage or line numbers appended to it would
    // fail the case.
    await assert.rejects(replace(content, quote, 'new', all), { message }, name);
  }
});

test('a refused quote shows its lines with all that has come between them', async () => {
  // For three lines the strict search in `findChangedQuote` allows ceil(3 * 0.5) - 1 = 1 change,
  // and four lines have come in here. With `mayHaveGrown` the limit is 2 * 20 - 1 = 39, and the
  // run from `one` to `three` costs 4.
  const content = 'top\none\nnew\nnew\ntwo\nnew\nnew\nthree\nend';
  for (const now of [content, content.replace('two\nnew\nnew', 'two')]) {
    const shown = now.replace('top\n', '').replace('\nend', '');
    await assert.rejects(replace(now, 'one\ntwo\nthree', '1\ntwo\nthree'), {
      message: `${MISSING}. The lines that it seems to mean are now:\n${shown}`,
    });
  }
});

test('a quote that fits several places names their lines', async () => {
  const whereabouts = async (content: string, quote: string) => {
    // The catch turns the rejection into a value; an edit that succeeds gives a string and fails
    // the next assertion.
    const error = await replace(content, quote, 'new').catch((error: unknown) => error);
    assert.ok(error instanceof AmbiguousQuoteError);
    return error.whereabouts;
  };
  // The indented fourth line is not named: lines that equal the quote exactly go before those that
  // match but for white space.
  assert.match(await whereabouts('a\nb\na\n a', 'a'), /: 1, 3\.$/);
  assert.match(await whereabouts('b\n'.repeat(1000), 'b'), /: 1, 2, .*10 and others\.$/);
});

test('every line of a file that is quoted exactly changes itself or is refused', async () => {
  // The closing slash matters: without it, resolving a name would replace the last directory
  // instead of going into it.
  const directory = new URL('../../../../../../', import.meta.url);
  const manifests = ['package.json', 'biome.json', 'tsconfig.json', 'package-lock.json'];
  for (const name of manifests) {
    const lines = readFileSync(new URL(name, directory), 'utf8').split('\n').slice(0, 400);
    const content = lines.join('\n');
    for (const [index, line] of lines.entries()) {
      if (line === '') continue;
      // A refusal is a valid outcome, since manifests repeat lines such as closing braces; a
      // change at another index is not.
      const result = await replace(content, line, 'new').catch(() => undefined);
      if (result !== undefined) assert.equal(result, lines.with(index, 'new').join('\n'), `${name}: ${line}`);
    }
  }
});

test('a tolerant match takes in all that the quote names', async () => {
  const continued = 'run \\\n\t-a \\\n\t-b \\\n\t-c\n';
  // A line end that the quote has and the new text lacks stays in the file, or `d` and `b` would
  // run together; behind a quoted backslash it goes, which joins `a ` and `b`. An empty new text
  // removes the whole lines, CR LF included.
  const cases: [content: string, quote: string, replacement: string, result: string][] = [
    [continued, '  -a \\\n  -b \\\n', '  -a \\\n  -x \\\n', 'run \\\n\t-a \\\n\t-x \\\n\t-c\n'],
    ['a\r\nb\r\nc\r\n', 'a\nb\n', 'x\n', 'x\r\nc\r\n'],
    ['a\r\nb\r\nc\r\n', 'a\nb\n', '', 'c\r\n'],
    ['a\nb\nc', 'a\\nb', 'a\\nd', 'a\nd\nc'],
    ['a\nb\n', 'a\n', 'd', 'd\nb\n'],
    ['a \\\nb\n', 'a \\\n', 'a ', 'a b\n'],
    ['x = f(a,\n  b);', 'f(a,\n  b)', 'f(a,\n  c)', 'x = f(a,\n  c);'],
  ];
  for (const [content, quote, replacement, result] of cases) {
    assert.equal(await replace(content, quote, replacement), result);
  }
});

/**
 * `22` and `yes` occur once each, so `SSHD.replace` in the expected results hits the line that is
 * meant.
 */
const SSHD = 'Port 22\nPermitRootLogin no\nPasswordAuthentication yes\nX11Forwarding no\n';

test('what somebody has changed since it was read stays, and the rest of the edit is made', async () => {
  // Lines that the quote and the new text have in common are not written, so the file keeps its
  // own version of them: in 'a removed line', `b` does not come back although the new text holds
  // it. In 'other white space within a line' the untouched command keeps its inner tab, while the
  // replaced one gets the file's indentation and the new text's blank.
  const cases: Record<string, [content: string, quote: string, wanted: string, result: string]> = {
    'a changed line': [
      SSHD,
      'Port 22\nPermitRootLogin yes\nPasswordAuthentication yes',
      'Port 2222\nPermitRootLogin yes\nPasswordAuthentication yes',
      SSHD.replace('22', '2222'),
    ],
    'a changed first line': [
      SSHD,
      'Port 23\nPermitRootLogin no\nPasswordAuthentication yes\n',
      'Port 23\nPermitRootLogin no\nPasswordAuthentication no\nUseDNS no\n',
      SSHD.replace('yes', 'no\nUseDNS no'),
    ],
    'an added line': [
      'location / {\n  deny all;\n  root /a;\n  index a;\n}',
      'location / {\n  root /a;\n  index a;\n}',
      'location / {\n  root /b;\n  index a;\n}',
      'location / {\n  deny all;\n  root /b;\n  index a;\n}',
    ],
    'a removed line': ['a\nc\nd\n', 'a\nb\nc\nd', 'a\nb\nc\ne', 'a\nc\ne\n'],
    'a removed blank line': ['a\nb\nc\n', 'a\n\nb\nc', 'a\n\nb\nd', 'a\nb\nd\n'],
    'other white space within a line': [
      'all:\n\tcc\t-c a.c\n\tcc\t-c b.c\n',
      'all:\n    cc -c a.c\n    cc -c b.c',
      'all:\n    cc -c a.c\n    cc -c d.c',
      'all:\n\tcc\t-c a.c\n\tcc -c d.c\n',
    ],
    'a changed line behind other indentation': [
      '  a: 1\n  b: 3\n  c: 4',
      'a: 1\nb: 2\nc: 4',
      'a: 1\nb: 2\nc: 5',
      '  a: 1\n  b: 3\n  c: 5',
    ],
  };
  for (const [name, [content, quote, wanted, result]] of Object.entries(cases)) {
    assert.equal(await replace(content, quote, wanted), result, name);
  }
});

test('no edit of a real file undoes a line that was changed behind it', async () => {
  const manifest = new URL('../../../../../../package.json', import.meta.url);
  const old = readFileSync(manifest, 'utf8').split('\n');
  for (let start = 0; start + 5 < old.length; start++) {
    const quote = old.slice(start, start + 5);
    // The edit changes the second line of the window and somebody the fourth, so writing the whole
    // window back would undo the foreign change.
    const wanted = quote.with(1, '  "by the agent": 1,');
    const content = old.with(start + 3, '  "by somebody": 1,').join('\n');
    const result = await replace(content, quote.join('\n'), wanted.join('\n')).catch(() => content);
    assert.match(result, /by somebody/, quote.join('\n'));
  }
});

test('an edit of lines that have changed since is refused with the lines as they are', async () => {
  // Several cases end in `carryOver`. For the added line, `b` stands at 1 and `c` at 3, not 2, so
  // `findRun` finds no run to delete. For the two equal lines, the quote counts `item` twice and
  // the file once. For the other block, `replicas: 2` stands twice, so the line that goes is not
  // telling. For the two depths, the neighbours of `d: 3` were quoted at one depth but stand at
  // two, and `indentLike` gives up.
  const cases: Record<string, [content: string, quote: string, wanted: string]> = {
    'the changed line itself': [SSHD, 'Port 22\nPermitRootLogin yes\nPasswordAuthentication yes', 'Port 22'],
    'an added line among those that go': ['a\nb\nnew\nc\nd', 'a\nb\nc\nd', 'a\nd'],
    'one of two equal lines, of which one is gone': ['x\nitem\ny\nz', 'x\nitem\nitem\ny\nz', 'x\nitem\ny\nz'],
    'a number that has grown': ['replicas: 10', 'replicas: 1', 'replicas: 3'],
    'a last line that goes on now': [
      'Port 22\nAllowUsers bob eve\n',
      'Port 22\nAllowUsers bob',
      'Port 22\nAllowUsers amy',
    ],
    'a line to delete that goes on now': ['AllowUsers bob eve\nPort 22', 'AllowUsers bob\n', ''],
    'another block, which has come nearer to the quote than its own': [
      'image: b\nrestart: no\nreplicas: 2\nport: 80\n---\nimage: a:2\nrestart: yes\nreplicas: 2\nport: 80',
      'image: a\nrestart: no\nreplicas: 2\nport: 80',
      'image: a\nrestart: no\nreplicas: 3\nport: 80',
    ],
    'a place between two depths that were quoted at one': [
      'a:\n  b: 1\nc: 2',
      'a:\nb: 1\nc: 2',
      'a:\nb: 1\nd: 3\nc: 2',
    ],
  };
  for (const [name, [content, quote, wanted]] of Object.entries(cases)) {
    // Goes into the pattern unescaped, so a new case needs a first line without characters that
    // are special in regular expressions.
    const start = content.split('\n')[0];
    await assert.rejects(
      replace(content, quote, wanted),
      { message: new RegExp(`^oldString .* now:\n${start}`) },
      name,
    );
  }
});

test('an edit of a block that is gone does not land in the one that stood beside it', async () => {
  const block = (name: string, port: number) => `server {\n  name ${name};\n  port ${port};\n  tls on;\n}\n`;
  // By the text alone, `b` on port 80 could be `a` renamed: one line differs, and `port 80;`
  // stands once. What was read before tells that `b` already stood beside `a`.
  const cases: [content: string, result: string | undefined][] = [
    [block('b', 80), undefined],
    [block('b', 81), undefined],
    // Somebody has renamed it.
    [block('c', 80) + block('b', 81), block('c', 90) + block('b', 81)],
  ];
  for (const [content, result] of cases) {
    // `c` is taken out because it is `a` under its new name and did not exist at the time of
    // reading; the other two contents hold no `c` and stay whole.
    const asRead = block('a', 80) + content.replace(block('c', 80), '');
    const edited = replace(content, block('a', 80), block('a', 90), false, () => asRead);
    assert.equal(await edited.catch(() => undefined), result);
  }
});

test('new lines are indented like those that they replace', async () => {
  // In the second case the new lines already have the file's indentation and must not be shifted
  // again. In the third, four blanks of the quote make one tab, (4 - 0) / (2 - 1), so the inner
  // `b()` at eight blanks gets one tab more than the line it follows: three.
  const cases: [content: string, quote: string, wanted: string, result: string][] = [
    [
      'web:\n  port: 80\n  tls: on\n',
      'port: 80\ntls: on',
      'port: 81\ntls: off',
      'web:\n  port: 81\n  tls: off\n',
    ],
    [
      'web:\n  port: 80\n  tls: on\n',
      'port: 80\ntls: on',
      '  port: 81\n  tls: on',
      'web:\n  port: 81\n  tls: on\n',
    ],
    [
      '\tif a:\n\t\tb()\n\tc()',
      'if a:\n    b()\nc()',
      'if a:\n    if d:\n        b()\nc()',
      '\tif a:\n\t\tif d:\n\t\t\tb()\n\tc()',
    ],
    [
      '    x = 1\n    y = 2',
      'x = 1\ny = 2',
      'if z:\n  x = 1\n  y = 2',
      '    if z:\n      x = 1\n      y = 2',
    ],
  ];
  for (const [content, quote, wanted, result] of cases)
    assert.equal(await replace(content, quote, wanted), result);
});
