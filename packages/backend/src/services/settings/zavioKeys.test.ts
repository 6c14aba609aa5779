/*
 * Runs the key hand-off against a throwaway shell script and against injected runners, checking
 * the outcome, the masked command line and the error text. The script prints the key on both
 * streams, so each expected answer also proves the masking.
 */
import assert from 'node:assert/strict';
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { applyZavioApiKey } from './zavioKeys.ts';

const masked = ['keys', 'add', '-k', '[REDACTED]', '-l'];

test('the tool gets the key, and the answer never shows it', async (t) => {
  const tool = join(temporaryDirectory(t), 'zavio');
  // With this argument order `$4` is the key and `$6` the label; the last test makes the script
  // exit with 0 for the label "good" and with 1 otherwise.
  writeFileSync(tool, '#!/bin/sh\necho "added $4 as $6"\necho "$4 is bad" >&2\n[ "$6" = good ]\n');
  chmodSync(tool, 0o755);

  const output = { stderr: '[REDACTED] is bad\n' };
  assert.deepEqual(await applyZavioApiKey(' k3y ', tool, 'good'), {
    ok: true,
    argv: [tool, ...masked, 'good'],
    stdout: 'added [REDACTED] as good\n',
    ...output,
  });
  assert.deepEqual(await applyZavioApiKey('k3y', ` ${tool} `, ' '), {
    ok: false,
    argv: [tool, ...masked, 'tovrel'],
    stdout: 'added [REDACTED] as tovrel\n',
    ...output,
    error: '[REDACTED] is bad',
  });
});

test('a tool that does not run is reported', async (t) => {
  // The binary is named like the key, so the path in argv and in the ENOENT message has to be
  // masked too.
  const missing = await applyZavioApiKey('k3y', join(temporaryDirectory(t), 'k3y'));
  assert.equal(missing.ok, false);
  assert.match(missing.error ?? '', /ENOENT/);
  assert.doesNotMatch(JSON.stringify(missing), /k3y/);

  // Blank stderr trims to nothing, which leaves the exit status as the error.
  const silent = { status: 3, signal: null, stdout: '', stderr: ' ' };
  assert.equal((await applyZavioApiKey('k3y', '', '', () => silent)).error, 'exit 3');
  const unexpected = () => assert.fail('nothing runs without a key');
  assert.deepEqual(await applyZavioApiKey('  ', undefined, undefined, unexpected), {
    ok: false,
    argv: [],
    stdout: '',
    stderr: '',
    error: 'empty api key',
  });
});
