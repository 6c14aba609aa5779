import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OutputQueue } from './OutputQueue.ts';

function queueWithLimit(limit: number) {
  const parsed: string[] = [];
  const turns: ((lengthMs: number) => void)[] = [];
  const queue = new OutputQueue({
    parse: (text) => parsed.push(text),
    requestTurn: (turn) => turns.push(turn),
    limit: () => limit,
  });
  const drain = () => {
    for (const turn of turns) turn(0);
    return parsed.join('');
  };
  return { queue, parsed, drain };
}

test('an echo is shown at once, but never ahead of what waits', () => {
  const { queue, parsed, drain } = queueWithLimit(1e6);
  const flood = 'x'.repeat(100_000);
  for (const text of ['a', flood, 'b']) queue.write(text, false);
  assert.deepEqual(parsed, ['a']);
  assert.equal(drain(), `a${flood}b`);
  assert.ok(parsed.every((piece) => piece.length < 20_000));
});

test('beyond the limit the oldest text goes, and the modes that it switched stay', () => {
  const { queue, drain } = queueWithLimit(50_000);
  queue.write(`\x1b[?25l\x1b[?1049h\x1b[?25h${'x'.repeat(100_000)}`, false);
  queue.write('y'.repeat(40_000), false);
  const shown = drain();
  assert.match(shown, /skipped.*\r\n\x1b\[\?1049h\x1b\[\?25hx*y{40000}$/);
  assert.ok(shown.length < 50_200);
});
