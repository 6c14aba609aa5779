import assert from 'node:assert/strict';
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { Browser } from './Browser.ts';

test('a browser that neither answers nor ends is told of, and killed', async (t) => {
  const directory = temporaryDirectory(t);
  const program = join(directory, 'browser');
  // With exec the shell becomes the sleep itself, so there is one process and no child that could
  // outlive it.
  writeFileSync(program, '#!/bin/sh\nexec sleep 1000');
  chmodSync(program, 0o755);
  const warn = t.mock.method(console, 'warn', () => {});
  t.mock.timers.enable({ apis: ['setTimeout'] });

  const options = {
    program,
    profileDir: join(directory, 'profile'),
    hostName: 'pages',
    port: 1,
    opensDark: true,
  };
  let failure: Error | undefined;
  Browser.launch(options, 'http://pages/').catch((error: Error) => (failure = error));
  // Each round moves the mocked clock by one second and then yields a real turn, for setImmediate
  // is not mocked. One large tick would miss timers that are set only after earlier work has
  // finished.
  while (!failure) {
    t.mock.timers.tick(1000);
    await nextTurn();
  }
  assert.match(failure.message, /browser was started, but has not answered for 60 seconds\.$/);
  assert.match(
    warn.mock.calls.flatMap((call) => call.arguments).join(' '),
    /^\[Main\] Waiting for .*browser/,
  );
});
