import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { findStalePackages } from './packages.mjs';

test('old and missing packages are found, also those of a workspace', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'tovrel-packages-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const write = (file, packages) => writeFileSync(join(folder, file), JSON.stringify({ packages }));
  const find = () => findStalePackages(true, folder).map(({ path }) => path);
  const nested = 'packages/backend/node_modules/mesh';
  const here = { 'node_modules/kept': { version: '1.0.0' }, 'node_modules/linked': { link: true } };

  mkdirSync(join(folder, 'node_modules/kept'), { recursive: true });
  mkdirSync(join(folder, 'node_modules/linked'));
  write('package-lock.json', {
    '': { version: '0.1.0' },
    ...here,
    [nested]: { version: '2.0.0' },
    'node_modules/for-another-system': { version: '1.0.0', optional: true },
  });
  assert.deepEqual(find(), [...Object.keys(here), nested], 'no installation was finished');

  write('node_modules/.package-lock.json', { ...here, [nested]: { version: '2.0.0' } });
  assert.deepEqual(find(), [nested], 'its folder is gone');

  mkdirSync(join(folder, nested), { recursive: true });
  assert.deepEqual(find(), []);

  write('node_modules/.package-lock.json', { ...here, [nested]: { version: '1.9.0' } });
  assert.deepEqual(find(), [nested], 'it is old');
});
