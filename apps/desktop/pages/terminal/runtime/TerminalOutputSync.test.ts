import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { BufferDelta } from '@tovrel/shared/terminals/BufferDelta.ts';
import type { TabScreen } from '@tovrel/shared/terminals/TabScreen.ts';
import { GAP_MARK, TerminalOutputSync } from './TerminalOutputSync.ts';

/** A push, or the host's answer to the oldest open read: the screen when that is from 0. */
type Step = ['push' | 'answer', data: string, offset: number, modes?: string] | 'read' | 'fail';

/** In what is shown, a screen stands in brackets, replayed text in capitals, "|" is a reset and "~" a loss. */
const CASES: [name: string, steps: Step[], shown: string, readsFrom: number[]][] = [
  [
    'overlaps are trimmed',
    ['read', ['answer', 'abc', 3], ['push', 'bc', 3], ['push', 'cde', 5], ['push', '', 9], ['push', 'f', 6]],
    '[abc]def',
    [0],
  ],
  [
    'what lies between is gone',
    [
      ['push', 'a', 1],
      ['push', 'f', 6],
      ['answer', 'ef', 6, '<m>'],
    ],
    'a~<m>ef',
    [1],
  ],
  [
    'what was pushed during the first read is not shown twice',
    ['read', ['push', 'cd', 4], ['push', 'efg', 7], ['answer', 'abcde', 5], ['push', 'gh', 8]],
    '[abcde]fgh',
    [0],
  ],
  [
    'what was pushed during a later read is live',
    [['push', 'a', 1], 'read', ['push', 'cd', 4], ['answer', 'bcde', 5], ['push', 'ef', 6]],
    'aBcdef',
    [1],
  ],
  ['a failed read leaves the pushes', ['read', ['push', 'ab', 2], 'fail'], 'ab', [0]],
  [
    'a gap is fetched',
    [
      ['push', 'a', 1],
      ['push', 'd', 4],
      ['push', 'f', 6],
      ['answer', 'bcdef', 6],
    ],
    'abcdef',
    [1],
  ],
  [
    'a push reaches further back than the host',
    [
      ['push', 'a', 1],
      ['push', 'defg', 7],
      ['answer', 'fg', 7],
    ],
    'a~defg',
    [1],
  ],
  [
    'a read that begins beyond the pushes leaves no hole',
    [
      ['push', 'a', 1],
      ['push', 'cd', 4],
      ['answer', 'fg', 7],
      ['push', 'efg', 7],
    ],
    'a~cdefg',
    [1],
  ],
  [
    'a new tab of the id, shorter',
    ['read', ['answer', 'old', 3], ['push', 'n', 1], ['answer', '', 2], ['answer', 'ne', 2]],
    '[old]|[ne]',
    [0, 3, 0],
  ],
  [
    'a new tab of the id, longer',
    [
      ['push', 'old', 3],
      ['push', 'newer', 5],
    ],
    'old|newer',
    [],
  ],
  [
    'a new tab of the id, found by a view',
    [['push', 'old', 3], 'read', ['answer', '', 1], ['answer', 'n', 1]],
    'old|[n]',
    [3, 0],
  ],
  [
    'a push that a read has overtaken is no new tab',
    ['read', ['answer', 'abc', 3], ['push', 'a', 1], ['answer', '', 3]],
    '[abc]',
    [0, 3],
  ],
];

for (const [name, steps, expected, readsFrom] of CASES) {
  test(name, async () => {
    let shown = '';
    const asked: number[] = [];
    const open: PromiseWithResolvers<BufferDelta & TabScreen>[] = [];
    const readDelta = (from: number) => {
      asked.push(from);
      open.push(Promise.withResolvers());
      return open.at(-1)!.promise;
    };
    const sync = new TerminalOutputSync(
      { readScreen: () => readDelta(0), readDelta },
      {
        begin({ data }) {
          shown += `[${data}]`;
        },
        write(text, isReplay) {
          shown += (isReplay ? text.toUpperCase() : text).replace(GAP_MARK, '~');
        },
        reset() {
          shown += '|';
        },
      },
    );
    for (const step of steps) {
      if (step === 'read') sync.syncBufferedOutput();
      else if (step === 'fail') open.shift()!.reject(new Error('lost'));
      else if (step[0] === 'push') sync.push({ data: step[1], offset: step[2] });
      else open.shift()!.resolve({ data: step[1], offset: step[2], modes: step[3], cols: 80, rows: 24 });
      await settled();
    }
    assert.deepEqual([shown, asked], [expected, readsFrom]);
  });
}
