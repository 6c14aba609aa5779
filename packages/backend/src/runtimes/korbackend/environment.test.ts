import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  boolFromEnv,
  gatewayPolicyFromEnv,
  limitFromEnv,
  positiveFromEnv,
  resolveDataDir,
} from './environment.ts';

test('without an environment the server keeps to its defaults', () => {
  assert.equal(resolveDataDir({}), join(process.cwd(), '.korbackend-data'));
  assert.equal(boolFromEnv('X', true, {}), true);
  const { access, port, hostOverride } = gatewayPolicyFromEnv({});
  assert.deepEqual([access, port, hostOverride], ['internet', 17888, undefined]);
});

test('values are read as written or not at all', () => {
  const flags: [string, boolean][] = [
    ['YES', true],
    [' true', false],
    ['0', false],
    ['', true],
  ];
  for (const [value, isOn] of flags) assert.equal(boolFromEnv('X', true, { X: value }), isOn, value);
  const numbers: [value: string, limit: number, capacity: number][] = [
    ['0.5', 0.5, 0.5],
    ['0', 30, 30],
    ['abc', 30, 30],
    ['', 30, 30],
    ['-1', -1, 30],
  ];
  for (const [value, limit, capacity] of numbers) {
    assert.equal(limitFromEnv('X', 30, { X: value }), limit, value);
    assert.equal(positiveFromEnv('X', 30, { X: value }), capacity, value);
  }
});

test('the gateway follows its host and its switch', () => {
  const cases: [Record<string, string>, string, string | undefined][] = [
    [{ KORBACKEND_WS_HOST: 'LOCALHOST' }, 'localhost', 'LOCALHOST'],
    [{ KORBACKEND_WS_HOST: '10.1.2.3' }, 'internet', '10.1.2.3'],
    [{ KORBACKEND_WS_ENABLE: ' off ' }, 'disabled', undefined],
    [{ KORBACKEND_WS_ENABLE: 'maybe' }, 'internet', undefined],
  ];
  for (const [env, access, hostOverride] of cases) {
    const policy = gatewayPolicyFromEnv(env);
    assert.deepEqual([policy.access, policy.hostOverride], [access, hostOverride], JSON.stringify(env));
  }
});
