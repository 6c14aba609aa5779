import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { test } from 'node:test';

/** A clone of a small program, whose packages need no network. The one of Node.js runs `preinstall`, if given. */
function makeClone(t, preinstall) {
  const clone = mkdtempSync(join(tmpdir(), 'tovrel-clone-'));
  t.after(() => rmSync(clone, { recursive: true }));
  const write = (path, content) => {
    mkdirSync(dirname(join(clone, path)), { recursive: true });
    writeFileSync(join(clone, path), typeof content === 'string' ? content : JSON.stringify(content));
  };
  const version = '99.0.0';
  const { scripts, allowScripts } = JSON.parse(readFileSync(join(import.meta.dirname, '../package.json')));
  const packages = { '': { scripts, allowScripts, dependencies: {} } };
  for (const name of ['node', 'mesh']) {
    const resolved = `file:${name}.tgz`;
    const hasInstallScript = name === 'node' && preinstall !== undefined;
    write('package/package.json', { name, version, scripts: hasInstallScript ? { preinstall } : {} });
    write('package/index.js', 'whole');
    execFileSync('tar', ['-czf', `${name}.tgz`, 'package'], { cwd: clone });
    packages[''].dependencies[name] = resolved;
    packages[`node_modules/${name}`] = { version, resolved, hasInstallScript };
  }
  write('package.json', packages['']);
  write('package-lock.json', { lockfileVersion: 3, packages });
  cpSync(import.meta.dirname, join(clone, 'scripts'), { recursive: true });

  const setUp = (path = process.env.PATH) => {
    const options = { cwd: clone, env: { ...process.env, PATH: path }, encoding: 'utf8' };
    const { status, stderr } = spawnSync(process.execPath, ['scripts/setup.mjs'], options);
    return { status, stderr };
  };
  return { clone, write, setUp };
}

test('what an interrupted installation has left is installed anew', (t) => {
  const { clone, write, setUp } = makeClone(t);
  write('node_modules/mesh/package.json', { name: 'mesh', version: '99.0.0' });
  write('node_modules/mesh/index.js', 'who');
  assert.deepEqual(setUp(), { status: 0, stderr: '' });
  assert.equal(readFileSync(join(clone, 'node_modules/mesh/index.js'), 'utf8'), 'whole');
  // That package brought no program, so the one that runs has its name.
  assert.equal(readlinkSync(join(clone, 'node_modules/.bin/node')), process.execPath);
});

test('a full disk is called so, and what npm takes for installed then does not stay', (t) => {
  const { clone, write, setUp } = makeClone(t);
  // npm's own words and deeds on a full disk.
  write(
    'bin/npm',
    `#!/bin/sh
mkdir -p node_modules/node node_modules/mesh
cp package-lock.json node_modules/.package-lock.json
echo 'npm warn tar TAR_ENTRY_ERROR ENOSPC: no space left on device, write' >&2`,
  );
  chmodSync(join(clone, 'bin/npm'), 0o755);
  const { status, stderr } = setUp(join(clone, 'bin') + delimiter + process.env.PATH);
  assert.equal(status, 1);
  assert.match(stderr, /^The disk is full/);
  assert.ok(!existsSync(join(clone, 'node_modules')));
});

for (const command of ['start', 'server']) {
  test(`"npm run ${command}" brings Node.js also where npm is set to run no scripts`, (t) => {
    const bringNode = `mkdir bin && printf '#!/bin/sh\\necho "new: $*"' > bin/node && chmod +x bin/node`;
    const { clone } = makeClone(t, bringNode);
    const env = { ...process.env, npm_config_ignore_scripts: 'true' };
    const { stdout } = spawnSync('npm', ['run', command], { cwd: clone, env, encoding: 'utf8' });
    assert.match(stdout, /^new: .*start\.mjs/m);
  });
}
