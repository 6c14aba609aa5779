import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import fsPromises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { FileSkillStore, type FileSkillStoreOptions } from './FileSkillStore.ts';
import { resolveDefaultSkillScanRoots } from './scanRoots.ts';

function createStore(t: TestContext, options: Partial<FileSkillStoreOptions> = {}) {
  const directory = temporaryDirectory(t);
  const primary = join(directory, 'primary');
  const other = join(directory, 'other');
  const errors: string[] = [];
  const store = new FileSkillStore({
    getPrimaryRoot: () => primary,
    getScanRoots: () => [primary, other, join(directory, 'missing')],
    logger: { error: (message) => errors.push(message) },
    ...options,
  });
  return { store, directory, primary, other, errors };
}

function writeSkill(path: string, name: string, body = ''): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `---\nname: ${name}\ndescription: About ${name}.\n---\n${body}`);
}

test('skills are files or directories; of one name the first root has it', async (t) => {
  const { store, primary, other } = createStore(t, {
    getSkillEnabledMap: () => ({ zeta: false, beta: true }),
  });
  writeSkill(join(primary, 'notes.MD'), 'zeta');
  writeSkill(join(primary, '.hidden.md'), 'hidden');
  writeSkill(join(primary, 'text.txt'), 'text');
  writeFileSync(join(primary, 'plain.md'), '# No frontmatter');
  writeSkill(join(other, 'zeta.md'), 'zeta');
  writeSkill(join(other, 'deploy', 'SKILL.md'), 'beta', '\nDo it.\n');
  for (const file of ['scripts/run.sh', 'scripts/SKILL.md', 'a.txt', '.git/config']) {
    mkdirSync(dirname(join(other, 'deploy', file)), { recursive: true });
    writeFileSync(join(other, 'deploy', file), '');
  }

  const skills = await store.getAll();
  assert.deepEqual(
    skills.map(({ name, filePath, isNested }) => [name, filePath, isNested]),
    [
      ['beta', join(other, 'deploy', 'SKILL.md'), true],
      ['zeta', join(primary, 'notes.MD'), false],
    ],
  );
  assert.deepEqual(
    (await store.getEnabledSkills()).map(({ name }) => name),
    ['beta'],
  );
  const base = join(other, 'deploy');
  const files = ['a.txt', 'scripts/run.sh', 'scripts/SKILL.md'].map((file) => `- ${join(base, file)}`);
  assert.equal(
    (await store.readSkillContentByName('beta')).content,
    `Do it.\n\n## Supporting Files\n\nSkill directory: ${base}\n\n${files.join('\n')}`,
  );
  await assert.rejects(store.readSkillContentByName('Beta'), { message: 'Skill "Beta" not found' });
});

test('a skill with a dependency tree names the files that lie nearest to it', async (t) => {
  const { store, primary } = createStore(t);
  const base = join(primary, 'tool');
  writeSkill(join(base, 'SKILL.md'), 'tool', 'Do it.');
  for (let index = 0; index < 300; index++) writeSkill(join(base, 'node_modules', 'a', `${index}.md`), 'a');
  writeSkill(join(base, 'scripts', 'run.sh'), 'run');
  const lines = (await store.readSkillContentByName('tool')).content.split('\n');
  assert.equal(lines[6], `- ${join(base, 'scripts', 'run.sh')}`);
  assert.equal(lines.at(-1), '(The directory has 101 more files.)');
  assert.equal(lines.length, 207);
});

test('an unreadable directory inside a skill costs only what it holds', async (t) => {
  const { store, primary, errors } = createStore(t);
  writeSkill(join(primary, 'tool', 'SKILL.md'), 'tool');
  writeSkill(join(primary, 'tool', 'open', 'a.md'), 'a');
  writeSkill(join(primary, 'tool', 'locked', 'b.md'), 'b');
  // Access rights would not stop a test that runs as root.
  const { readdir } = fsPromises;
  const mock = t.mock.method(fsPromises, 'readdir', (path: string, options: { withFileTypes: true }) =>
    path.endsWith('locked') ? Promise.reject(new Error('EACCES')) : readdir(path, options),
  );
  syncBuiltinESMExports();
  t.after(() => {
    mock.mock.restore();
    syncBuiltinESMExports();
  });
  const [skill] = await store.reload();
  assert.deepEqual(skill?.supportingFiles, [join('open', 'a.md')]);
  assert.equal(errors.length, 1);
});

test('a created skill keeps its whole text, whatever its name', async (t) => {
  const { store, primary } = createStore(t);
  const { skill } = await store.createSkill('My\r\nSkill!', 'Two\n\nlines', 'Body\n---\nmore');
  assert.deepEqual(
    [skill.name, skill.description, skill.fileName],
    ['My Skill!', 'Two lines', 'my-skill.md'],
  );
  assert.equal(
    readFileSync(skill.filePath, 'utf8'),
    '---\nname: My Skill!\ndescription: Two lines\n---\n\nBody\n---\nmore',
  );
  assert.equal((await store.readSkillContentByName('My Skill!')).content, 'Body\n---\nmore');
  const first = store.createSkill('twin', 'x', 'x');
  for (const name of ['My\nSkill!', 'twin']) {
    await assert.rejects(store.createSkill(name, 'x', 'x'), {
      message: `Skill "${name.replace('\n', ' ')}" already exists. Please use a different name.`,
    });
  }
  await first;
  assert.match((await store.createSkill('my skill', 'x', 'x')).skill.fileName, /^my-skill-\d+\.md$/);
  assert.equal((await store.createSkill('技能', 'x', 'x')).skill.fileName, 'skill.md');

  const templates = await Promise.all([store.createSkillFromTemplate(), store.createSkillFromTemplate()]);
  for (const { name, fileName } of templates) assert.equal(name, `my-${fileName.replace('.md', '')}`);
  assert.equal(readdirSync(primary).length, 6);
});

test('only a regular file inside a root is ever deleted', async (t) => {
  const { store, directory, primary, other } = createStore(t);
  writeSkill(join(directory, 'outside.md'), 'outside');
  writeSkill(join(primary, 'tool', 'SKILL.md'), 'tool');
  writeSkill(join(primary, 'both.md'), 'both');
  writeSkill(join(other, 'both.md'), 'both');
  writeSkill(join(other, 'SKILL.md'), 'flat');
  symlinkSync(directory, join(primary, 'link'));
  symlinkSync(join(directory, 'outside.md'), join(primary, 'link.md'));

  for (const name of [
    '',
    '.',
    'tool',
    '../outside.md',
    'link/outside.md',
    'link.md',
    'SKILL.md',
    'a\0b',
    'none.md',
  ]) {
    await assert.rejects(store.deleteSkillFile(name), { message: `Skill file "${name}" not found` });
  }
  await store.deleteSkillFile('both.md');
  assert.equal(existsSync(join(primary, 'both.md')), false);
  assert.equal((await store.getAll()).find(({ name }) => name === 'both')?.scanRoot, other);
  await assert.rejects(store.openSkillFile('both.md'), {
    message: 'Open operation is not supported in this runtime',
  });
});

test('a path names a listed skill exactly, and nothing else', async (t) => {
  const { store, directory, primary, other } = createStore(t);
  const [first, second] = [join(primary, 'same.md'), join(other, 'same.md')];
  const [nested, outside] = [join(primary, 'tool', 'SKILL.md'), join(directory, 'outside.md')];
  const files = [first, second, nested, outside];
  for (const [index, file] of files.entries()) writeSkill(file, `skill-${index}`);

  await store.deleteSkillFile(second);
  await store.deleteSkillFile(nested);
  await assert.rejects(store.deleteSkillFile(outside), /not found/);
  assert.deepEqual(files.filter(existsSync), [first, outside]);
});

test('the roots of other agents are scanned only when asked for', (t) => {
  const find = (platform: NodeJS.Platform) =>
    resolveDefaultSkillScanRoots({
      primaryRoot: '/data/skills',
      homeDirectory: '/home/me',
      platform,
      appDataDirectory: '/appdata',
      codexHome: ' /codex ',
    });
  const before = process.env.TOVREL_SKILL_COMPAT_ROOTS;
  t.after(() => {
    if (before === undefined) delete process.env.TOVREL_SKILL_COMPAT_ROOTS;
    else process.env.TOVREL_SKILL_COMPAT_ROOTS = before;
  });
  process.env.TOVREL_SKILL_COMPAT_ROOTS = 'on';
  const always = ['/data/skills', '/home/me/.agents/skills'];
  assert.deepEqual(find('linux'), always);
  process.env.TOVREL_SKILL_COMPAT_ROOTS = ' YES ';
  const shared = [...always, '/home/me/.claude/skills', '/home/me/.codex/skills'];
  assert.deepEqual(find('linux'), [...shared, '/home/me/.config/agents/skills', '/codex/skills']);
  assert.deepEqual(find('win32'), [...shared, '/appdata/agents/skills', '/codex/skills']);
});
