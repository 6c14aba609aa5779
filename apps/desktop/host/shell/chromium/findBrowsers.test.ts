import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { findBrowsers } from './findBrowsers.ts';

test('on a Mac the browsers of the user alone are found, too', (t) => {
  const home = temporaryDirectory(t);
  const program = join(home, 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome');
  mkdirSync(dirname(program), { recursive: true });
  writeFileSync(program, '', { mode: 0o755 });
  process.env.HOME = home;
  assert.deepEqual(findBrowsers({ ...process, env: {}, platform: 'darwin' }), [program]);
});
