/*
 * Checks the cutting of Markdown twice: against fixed texts with their expected blocks, and on a
 * text that grows by one character, where the incremental splitter must match a full read at every
 * length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMarkdownSplitter, splitMarkdownBlocks } from './splitMarkdownBlocks.ts';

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
    // A fenced block is written as its language, a colon and its code, so one without a language
    // begins with the colon.
    assert.deepEqual(
      blocks.map(({ text, language }) => (language === undefined ? text : `${language}:${text}`)),
      expected,
    );
  }
});

test('a text that grows letter by letter is cut as if it were read anew each time', () => {
  // Each item takes 1603 characters, so two exceed the limit of 3000 and the third begins a new
  // block.
  const long = `- ${'x'.repeat(1600)}\n`.repeat(3);
  const source = `# a\r\n\r\nb\n\n1. c\n\n12. d\n\ne\n\`\`\`f\` g\n\n~~~sh\nh\n\n~~~\n\n  i\n\n<div>\n\nj\n\n</div>\n\n${long}\nk\n\nl\n\nm`;
  const split = createMarkdownSplitter();
  for (let length = 0; length <= source.length; length++) {
    const text = source.slice(0, length);
    assert.deepEqual(split(text, false), splitMarkdownBlocks(text, false));
  }
  // Does not continue the earlier text, so no kept block may survive.
  assert.deepEqual(split('Other', false), splitMarkdownBlocks('Other', false));
});
