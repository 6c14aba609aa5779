import assert from 'node:assert/strict';
import { test } from 'node:test';
import { localEnvironment } from './localEnvironment.ts';

test('shells get what the user has set, and not what npm has added', () => {
  const byNpm = { npm_lifecycle_event: 'start', npm_config_prefix: '/usr' };
  const cases = [
    [{ ...byNpm, EDITOR: 'vi', NPM_TOKEN: 't' }, { NPM_TOKEN: 't' }],
    [{ ...byNpm, EDITOR: 'nano' }, { EDITOR: 'nano' }],
    [{ EDITOR: 'vi' }, { EDITOR: 'vi' }],
  ];
  for (const [given, kept] of cases)
    assert.deepEqual(localEnvironment(given), { TERM: 'xterm-256color', ...kept });
});
