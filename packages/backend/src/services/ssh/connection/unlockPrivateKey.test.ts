import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import ssh2 from 'ssh2';
import { unlockPrivateKey } from './unlockPrivateKey.ts';

for (const type of ['ed25519', 'ecdsa', 'rsa']) {
  test(`a locked ${type} key opens with its passphrase only`, async (t) => {
    const file = join(temporaryDirectory(t), 'key');
    execFileSync('ssh-keygen', ['-q', '-t', type, '-a', '1', '-N', 'open sesame', '-f', file]);
    const locked = readFileSync(file, 'utf8');

    const key = ssh2.utils.parseKey(await unlockPrivateKey(locked, 'open sesame'));
    assert.ok(!(key instanceof Error));
    assert.ok(key.isPrivateKey());
    assert.equal(key.getPublicSSH().toString('base64'), readFileSync(`${file}.pub`, 'utf8').split(' ')[1]);
    await assert.rejects(unlockPrivateKey(locked, 'guess'), /bad passphrase/);
  });
}
