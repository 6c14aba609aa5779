/*
 * Checks the order of version strings and the update check. For the latter a local HTTPS server
 * plays a list of answers, one per request, and the service has to keep what the one good manifest
 * told it.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { setDefaultCACertificates } from 'node:tls';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { VersionService } from './VersionService.ts';
import { compareVersions } from './versions.ts';

const NO_ADDRESSES = { website: '', download: '', versionManifest: '' };

test('versions are ordered as Semantic Versioning says, and other forms by their numbers', () => {
  const rising = [
    '1.2.3-alpha',
    '1.2.3-alpha.1',
    '1.2.3-alpha.beta',
    '1.2.3-beta',
    '1.2.3.Beta.2',
    '1.2.3-beta.11',
    '1.2.3-rc.1',
    '1.2.3',
    '1.10.0',
  ];
  // Compares every pair in both directions, and each version with itself. Case and separator do
  // not matter, and numbers count as numbers: Beta.2 comes before beta.11.
  for (const [i, a] of rising.entries()) {
    for (const [j, b] of rising.entries()) assert.equal(compareVersions(a, b), Math.sign(i - j), `${a} ${b}`);
  }
  // Missing parts and an x count as 0, build metadata is ignored, and a fourth number decides.
  assert.deepEqual(
    [
      compareVersions('v1.2', '1.2.0'),
      compareVersions('1.2.3+b5', '1.2.3'),
      compareVersions('1.2.x', '1.2.0'),
      compareVersions('1.2.3.4', '1.2.3'),
    ],
    [0, 0, 0, 1],
  );
});

test('a newer release stays known through failed checks and a restart', async (t) => {
  const directory = temporaryDirectory(t);
  const request =
    'req -x509 -newkey ed25519 -nodes -keyout - -subj /CN=test -addext subjectAltName=IP:127.0.0.1';
  // Key and certificate both arrive on standard output, so pem serves as either. The trust list
  // below gets the certificate part alone.
  const pem = execFileSync('openssl', request.split(' '), { encoding: 'utf8', stdio: 'pipe' });
  setDefaultCACertificates([pem.slice(pem.indexOf('-----BEGIN CERTIFICATE'))]);
  const checks: [status: number, body: string, warning?: string][] = [
    [200, '{"version": "v1.3", "notes": "Faster."}'],
    [304, ''],
    [302, '', 'HTTP 302'],
    [200, '{', 'Failed to parse version manifest JSON'],
    [200, '[]', 'Invalid version manifest format'],
    [203, '{"version": "9.0.0"}', 'Unexpected status code: 203'],
  ];
  const tags: unknown[] = [];
  const server = createServer({ key: pem, cert: pem }, ({ headers }, response) => {
    // push returns the new length, so the first request gets the first answer and the tag tag1.
    const [status, body] = checks[tags.push(headers['if-none-match']) - 1]!;
    response.writeHead(status, { etag: `tag${tags.length}` }).end(body);
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const versionManifest = `https://127.0.0.1:${(server.address() as AddressInfo).port}/version.json`;
  const application = { version: '1.2.0', addresses: { ...NO_ADDRESSES, versionManifest } };
  const service = new VersionService(application, directory);
  assert.partialDeepStrictEqual(service.getState(), { status: 'up-to-date', checkedAt: 0 });

  const known = { status: 'update-available', latestVersion: '1.3.0', releaseNotes: 'Faster.' };
  for (const [, , warning] of checks) {
    const info = await service.checkForUpdates();
    assert.partialDeepStrictEqual(info, known);
    assert.equal(info.warning, warning);
  }
  // The first request has no tag yet. The other five still send tag1, because no later answer was
  // accepted as a manifest, not even the 203 that offers 9.0.0.
  assert.deepEqual(tags, [undefined, ...Array(5).fill('tag1')]);
  // A new service on the same directory knows the release before any check of its own.
  assert.partialDeepStrictEqual(new VersionService(application, directory).getState(), known);
});

test('without an address the answer says so', async (t) => {
  const service = new VersionService({ version: '1.0.0', addresses: NO_ADDRESSES }, temporaryDirectory(t));
  assert.match((await service.checkForUpdates()).warning!, /no address/);
});
