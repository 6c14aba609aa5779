/*
 * Checks the ranking in matchConnectionForHost, letter case and blank input included.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchConnectionForHost } from './dashboardRules.ts';

test('a host opens the connection of exactly its name before one that only begins so', () => {
  const ssh = [
    { id: 'old', host: 'db-old' },
    { id: 'db', host: 'DB' },
    { id: 'web', host: 'web01' },
    { id: 'near', host: 'dc-near' },
  ];
  const winrm = [{ id: 'dc', name: 'DC', host: 'windows01' }];
  // "dc" finds the WinRM name before the SSH host "dc-near"; "windows" finds nothing, since
  // beginnings count for SSH hosts alone.
  const cases = { db: 'db', 'web:22': 'web', dc: 'dc', windows: undefined, '::1': undefined, ' ': undefined };
  for (const [host, id] of Object.entries(cases))
    assert.equal(matchConnectionForHost(host, { ssh, winrm })?.id, id, host);
});
