import assert from 'node:assert/strict';
import { test } from 'node:test';
import { childEnvironment } from './childEnvironment.ts';

test('programs get what the user has set, and not what npm has added', () => {
  const byNpm = { npm_lifecycle_event: 'start', npm_config_prefix: '/usr' };
  const cases = [
    [{ ...byNpm, EDITOR: 'vi', NPM_TOKEN: 't' }, { NPM_TOKEN: 't' }],
    [{ ...byNpm, EDITOR: 'nano' }, { EDITOR: 'nano' }],
    [{ EDITOR: 'vi' }, { EDITOR: 'vi' }],
    [
      { ...byNpm, PATH: '/app/node_modules/.bin:/npm/node-gyp-bin:/usr/bin:/mine/node_modules/.bin' },
      { PATH: '/usr/bin:/mine/node_modules/.bin' },
    ],
  ];
  for (const [given, kept] of cases) assert.deepEqual(childEnvironment(given), kept);
});
