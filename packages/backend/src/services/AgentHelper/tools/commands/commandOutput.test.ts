import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatCommandOutputSlice, truncateCommandOutput } from './commandOutput.ts';

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index + 1).join('\n');
const MAX_BYTES = 51_200;

test('a long output keeps its ends and says where the middle can be read', () => {
  const truncate = (output: string) => truncateCommandOutput(output, 'c1', 't1');
  assert.equal(truncate(`a\r\nb\n\n`), 'a\nb');
  assert.equal(truncate('x'.repeat(30_000)), 'x'.repeat(30_000));
  assert.equal(truncate(numbers(200)), numbers(200));
  assert.match(
    truncate(numbers(201)),
    /^00001\| 1\n[\s\S]*\n00060\| 60\n\.{5}\| \.\.\. omitted lines 61 - 141\. Use read_command_output .*, history_command_match_id=c1, terminalId=t1\n00142\| 142\n[\s\S]*\n00201\| 201$/,
  );
  assert.equal(truncate('x'.repeat(1_000_000)), `${'x'.repeat(2000)}...`);

  const wide = truncate(Array(100).fill('é'.repeat(1000)).join('\n'));
  const [shown, marker] = [wide.slice(0, wide.lastIndexOf('\n')), wide.slice(wide.lastIndexOf('\n'))];
  assert.ok(Buffer.byteLength(shown) <= MAX_BYTES && Buffer.byteLength(shown) > MAX_BYTES - 4);
  assert.ok(!shown.includes('\uFFFD'));
  assert.match(marker, /^\n\.{5}\| \.\.\. output truncated\. /);
});

test('pages of an output follow each other without a gap', () => {
  const cases: [page: Parameters<typeof formatCommandOutputSlice>[0], text: string | RegExp][] = [
    [{ output: '', isRunning: false }, 'No output captured for this command yet.'],
    [
      { output: '', isRunning: true },
      /^00001\| \n\n\(Command is still running\. Total 1 lines captured so far\./,
    ],
    [
      { output: 'a\r\nb\r\nc', offset: 1, limit: 1, isRunning: false },
      "00002| b\n\n(Output has more lines. Use 'offset' to read beyond line 2)",
    ],
    [{ output: 'a\nb', offset: 5, isRunning: false }, '\n\n(End of output - total 2 lines)'],
    [{ output: 'a\nb', offset: -5, limit: -1, isRunning: false }, /^00001\| a\n\n\(Output has more lines/],
    [{ output: numbers(2001), limit: 0, isRunning: false }, /\n02000\| 2000\n\n\(Output has more lines/],
  ];
  for (const [page, text] of cases) {
    const slice = formatCommandOutputSlice(page);
    if (typeof text === 'string') assert.equal(slice, text);
    else assert.match(slice, text);
  }

  const output = Array(120).fill('x'.repeat(999)).join('\n');
  let offset = 0;
  for (;;) {
    const page = formatCommandOutputSlice({ output, offset, isRunning: false });
    assert.equal(Number(page.slice(0, 5)), offset + 1);
    const next = /truncated at 51200 bytes\..* line (\d+)\)$/.exec(page);
    if (!next) break;
    offset = Number(next[1]);
  }
  assert.equal(offset, 102);
});
