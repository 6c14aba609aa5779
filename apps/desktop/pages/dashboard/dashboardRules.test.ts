import assert from 'node:assert/strict';
import { test } from 'node:test';
import { emptyFleet } from '@tovrel/shared/observability/dashboard.ts';
import { presentDashboard } from '@tovrel/shared/observability/presentDashboard.ts';
import { matchConnectionForHost, withHostNames } from './dashboardRules.ts';

test('a host opens the connection of exactly its name before one that only begins so', () => {
  const ssh = [
    { id: 'old', host: 'db-old' },
    { id: 'db', host: 'DB' },
    { id: 'web', host: 'web01' },
    { id: 'near', host: 'dc-near' },
  ];
  const winrm = [{ id: 'dc', name: 'DC', host: 'windows01' }];
  const cases = { db: 'db', 'web:22': 'web', dc: 'dc', windows: undefined, '::1': undefined, ' ': undefined };
  for (const [host, id] of Object.entries(cases))
    assert.equal(matchConnectionForHost(host, { ssh, winrm })?.id, id, host);
});

test('the situation and its headline call a host as its tab is called', () => {
  const fleet = { ...emptyFleet(0), capacity: [{ host: '1', diskPercent: 91, daysToFull: 1 }] };
  const { headline, situation } = withHostNames(presentDashboard(fleet), () => 'db $&');
  assert.equal(headline, '1 critical · db $& disk full in 1.0d');
  assert.deepEqual([situation[0].title, situation[0].action?.target], ['db $& disk full in 1.0d', '1']);
});
