import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MarkerScanner } from './MarkerScanner.ts';

const PRECMD = '\x1b]1337;korvash_precmd;ec=3;cwd_b64=L3RtcA==\x07';

/** Scans the chunks and answers the visible text and the reports, in order. */
function scan(chunks: string[]) {
  const found: (string | object)[] = [];
  const scanner = new MarkerScanner({
    text: (text) => {
      const last = found.at(-1);
      if (typeof last === 'string') found[found.length - 1] = last + text;
      else found.push(text);
    },
    shellReported: ({ event, exitCode, lines }) =>
      found.push(event === 'precmd' ? { exitCode } : { event, lines }),
    taskFinished: (taskId, exitCode) => found.push({ taskId, exitCode }),
  });
  for (const chunk of chunks) scanner.scan(chunk);
  return { found, scanner };
}

test('markers are found and removed wherever the output is split', () => {
  const output = `a_${PRECMD}\x1b[1mb\x1b[0m__KORVASH_TASK_FINISH__::id;ec=-1\nc\x1b]1337;korvash_precmd\x07d\x1b]1337;korvash_preexec;n=12\x07`;
  const expected = [
    'a_',
    { exitCode: 3 },
    '\x1b[1mb\x1b[0m',
    { taskId: 'id', exitCode: -1 },
    'c',
    { exitCode: undefined },
    'd',
    { event: 'preexec', lines: 12 },
  ];
  for (let first = 0; first <= output.length; first++) {
    const second = Math.min(output.length, first + 9);
    const chunks = [output.slice(0, first), output.slice(first, second), output.slice(second)];
    assert.deepEqual(scan(chunks).found, expected, `split at ${first} and ${second}`);
  }
});

test('a marker that another sequence cuts short reports nothing, and hides nothing behind the next one', () => {
  const cut = '\x1b]1337;korvash_precmd;ec=0;n=5;';
  for (const output of [`${cut}${PRECMD}$ `, `${cut}\x1b\\${PRECMD}$ `]) {
    for (let split = 0; split <= output.length; split++) {
      const { found } = scan([output.slice(0, split), output.slice(split)]);
      assert.deepEqual(found.slice(-2), [{ exitCode: 3 }, '$ '], `split at ${split}`);
      assert.doesNotMatch(found.join(''), /korvash/);
    }
  }
});

test('a line that only looks like a finished task is removed without a report', () => {
  assert.deepEqual(scan(['__KORVASH_TASK_FINISH__::ec=x\r\nnext']).found, ['next']);
  assert.deepEqual(scan(['__KORVASH_TASK_FINISH__::ec=3\rnext']).found, [
    { taskId: undefined, exitCode: 3 },
    'next',
  ]);
});

test('a marker without an end holds back a bounded amount of output', () => {
  const log = `\x1b]1337;korvash_precmd${'x'.repeat(20_000)}`;
  const { found, scanner } = scan(log.match(/.{1,1000}/gs) ?? []);
  scanner.scan('tail');
  assert.equal(found.join(''), `${log}tail`);
});
