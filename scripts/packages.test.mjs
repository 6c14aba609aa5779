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
  const find = () => findStalePackages(folder, true).map(({ path }) => path);
  const nested = 'packages/backend/node_modules/mesh';
  const [kept, here] = ['node_modules/kept', 'node_modules/for-this-system'];
  const version = '1.0.0';
  const [os, cpu] = [[process.platform], [process.arch]];
  const optionalDependencies = { 'for-this-system': version, 'for-another-system': version };
  const packages = {
    [kept]: { version, optionalDependencies },
    'node_modules/linked': { link: true },
    [nested]: { version: '2.0.0' },
  };

  mkdirSync(join(folder, kept), { recursive: true });
  mkdirSync(join(folder, here));
  mkdirSync(join(folder, 'node_modules/linked'));
  write('package-lock.json', {
    '': { version: '0.1.0' },
    ...packages,
    [here]: { version, optional: true, os, cpu },
    'node_modules/for-another-system': { version, optional: true, os: ['aix'], cpu },
    'node_modules/of-that-system': { version, optional: true },
  });
  assert.deepEqual(find(), Object.keys(packages), 'no installation was finished');

  write('node_modules/.package-lock.json', packages);
  assert.deepEqual(find(), [nested, here], 'its folder is gone, and an optional one was left out');

  mkdirSync(join(folder, nested), { recursive: true });
  write('node_modules/.package-lock.json', { ...packages, [here]: { version } });
  assert.deepEqual(find(), []);

  write('node_modules/.package-lock.json', { ...packages, [here]: { version }, [nested]: { version } });
  assert.deepEqual(find(), [nested], 'it is old');
});
