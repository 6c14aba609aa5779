import assert from 'node:assert/strict';
import { test } from 'node:test';
import { defaultShell } from './defaultShell.ts';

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
