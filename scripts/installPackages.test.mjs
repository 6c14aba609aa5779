import assert from 'node:assert/strict';
import { execFile, execFileSync, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { basename, delimiter, dirname, join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { nodeFolder } from './packages.mjs';

/** A clone of a small program, whose packages need no network. */
function makeClone(t) {
  const clone = mkdtempSync(join(tmpdir(), 'tovrel-Müller-'));
  t.after(() => rmSync(clone, { recursive: true }));
  const write = (path, content) => {
    mkdirSync(dirname(join(clone, path)), { recursive: true });
    writeFileSync(join(clone, path), typeof content === 'string' ? content : JSON.stringify(content));
  };
  const version = '99.0.0';
  const resolved = 'file:mesh.tgz';
  write('package/package.json', { name: 'mesh', version });
  write('package/index.js', 'whole');
  execFileSync('tar', ['-czf', 'mesh.tgz', 'package'], { cwd: clone });
  const description = { dependencies: { mesh: resolved } };
  write('package.json', description);
  write('package-lock.json', {
    lockfileVersion: 3,
    packages: { '': description, 'node_modules/mesh': { version, resolved } },
  });
  const filter = (path) => basename(path) !== 'node_modules';
  cpSync(import.meta.dirname, join(clone, 'scripts'), { recursive: true, filter });

  const setUp = (path = process.env.PATH, variables = {}) => {
    const options = { cwd: clone, env: { ...process.env, ...variables, PATH: path }, encoding: 'utf8' };
    const { status, stderr } = spawnSync(process.execPath, ['scripts/setup.mjs'], options);
    return { status, stderr };
  };
  return { clone, write, setUp };
}

test('what an interrupted installation has left is installed anew', (t) => {
  const { clone, write, setUp } = makeClone(t);
  symlinkSync(join(nodeFolder, 'node_modules'), join(clone, 'scripts/node/node_modules'));
  write('node_modules/mesh/package.json', { name: 'mesh', version: '99.0.0' });
  write('node_modules/mesh/index.js', 'who');
  assert.deepEqual(setUp(), { status: 0, stderr: '' });
  assert.equal(readFileSync(join(clone, 'node_modules/mesh/index.js'), 'utf8'), 'whole');
  const node = execFileSync(join(clone, 'node_modules/.bin/node'), ['--version'], { encoding: 'utf8' });
  assert.equal(node.trim(), process.version);
});

test('packages that another Node.js has installed are replaced, since they may be compiled for it', (t) => {
  const { clone, write, setUp } = makeClone(t);
  write('node_modules/mesh/package.json', { name: 'mesh', version: '99.0.0' });
  write('node_modules/mesh/build/mesh.node', 'compiled');
  cpSync(join(clone, 'package-lock.json'), join(clone, 'node_modules/.package-lock.json'));
  write('bin/npm', `#!/bin/sh\nln -s '${join(nodeFolder, 'node_modules')}' node_modules`);
  chmodSync(join(clone, 'bin/npm'), 0o755);
  assert.deepEqual(setUp(join(clone, 'bin') + delimiter + process.env.PATH), { status: 0, stderr: '' });
  assert.deepEqual(readdirSync(join(clone, 'node_modules/mesh')).sort(), ['index.js', 'package.json']);
});

test('the program also starts when its packages have replaced the Node.js by which they were updated', (t) => {
  const { clone, write } = makeClone(t);
  symlinkSync(join(nodeFolder, 'node_modules'), join(clone, 'scripts/node/node_modules'));
  write(
    'scripts/chooseHost.mjs',
    `import { execFileSync } from 'node:child_process'; execFileSync(process.execPath, ['-p', '"started"'], { stdio: 'inherit' });`,
  );
  const former = join(clone, 'node_modules/node/node');
  cpSync(process.execPath, former);
  const started = execFileSync(former, ['scripts/start.mjs'], { cwd: clone, encoding: 'utf8' });
  assert.match(started, /^started$/m);
});

test('the Node.js that works stays until npm has brought another one that works', (t) => {
  const { clone, write, setUp } = makeClone(t);
  const packages = join(clone, 'scripts/node/node_modules');
  cpSync(join(nodeFolder, 'node_modules'), packages, { recursive: true, verbatimSymlinks: true });
  for (const file of ['scripts/node/package.json', 'scripts/node/package-lock.json'])
    write(file, readFileSync(join(clone, file), 'utf8').replaceAll(process.versions.node, '26.0.0'));
  // Of the packages that it cannot fetch, npm leaves out those that only some systems need.
  const variables = { npm_config_registry: 'http://127.0.0.1:9', npm_config_fetch_retries: '0' };
  const update = (npm) => {
    if (npm) write('bin/npm', `#!/bin/sh\n${npm}`);
    if (npm) chmodSync(join(clone, 'bin/npm'), 0o755);
    const { status, stderr } = setUp(join(clone, 'bin') + delimiter + process.env.PATH, variables);
    assert.equal(status, 0, stderr);
    const node = execFileSync(join(clone, 'node_modules/.bin/node'), ['--version'], { encoding: 'utf8' });
    assert.equal(node.trim(), process.version);
    assert.ok(!existsSync(join(clone, 'scripts/node_modules')));
    return lstatSync(packages).isSymbolicLink() ? 'replaced' : 'kept';
  };

  assert.equal(update(), 'kept');
  assert.equal(update('mkdir -p node_modules/npm; kill -9 $$'), 'kept');
  assert.equal(update(`ln -s '${join(nodeFolder, 'node_modules')}' node_modules`), 'replaced');
});

test('the script that is "node" on Windows has only letters that cmd.exe reads as they are meant', (t) => {
  const { clone } = makeClone(t);
  const onWindows = `
    Object.defineProperty(process, 'platform', { value: 'win32' });
    const { linkNode } = await import('./scripts/chooseNode.mjs');
    const { ownNode } = await import('./scripts/packages.mjs');
    linkNode(ownNode);
  `;
  execFileSync(process.execPath, ['--input-type=module', '--eval', onWindows], { cwd: clone });
  assert.match(readFileSync(join(clone, 'node_modules/.bin/node.bat'), 'latin1'), /^[ -~\r\n]+$/);
});

test('a full disk is called so, and what npm takes for installed then does not stay', (t) => {
  const { clone, write, setUp } = makeClone(t);
  // npm's own words and deeds on a full disk.
  write(
    'bin/npm',
    `#!/bin/sh
mkdir -p node_modules/npm
cp package-lock.json node_modules/.package-lock.json
echo 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write' >&2`,
  );
  chmodSync(join(clone, 'bin/npm'), 0o755);
  const { status, stderr } = setUp(join(clone, 'bin') + delimiter + process.env.PATH);
  assert.equal(status, 1);
  assert.match(stderr, /^The disk is full/);
  assert.ok(!existsSync(join(clone, 'scripts/node/node_modules')));
});

test('the settings that a user has for npm say how to reach the registry, and nothing else', async (t) => {
  const { clone, write } = makeClone(t);
  symlinkSync(join(nodeFolder, 'node_modules'), join(clone, 'scripts/node/node_modules'));
  const registry = createServer(({ url, headers }, response) => {
    const dist = { tarball: `http://${headers.host}/mesh.tgz` };
    if (headers.authorization !== 'Bearer secret') response.writeHead(401).end();
    else if (url === '/mesh.tgz') response.end(readFileSync(join(clone, 'mesh.tgz')));
    else response.end(JSON.stringify({ versions: { '99.0.0': { name: 'mesh', version: '99.0.0', dist } } }));
  });
  t.after(() => registry.close());
  await once(registry.listen(0, '127.0.0.1'), 'listening');

  const description = { devDependencies: { mesh: '99.0.0' } };
  write('package.json', description);
  const engines = { node: '1' };
  const packages = { '': description, 'node_modules/mesh': { version: '99.0.0', dev: true, engines } };
  write('package-lock.json', { lockfileVersion: 3, packages });
  const address = `//127.0.0.1:${registry.address().port}/`;
  write(
    'home/.npmrc',
    `registry = http:${address}
${address}:_authToken=\${TOKEN}
package-lock=false
engine-strict=true
min-release-age=7
omit[]=optional
omit[]=dev
bin-links=false
global=true
heading=tool
`,
  );
  const env = {
    PATH: process.env.PATH,
    HOME: join(clone, 'home'),
    TOKEN: 'secret',
    NODE_ENV: 'production',
    npm_config_dry_run: 'true',
    NPM_CONFIG_OFFLINE: 'true',
  };
  await promisify(execFile)(process.execPath, ['scripts/setup.mjs'], { cwd: clone, env });
  assert.equal(readFileSync(join(clone, 'node_modules/mesh/index.js'), 'utf8'), 'whole');
});
