// How long does a tolerant edit of a large file take, and for how long does it keep the event loop to itself?
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import { replace } from '@tovrel/backend/services/AgentHelper/textReplacement/replace.ts';

const LINES = 100_000;
const QUOTE_LINES = 200;
const LONG_LINE = 50_000;
const MAX_MISS_MS = 1000;
const MAX_PAUSE_MS = 50;

/**
 * Every tenth line is the same closing brace, so it makes an ambiguous anchor; the others are
 * unique through their index. Index 3 gives `const value3 = compute(21, 'item 3');`, index 9 gives
 * `}`.
 */
const sourceLine = (index: number) =>
  index % 10 === 9 ? '  }' : `    const value${index} = compute(${index * 7}, 'item ${index % 97}');`;
const file = Array.from({ length: LINES }, (_, index) => sourceLine(index)).join('\n');
const linesOf = (from: number, change: (line: string) => string) =>
  Array.from({ length: QUOTE_LINES }, (_, index) => change(sourceLine(from + index))).join('\n');
const unknownLines = Array.from(
  { length: QUOTE_LINES },
  (_, index) => `## PARAGRAPH ${index}: %%%%%%%%`,
).join('\n');

/** Two blocks with the quote's anchors, whose long inner lines must be told apart. */
const longLine = (seed: number) =>
  Array.from({ length: LONG_LINE }, (_, index) => (((index * seed) ^ (index >> 3)) % 36).toString(36)).join(
    '',
  );
const longBlocks = [3, 5].map((seed) => `begin\n${longLine(seed)}\nend`).join('\n');

const cases: Record<string, { content: string; quote: string; isMiss?: boolean }> = {
  'hit, exact': { content: file, quote: linesOf(LINES - 500, (line) => line) },
  'hit, other indentation': { content: file, quote: linesOf(LINES - 500, (line) => line.trim()) },
  'hit, inner lines changed': {
    content: file,
    quote: linesOf(LINES - 501, (line) => (line.endsWith("3');") ? 'changed' : line)),
  },
  miss: { content: file, quote: unknownLines, isMiss: true },
  'miss, anchors on every tenth line': { content: file, quote: `}\n${unknownLines}\n}`, isMiss: true },
  'miss, anchors before one far end': {
    content: `${file}\nend`,
    quote: `}\n${unknownLines}\nend`,
    isMiss: true,
  },
  [`two blocks of lines of ${LONG_LINE} characters`]: {
    content: longBlocks,
    quote: `begin\n${longLine(3).slice(0, -9)}\nend`,
    isMiss: true,
  },
};

let slowestMiss = 0;
let longestPause = 0;
for (const [name, { content, quote, isMiss = false }] of Object.entries(cases)) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  // Lets the monitor's timer get going; the reset then drops what start-up and the previous case
  // left behind.
  await setTimeout(20);
  delay.reset();
  const start = performance.now();
  const found = await replace(content, quote, `${quote}\nreplacement`).then(
    () => true,
    () => false,
  );
  const elapsed = performance.now() - start;
  // The monitor notices a blocked loop only when its own timer fires afterwards, so a pause at the
  // very end needs this moment to be recorded.
  await setTimeout(5);
  delay.disable();
  // Both flags equal means a hit where a miss was due, or the reverse; the timing of a wrong
  // result would mean nothing.
  if (found === isMiss) throw new Error(`The case "${name}" did not end as it must.`);
  // The histogram counts in nanoseconds.
  const pause = delay.max / 1e6;
  console.log(`${name}: ${elapsed.toFixed(0)} ms, longest pause ${pause.toFixed(0)} ms`);
  if (isMiss) slowestMiss = Math.max(slowestMiss, elapsed);
  longestPause = Math.max(longestPause, pause);
}
console.log(
  `slowest miss ${slowestMiss.toFixed(0)} ms (at most ${MAX_MISS_MS}), ` +
    `longest event-loop pause ${longestPause.toFixed(0)} ms (at most ${MAX_PAUSE_MS})`,
);
