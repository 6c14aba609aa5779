import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs, {
  chmodSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { replaceFileSoon, replaceFileSync } from './replaceFile.ts';
import { writeWholeFile } from './writeWholeFile.ts';

test('only the text of a file changes: its rights and the link to it stay', (t) => {
  const directory = temporaryDirectory(t);
  const file = join(directory, 'made', 'on the way', 'real.json');
  replaceFileSync(file, 'first');
  chmodSync(file, 0o666);
  const link = join(directory, 'link.json');
  symlinkSync(file, link);

  replaceFileSync(link, 'second');
  assert.equal(readFileSync(file, 'utf8'), 'second');
  assert.equal(statSync(file).mode & 0o777, 0o666);
  assert.ok(lstatSync(link).isSymbolicLink());
});

test('a failure leaves no draft behind', (t) => {
  const directory = temporaryDirectory(t);
  const occupied = join(directory, 'occupied');
  mkdirSync(join(occupied, 'inside'), { recursive: true });
  assert.throws(() => replaceFileSync(occupied, 'text'));
  assert.deepEqual(readdirSync(directory), ['occupied']);
});

test('on Windows a save waits for whoever holds the file for a moment', async (t) => {
  const file = join(temporaryDirectory(t), 'settings.json');
  const platform = Object.getOwnPropertyDescriptor(process, 'platform')!;
  const { renameSync } = fs;
  let failures = 0;
  const renameHeld = (source: fs.PathLike, target: fs.PathLike) => {
    if (++failures % 3 > 0) throw Object.assign(new Error('held'), { code: 'EPERM' });
    renameSync(source, target);
  };
  t.mock.method(fs, 'renameSync', renameHeld);
  t.mock.method(fs.promises, 'rename', async (source: string, target: string) => renameHeld(source, target));
  syncBuiltinESMExports();
  t.after(() => {
    Object.defineProperty(process, 'platform', platform);
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });

  assert.throws(() => replaceFileSync(file, 'elsewhere'), { code: 'EPERM' });
  failures = 0;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  replaceFileSync(file, 'one');
  assert.equal(readFileSync(file, 'utf8'), 'one');
  await writeWholeFile(file, 'two');
  assert.equal(readFileSync(file, 'utf8'), 'two');
});

test('what is written soon never undoes what somebody wrote at once', async (t) => {
  const directory = temporaryDirectory(t);
  const file = join(directory, 'settings.json');
  const soon = [replaceFileSoon(file, 'first'), replaceFileSoon(file, 'second')];
  replaceFileSync(file, 'third');
  await Promise.all(soon);
  assert.equal(readFileSync(file, 'utf8'), 'third');

  const again = replaceFileSoon(file, 'second');
  replaceFileSync(file, 'third');
  await Promise.all([again, replaceFileSoon(file, 'second')]);
  assert.equal(readFileSync(file, 'utf8'), 'second');

  await Promise.all(['fourth', 'fifth'].map((text) => replaceFileSoon(file, text)));
  assert.equal(readFileSync(file, 'utf8'), 'fifth');
  assert.deepEqual(readdirSync(directory), ['settings.json']);
});

test('a process that ends writes what the disk has not taken in yet', (t) => {
  const directory = temporaryDirectory(t);
  const file = join(directory, 'tabs.json');
  const late = join(directory, 'late.json');
  const program = `import { replaceFileSoon } from '${import.meta.resolve('./replaceFile.ts')}';
    process.on('exit', () => replaceFileSoon('${late}', 'at the end'));
    for (const text of ['first', 'last']) replaceFileSoon('${file}', text);
    setImmediate(() => process.exit())`;
  execFileSync(process.execPath, ['--input-type=module', '-e', program]);
  assert.equal(readFileSync(file, 'utf8'), 'last');
  assert.equal(readFileSync(late, 'utf8'), 'at the end');
  assert.deepEqual(readdirSync(directory).sort(), ['late.json', 'tabs.json']);
});
