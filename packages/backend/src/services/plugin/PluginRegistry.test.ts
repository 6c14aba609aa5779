import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { PluginRegistry, type PluginRegistryOptions } from './PluginRegistry.ts';
import { pluginRoots } from './pluginFolders.ts';

const tool = (name: string, answer = name) =>
  `ctx.registerTool({ name: '${name}', handler: () => '${answer}' });`;
const plugin = (body: string) => `export async function register(ctx) { ${body} }`;

function install(dir: string, manifest: object | string, files: Record<string, string> = {}) {
  mkdirSync(join(dir, 'lib'), { recursive: true });
  const text = typeof manifest === 'string' ? manifest : JSON.stringify({ version: '1', ...manifest });
  for (const [name, content] of Object.entries({ 'plugin.json': text, ...files }))
    writeFileSync(join(dir, name), content);
}

function createRegistry(scanRoots: string[], options: Partial<PluginRegistryOptions> = {}) {
  const lines: string[] = [];
  const log = (line: string) => void lines.push(line);
  const registry = new PluginRegistry({
    scanRoots,
    onLog: log,
    loadLimitMs: 60_000,
    createContext: (record) =>
      PluginRegistry.defaultContext(
        record,
        async () => '',
        () => ({}),
        log,
      ),
    ...options,
  });
  const offered = () =>
    registry.collectAgentTools().map(({ plugin, handler }) => `${plugin}: ${handler({})}`);
  return { registry, lines, offered };
}

test('a faulty plugin says so in its record, and the others are offered', async (t) => {
  const root = join(temporaryDirectory(t), 'with blanks #1');
  const faulty: [string, object, Record<string, string>, RegExp][] = [
    ['bare', {}, {}, /^no entry module found \(tried index.js, index.ts, index.mjs\)$/],
    ['blank', { entry: '' }, { 'index.js': plugin('') }, /^no entry module found/],
    ['broken', {}, { 'index.mjs': 'export {' }, /Unexpected/],
    ['late', {}, { 'index.mjs': plugin(`${tool('a')} await 0; throw new Error('too late');`) }, /^too late$/],
    [
      'looped',
      {},
      {
        'index.mjs': plugin(
          `const params = {}; params.a = params; ${tool('a').replace('handler', 'params, handler')}`,
        ),
      },
      /^the params of tool a are not JSON: Converting circular/,
    ],
    ['lost', { entry: 'gone.js' }, {}, /ENOENT/],
    ['mute', {}, { 'index.mjs': '' }, /^entry module does not export a register\(ctx\) function$/],
  ];
  for (const [name, manifest, files] of faulty) install(join(root, name), { name, ...manifest }, files);
  install(join(root, 'no-json'), '{');
  install(join(root, 'null'), 'null');
  install(join(root, '.hidden'), { name: 'hidden' }, { 'index.mjs': plugin(tool('hidden')) });
  symlinkSync(join(root, '.hidden'), join(root, 'link'));
  const sloppy = `ctx.registerTool(null); ctx.registerPanel('no render'); ctx.registerPanel({ name: 'p', render() {} });`;
  install(
    join(root, 'sound'),
    { name: 'sound', entry: 'lib/a.mjs' },
    { 'lib/a.mjs': plugin(sloppy + tool('b')) },
  );

  const { registry, lines, offered } = createRegistry([relative('.', root), join(root, 'absent')]);
  assert.equal((await registry.reload()).length, faulty.length + 1);
  for (const [name, , , error] of faulty) assert.match(registry.get(name)?.error ?? '', error);
  assert.deepEqual(offered(), ['sound: b']);
  assert.ok(lines.includes('[plugin] loaded sound@1 (2 tools, 0 triggers, 1 panels)'));
  assert.match(
    lines.join('\n'),
    /no-json: no valid plugin.json \(.+\)\n.*null: plugin.json missing required name\/version/,
  );

  assert.equal(registry.setEnabled(' SOUND ', false), true);
  assert.deepEqual([offered(), registry.allPanels()], [[], []]);
  assert.deepEqual(
    [registry.uninstall(registry.get('sound')!.id), registry.uninstall('sound')],
    [true, false],
  );
});

test('a plugin that never ends holds nobody up, and offers nothing', async (t) => {
  const root = temporaryDirectory(t);
  for (const name of ['a', 'b']) install(join(root, name), { name }, { 'index.js': '' });
  const { registry, offered } = createRegistry([root], {
    loadLimitMs: 20,
    loadModule: async (path) => ({
      register(ctx: { registerTool(tool: object): void }) {
        ctx.registerTool({ name: 'tool', handler: () => 'works' });
        if (path === join(root, 'a', 'index.js')) return new Promise(() => {});
      },
    }),
  });
  await registry.reload();
  assert.equal(registry.get('a')?.error, 'register(ctx) did not finish within 20ms');
  assert.deepEqual(offered(), ['b: works']);
});

test('the later root wins, and a reload runs the code as it is now', async (t) => {
  const [first, second] = [temporaryDirectory(t), temporaryDirectory(t)];
  const write = (answer: string) => {
    install(join(second, 'esm'), { name: 'esm' }, { 'index.mjs': plugin(tool('a', answer)) });
    const commonJs = `module.exports = Object.assign({}, { register(ctx) { ${tool('b', answer)} } });`;
    install(join(second, 'common'), { name: 'common' }, { 'index.js': commonJs, 'index.mjs': '' });
  };
  install(join(first, 'esm'), { name: 'esm' }, { 'index.mjs': plugin(tool('a', 'overridden')) });
  write('old');
  const { registry, offered } = createRegistry([first, second]);
  await registry.reload();
  assert.deepEqual(offered(), ['common: old', 'esm: old']);
  write('new');
  await registry.reload();
  assert.deepEqual(offered(), ['common: new', 'esm: new']);
});

test('an empty data directory variable names no root, and shipped roots count only where they exist', (t) => {
  const app = temporaryDirectory(t);
  mkdirSync(join(app, 'plugins'));
  const roots = pluginRoots({
    env: { KORBACKEND_DATA_DIR: '' },
    mainScript: join(app, 'src', 'main.ts'),
    resourcesDir: join(app, 'resources'),
  });
  assert.deepEqual(roots, ['./.korbackend-data/plugins', './plugins', join(app, 'plugins')]);
});
