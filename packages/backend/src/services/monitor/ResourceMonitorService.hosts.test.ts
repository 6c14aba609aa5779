/*
 * Opens real remote shell tabs and checks that one sample taken through them has load figures,
 * whatever shell the user logs in with and even with a dead network drive in the search path. Both
 * tests call `collectSnapshot`, so no session, timer or publisher takes part.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { findProgram } from '@tovrel/testing/lacks.ts';
import { lacksShares, mountShare } from '@tovrel/testing/mountShare.ts';
import { openShellTab } from '@tovrel/testing/openShellTab.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { ResourceMonitorService } from './ResourceMonitorService.ts';

for (const shell of ['bash', 'zsh', 'fish', 'tcsh', 'ash']) {
  test(`a host whose users log in with ${shell} tells its load`, async (t) => {
    const programs = temporaryDirectory(t);
    // Here PATH holds only the links busybox installs, so the sample has to manage with its
    // applets.
    if (shell === 'ash') execFileSync(findProgram('busybox')!, ['--install', '-s', programs]);
    const config = shell === 'ash' ? [`SetEnv PATH=${programs}`] : [];
    const { service, home } = await openShellTab(t, { shell, isRemote: true, config });
    // Listed before the sample and compared afterwards: sampling must leave no file in the home
    // directory.
    const files = readdirSync(home);
    const sample = await new ResourceMonitorService(service).collectSnapshot('tab');
    assert.equal(sample.error, undefined);
    assert.deepEqual(readdirSync(home), files);
    assert.ok(sample.cpu && sample.memory && sample.disks && sample.loadAverage);
    assert.ok(sample.processes!.length > 5);
  });
}

test('a network drive in the search path hides nothing while its server is away', {
  skip: lacksShares,
}, async (t) => {
  const share = await mountShare(t);
  const config = [`SetEnv PATH=/usr/bin:/bin:${share.path}`];
  const { service } = await openShellTab(t, { shell: 'bash', isRemote: true, config });
  // The server leaves only once the tab is open, so it is the sampling that meets the dead
  // directory.
  share.goAway();
  const sample = await new ResourceMonitorService(service).collectSnapshot('tab');
  assert.equal(sample.error, undefined);
  assert.ok(sample.memory && sample.processes);
});
