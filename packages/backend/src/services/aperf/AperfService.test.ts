/*
 * Tests the profiling of a machine without a network or a remote host. The install line runs in a
 * real shell against a local archive, the deep dive runs against a function that records its
 * commands, and the report parser gets a text full of near misses.
 */
import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { programsOnPath } from '@tovrel/testing/programsOnPath.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { AperfService, aperfSummaryToMetricPoint } from './AperfService.ts';
import { buildInstallCommand } from './aperfCommands.ts';
import { parseAperfReport } from './parseAperfReport.ts';

test('the install line unpacks only the archive that has the published digest', (t) => {
  const release = temporaryDirectory(t);
  mkdirSync(join(release, 'aperf-v1'));
  writeFileSync(join(release, 'aperf-v1', 'aperf'), '');
  execFileSync('tar', ['-czf', 'aperf-sparc.tar.gz', 'aperf-v1'], { cwd: release });
  const sound = `sha256:${hash('sha256', readFileSync(join(release, 'aperf-sparc.tar.gz')))}`;
  const wrong = `sha256:${hash('sha256', 'other')}`;
  // The download passes -o as its second argument, so this curl copies the named file; the other
  // call prints the listing.
  programsOnPath(t, {
    uname: 'echo sparc',
    curl: `if [ "$2" = -o ]; then cp "${release}/$4" "$3"; else cat "${release}/listing"; fi`,
  });
  // Null is written into the listing as such, while undefined drops the whole digest line. Both
  // leave the command without a digest to check, and it must fail.
  for (const digest of [sound, wrong, null, undefined]) {
    // The two other files are decoys: one is for another architecture, and the other's name merely
    // goes on after .tar.gz.
    const assets = [
      { digest: sound, size: 1, browser_download_url: 'aperf-mips.tar.gz' },
      { digest: wrong, size: 1, browser_download_url: 'aperf-sparc.tar.gz.sig' },
      { digest, size: 1, browser_download_url: 'aperf-sparc.tar.gz' },
    ];
    // The indentation puts each property on a line of its own, as the install line's grep needs.
    writeFileSync(join(release, 'listing'), JSON.stringify({ assets }, null, 2));
    const hostDir = temporaryDirectory(t);
    const { status } = spawnSync('sh', ['-c', buildInstallCommand(hostDir)]);
    assert.deepEqual(
      [status === 0, existsSync(join(hostDir, 'aperf-v1'))],
      [digest === sound, digest === sound],
    );
  }
});

test('a deep dive goes on without sudo, ends at a failed recording, and refuses shell text before it begins', async () => {
  const commands: string[] = [];
  let failing = /^sudo/;
  const service = new AperfService({
    fileExists: () => true,
    execSsh(command) {
      commands.push(command);
      if (failing.test(command)) throw new Error('denied');
      // The figure stands behind 9000 blanks, so finding it shows that the whole report is parsed
      // and only the returned text is cut to 8000 characters.
      return `${' '.repeat(9000)}\nvmstat 40`;
    },
  });
  for (const options of [
    { categories: ['a;reboot'] },
    { categories: ['a\n'] },
    { periodSec: '1;reboot' as never },
  ]) {
    await assert.rejects(service.deepDive('web', options), /may hold only|must be numbers/);
  }
  const result = await service.deepDive('web', { categories: ['cpu_utilization', 'meminfo'] });
  // Index 0 is the sudo command. The positions also show that the refused options above sent
  // nothing.
  assert.deepEqual(commands.slice(1, 3), [
    `/tmp/aperf/aperf-*/aperf record -r ${result.runName} -i 1 -p 60 --include cpu_utilization,meminfo`,
    `/tmp/aperf/aperf-*/aperf report -r ${result.runName} -n ${result.runName}-report`,
  ]);
  assert.equal(result.reportText.length, 8000);
  assert.deepEqual(aperfSummaryToMetricPoint(result), { host: 'web', memoryUsagePercent: 40 });
  // A report that cannot be read counts as empty, whereas a failed recording, tried next, rejects.
  failing = /^cat/;
  assert.deepEqual((await service.deepDive('web')).summary, {});
  failing = / record /;
  await assert.rejects(service.deepDive('web'), /denied/);
});

test("a report's own warnings stand in place of those derived from its figures", () => {
  // Several lines must lose: "cpu_utilization 1" and "vmstat 80" come after an earlier figure,
  // "disks" is not the word "disk", "sda" is a device, "FAIL: 1" is too short and "Failed" is not
  // "fail".
  const figures = [
    'CPU Utilization: 93.5%',
    'cpu_utilization 1',
    'Memory_Utilisation 90',
    'vmstat 80',
    'disk sda 97%',
    'disks 99',
    'python3 12',
    'java 180.5',
    'sda 55',
    'FAIL: 1',
    'Failed to read',
  ].join('\r\n');
  const { summary, findings } = parseAperfReport(figures);
  assert.deepEqual(summary, {
    cpuUsagePercent: 93.5,
    memUsagePercent: 90,
    diskUsagePercentMax: 97,
    topCpuProcesses: [
      { name: 'java', cpuPercent: 180.5 },
      { name: 'python3', cpuPercent: 12 },
    ],
  });
  assert.deepEqual(
    findings.map(({ message }) => message),
    [
      'aggregate CPU utilization is 93.5% (>= 90%)',
      'memory utilization is 90% (>= 90%)',
      'a disk is at 97% utilization (>= 90%)',
      'top CPU process "java" is using 180.5% of one CPU',
    ],
  );
  // One warning of the report's own displaces all four derived ones.
  assert.deepEqual(parseAperfReport(`${figures}\nWARNING  disk latency 120 ms`).findings, [
    { metric: 'WARNING', value: 120, severity: 'warning', message: 'WARNING  disk latency 120 ms' },
  ]);
});
