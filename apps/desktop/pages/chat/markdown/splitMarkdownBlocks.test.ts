import assert from 'node:assert/strict';
import { test } from 'node:test';
import { splitMarkdownBlocks } from './splitMarkdownBlocks.ts';

test('a text is cut only where nothing reaches across', () => {
  const cases: [string, string[]][] = [
    ['a\nb\n\n\n# c', ['a\nb', '# c']],
    ['1. a\n\n   more\n\n1. b\n\nc', ['1. a\n\n   more\n\n1. b', 'c']],
    ['a\n````sh\nx\n\n```\n````\nb', ['a', 'sh:x\n\n```', 'b']],
    ['- a\n  ```\n  x\n\n  ```\n- b', ['- a\n  ```\n  x\n\n  ```\n- b']],
    ['```\nopen\n\n[x]: y', [':open\n\n[x]: y']],
    ['```a``` b\n\nc', ['```a``` b', 'c']],
    ['<details>\n\na\n\n</details>\n\nb', ['<details>\n\na\n\n</details>', 'b']],
    ['a[^1]\n\n[^1]: b', ['a[^1]\n\n[^1]: b']],
  ];
  for (const [source, expected] of cases) {
    const blocks = splitMarkdownBlocks(source, true);
    assert.deepEqual(
      blocks.map(({ text, language }) => (language === undefined ? text : `${language}:${text}`)),
      expected,
    );
  }
});
