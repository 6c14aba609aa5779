import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { SshEndpointConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { KnownHosts, knownHostAddress } from './KnownHosts.ts';

const key = (text: string) => Buffer.concat([Buffer.of(0, 0, 0, 11), Buffer.from(`ssh-ed25519${text}`)]);
const endpoint = (host: string, jumpHost?: SshEndpointConfig): SshEndpointConfig => ({
  host,
  port: 22,
  username: 'alice',
  authMethod: 'password',
  jumpHost,
});

test('one private address behind two jump hosts stands for two machines', () => {
  const hosts = new KnownHosts();
  const [berlin, paris] = ['berlin', 'PARIS'].map((name) =>
    knownHostAddress(endpoint('10.0.0.5', endpoint(name))),
  );
  hosts.remember(berlin!, [key('one')]);
  hosts.remember(paris!, [key('two')]);
  assert.equal(hosts.check(berlin!, key('one')), true);
  assert.throws(() => hosts.check(paris!, key('one')), /10\.0\.0\.5:22 via paris:22 has changed/);
  assert.equal(hosts.check(knownHostAddress(endpoint('10.0.0.5')), key('three')), false);
});

test('a damaged file is neither trusted nor overwritten', (t) => {
  const file = join(temporaryDirectory(t), 'known-hosts.json');
  writeFileSync(file, '{"host:22": ["ssh-');
  const hosts = new KnownHosts(file);
  assert.throws(() => hosts.check('host:22', key('one')), /does not hold a table of known host keys/);
  assert.throws(() => hosts.remember('host:22', [key('one')]));
  assert.equal(readFileSync(file, 'utf8'), '{"host:22": ["ssh-');
});
