import assert from 'node:assert/strict';
import { test } from 'node:test';
import { areLocalesInstalled, chooseLocale } from './utf8Locale.ts';

test('takes the plain UTF-8 locale only where the usual one is missing', () => {
  assert.equal(chooseLocale(['C', 'C.utf8', 'en_US.utf8']), 'en_US.UTF-8');
  assert.equal(chooseLocale(['C', 'C.UTF-8', 'POSIX']), 'C.UTF-8');
  assert.equal(chooseLocale(['C', 'POSIX']), 'en_US.UTF-8');
});

test('one locale that is not installed makes the others useless', async () => {
  const { PATH } = process.env;
  assert.equal(await areLocalesInstalled({ PATH, LANG: 'C' }), true);
  assert.equal(await areLocalesInstalled({ PATH, LANG: 'C', LC_TIME: 'xx_XX.UTF-8' }), false);
});
