import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canRunInParallel, chooseToolCalls, type RawToolCall } from './toolBatches.ts';

const call = (name: string, args: unknown = {}, id: string = crypto.randomUUID()): RawToolCall => ({
  id,
  name,
  args,
});

test('an answer runs the calls whose results the model can take in together', () => {
  const cases: [RawToolCall[], string[]][] = [
    [[], []],
    [
      [call('read_file', { a: 1 }), call('read_file', { a: 2 })],
      ['read_file', 'read_file'],
    ],
    [[call('read_file', { a: 1 }), call('read_file', '{"a":1}')], ['read_file']],
    [[call('a', {}, 'same'), call('b', {}, 'same')], ['a']],
    [[{ id: '1' }, call('', {}), call('wait', 'not JSON')], ['wait']],
    [[call('read_terminal_tab'), call('exec_command')], ['read_terminal_tab']],
    [[call('read_session_log'), call('skill', { name: 'a' }), call('skill', { name: 'b' })], ['skill']],
  ];
  for (const [calls, chosen] of cases) {
    assert.deepEqual(
      chooseToolCalls(calls).map(({ name }) => name),
      chosen,
    );
  }
  assert.deepEqual(chooseToolCalls([call('wait', '{"seconds":5}')])[0]?.args, { seconds: 5 });
  assert.deepEqual(chooseToolCalls([call('wait', 'not JSON')])[0]?.args, {});
});

test('calls run side by side only when none writes and none shares a tab', () => {
  const cases: [RawToolCall[], boolean][] = [
    [[call('get_metrics')], false],
    [[call('get_metrics', { terminalId: 'a' }), call('get_cost', { terminalId: 'b' })], true],
    [[call('get_metrics', { terminalId: 'a' }), call('get_cost', { target: 'a' })], false],
    [[call('get_metrics'), call('write_stdin')], false],
    [[call('get_metrics'), call('collect_facts')], true],
    [[call('run_fleet_command'), call('collect_facts')], false],
    [[call('get_metrics'), { ...call('get_cost'), error: 'The arguments are not a JSON object.' }], false],
  ];
  for (const [calls, expected] of cases) assert.equal(canRunInParallel(chooseToolCalls(calls)), expected);
});
