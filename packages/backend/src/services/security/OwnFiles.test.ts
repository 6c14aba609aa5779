import assert from 'node:assert/strict';
import { linkSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { OwnFiles } from './OwnFiles.ts';

test('an own file is known by whatever name leads to it, and what the agent looks after stays open', async (t) => {
  const root = temporaryDirectory(t);
  const at = (path: string) => join(root, path);
  for (const file of ['data/policy.json', 'data/memory.md', 'data/skills/one.md', 'work/notes.txt']) {
    mkdirSync(dirname(at(file)), { recursive: true });
    writeFileSync(at(file), '');
  }
  symlinkSync(at('data'), at('work/directory'));
  symlinkSync('directory/policy.json', at('work/link'));
  symlinkSync('../data/not-yet.json', at('work/dangling'));
  symlinkSync('circle', at('work/circle'));
  symlinkSync(at('data/policy.json'), at('data/skills/link.md'));
  linkSync(at('data/policy.json'), at('work/second-name'));
  linkSync(at('data/policy.json'), at('data/skills/second-name.md'));
  linkSync(at('data/skills/one.md'), at('work/skill'));
  linkSync(at('work/notes.txt'), at('work/same-notes.txt'));
  const ownFiles = new OwnFiles({
    directories: [at('data'), at('work/plugins')],
    open: async () => [at('data/skills'), at('data/memory.md')],
  });
  const cases: [path: string, isOwn: boolean][] = [
    ['data/policy.json', true],
    ['data', true],
    ['data/new/deep.json', true],
    ['work/directory/new.json', true],
    ['work/directory/../data/policy.json', true],
    ['work/link', true],
    ['work/dangling', true],
    ['work/second-name', true],
    ['work/plugins/mine/plugin.json', true],
    ['data/skills/link.md', true],
    ['data/skills/second-name.md', true],
    ['data/skills/new.md', false],
    ['data/memory.md', false],
    ['work/directory/memory.md', false],
    ['work/skill', false],
    ['work/same-notes.txt', false],
    ['work/data/policy.json', false],
    ['work/circle', false],
    ['data-of-another', false],
  ];
  for (const [path, isOwn] of cases) assert.equal(await ownFiles.includes(`${root}/${path}`), isOwn, path);

  // A copied directory takes along what lies in it.
  for (const [path, isTaken] of [
    ['', true],
    ['work/..', true],
    ['data/skills', false],
    ['data-of-another', false],
    ['work/notes.txt', false],
  ] as const)
    assert.equal(await ownFiles.includes(`${root}/${path}`, true), isTaken, path);
});
