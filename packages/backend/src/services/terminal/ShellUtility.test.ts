import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { test } from 'node:test';
import { lacks } from '@tovrel/testing/lacks.ts';
import { escapeShellPathList } from './ShellUtility.ts';

test('a shell reads every dropped path as one literal word', { skip: lacks('zsh') }, () => {
  const paths = ['/tmp/a b', "/x/it's $HOME `id`;*?[a]{b}#~!\\", '/srv/größe 😀', 'plain-1.0_%+=:@,'];
  for (const shell of ['bash', 'zsh']) {
    const words = execFileSync(shell, ['-c', `printf '%s\\n' ${escapeShellPathList(paths)}`], {
      encoding: 'utf8',
      env: { ...process.env, LC_ALL: 'C.UTF-8' },
    });
    assert.deepEqual(words.split('\n').slice(0, -1), paths, shell);
  }
});

test('the text ends ready for typing on, and unsafe paths are left out', () => {
  assert.equal(escapeShellPathList(['/a b', '/x\ny', '/c']), '/a\\ b /c ');
  assert.equal(escapeShellPathList([]), '');
  assert.equal(escapeShellPathList(["C:\\it's (1); x"], 'windows'), "'C:\\it''s (1); x' ");
});
