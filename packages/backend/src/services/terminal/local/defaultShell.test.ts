import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultShell } from './defaultShell.ts';

test('an account that nobody may log in to has a shell for its tabs', () => {
  for (const SHELL of ['/usr/sbin/nologin', '/bin/false'])
    assert.deepEqual(
      (['linux', 'darwin'] as const).map((platform) => defaultShell(platform, { SHELL })),
      ['/bin/bash', '/bin/zsh'],
    );
});

test('a program that was started from Git Bash opens PowerShell all the same', () => {
  const shells = (['win32', 'linux', 'darwin'] as const).map((platform) => [
    defaultShell(platform, { SHELL: '/usr/bin/bash' }),
    defaultShell(platform, {}),
  ]);
  assert.deepEqual(shells, [
    ['powershell.exe', 'powershell.exe'],
    ['/usr/bin/bash', '/bin/bash'],
    ['/usr/bin/bash', '/bin/zsh'],
  ]);
});
