import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseSkillText } from './frontmatter.ts';

test('the fields stand between two lines of dashes, everything else is body', () => {
  const cases: [text: string, fields: Record<string, string>, body: string][] = [
    [
      '---\nname: a\r\ndescription : b: c \n---\n\n\n text\r\n',
      { name: 'a', description: 'b: c' },
      ' text\n',
    ],
    ['---\nname: a\n---', { name: 'a' }, ''],
    ['---\nname: a\n---- more\nbody', { name: 'a' }, '- more\nbody'],
    ['---\n---\nname: a\n---\nbody', { name: 'a' }, 'body'],
    ['---\n---\nbody\r\n', {}, '---\n---\nbody\r\n'],
    ['--- \nname: a\n---\n', {}, '--- \nname: a\n---\n'],
    ['---\nname: a\n', {}, '---\nname: a\n'],
    ['---\n# name: x\n  name: y\nmy-key: z\nname: a\nname: b\n---\n', { name: 'b' }, ''],
    [
      '---\na: "x\\n"\nb: \'y\'\nc: "z\nd: "\ne: |-\n---\n',
      { a: 'x\\n', b: 'y', c: '"z', d: '', e: '|-' },
      '',
    ],
    ['---\na: |\n  one\n    two\nb: >\n  three\n\n  four\n---\n', { a: 'one\ntwo', b: 'three' }, ''],
  ];
  for (const [text, fields, body] of cases) {
    const parsed = parseSkillText(text);
    assert.deepEqual(
      { fields: Object.fromEntries(parsed.fields), body: parsed.body },
      { fields, body },
      text,
    );
  }
});
