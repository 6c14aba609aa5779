/*
 * Runs collectWindowsSnapshot against a MonitoredMachine whose answers are scripted, so no
 * PowerShell takes part. PAYLOAD covers the full record with short keys, and the later tests cover
 * untidy output, the second attempt and the error texts. The collect helper hands back both the
 * sample and the calls made, so a test can check what came out as well as what was sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MonitoredMachine } from '@tovrel/testing/observability/MonitoredMachine.ts';
import type { ExecOnSessionResult } from '../../terminal/TerminalBackend.ts';
import { collectWindowsSnapshot } from './collectWindowsSnapshot.ts';

const MIB = 1024 ** 2;

/** As the script prints it; lists of one element arrive as that element. */
const PAYLOAD = {
  s: { h: 'WIN-7', o: 'Windows', r: '10.0.20348', a: 'x64', sh: 'powershell.exe' },
  c: { u: 12, c: [10, 14], l: 2 },
  m: { t: 8192 * MIB, u: 6144 * MIB, a: 2048 * MIB, f: 2048 * MIB, p: 75, s: null },
  d: [
    { f: 'NTFS \u00b7 ????', m: 'D:\\', t: 1000, u: 100, a: 900, p: 10 },
    { f: 'NTFS \u00b7 Syst\u00e8me', m: 'C:\\', t: 1000, u: 500, a: 500, p: 50 },
    { f: 'RAW', m: 'E:\\', t: 0, u: 0, a: 0, p: 0 },
    { f: 'NTFS', m: '\\\\?\\Volume{5d1a}\\', t: 1000, u: 960, a: 40, p: 96 },
  ],
  g: { n: 'Basic card', u: 3.5, m: 512, t: 2048, p: null, s: 64 },
  n: { i: 'Ethernet', r: 1000, t: 2000 },
  p: [
    { i: 4242, n: 'sqlservr', c: 31, m: 900 * MIB },
    { i: 4, n: 'System', c: null, m: MIB },
    { i: 5, n: null, c: 1, m: 1 },
  ],
  k: [
    {
      p: 'tcp',
      s: 'Established',
      la: '10.0.0.4',
      lp: 1433,
      ra: '10.0.0.7',
      rp: 5000,
      i: 4242,
      n: 'sqlservr',
    },
    { p: 'tcp', s: 'Bound', la: '::', lp: 5985, ra: '::', rp: 0, i: 4, n: 'System' },
    { p: 'tcp', s: 'Listen', la: '0.0.0.0', lp: 1433, ra: '0.0.0.0', rp: 0, i: 4242, n: 'sqlservr' },
  ],
  u: 3600,
};

/** Answers the attempts in turn and collects what was sent. */
async function collect(...answers: (ExecOnSessionResult | null)[]) {
  const sent: unknown[][] = [];
  const machine = new MonitoredMachine(async (...call) => {
    sent.push(call);
    // The call is already recorded, so the first attempt reads answers[0]; attempts beyond the
    // list get null.
    return answers[sent.length - 1] ?? null;
  });
  const sample = await collectWindowsSnapshot({ terminals: machine, terminalId: 'win', startedAt: 0 });
  return { sample, sent };
}

const prints = (stdout: string, stderr = '') => ({ stdout, stderr });

test('reads what the monitor script of Windows prints', async () => {
  const { sample, sent } = await collect(prints(JSON.stringify(PAYLOAD)));
  assert.deepEqual(sample, {
    system: {
      hostname: 'WIN-7',
      osName: 'Windows',
      release: '10.0.20348',
      arch: 'x64',
      shell: 'powershell.exe',
    },
    cpu: { usagePercent: 12, corePercents: [10, 14], logicalCoreCount: 2 },
    memory: {
      totalBytes: 8192 * MIB,
      usedBytes: 6144 * MIB,
      availableBytes: 2048 * MIB,
      freeBytes: 2048 * MIB,
      usagePercent: 75,
    },
    disks: [
      {
        filesystem: 'NTFS \u00b7 Syst\u00e8me',
        mountPoint: 'C:\\',
        totalBytes: 1000,
        usedBytes: 500,
        availableBytes: 500,
        usagePercent: 50,
      },
      {
        filesystem: 'NTFS',
        mountPoint: 'D:\\',
        totalBytes: 1000,
        usedBytes: 100,
        availableBytes: 900,
        usagePercent: 10,
      },
    ],
    gpus: [
      {
        name: 'Basic card',
        utilizationPercent: 3.5,
        memoryUsedMiB: 512,
        memoryTotalMiB: 2048,
        memoryUsagePercent: 25,
        sharedMemoryUsedMiB: 64,
      },
    ],
    network: [{ interface: 'Ethernet', rxBytesPerSec: 1000, txBytesPerSec: 2000 }],
    processes: [
      { pid: 4242, name: 'sqlservr', cpuPercent: 31, memoryBytes: 900 * MIB },
      { pid: 4, name: 'System', memoryBytes: MIB },
    ],
    networkConnections: [
      {
        protocol: 'tcp',
        localAddress: '0.0.0.0',
        localPort: 1433,
        state: 'ESTABLISHED',
        isListening: true,
        pid: 4242,
        processName: 'sqlservr',
        remoteHostCount: 1,
        connectionCount: 1,
      },
      {
        protocol: 'tcp',
        localAddress: '::',
        localPort: 5985,
        state: 'BOUND',
        isListening: true,
        pid: 4,
        processName: 'System',
        remoteHostCount: 0,
        connectionCount: 0,
      },
    ],
    uptimeSeconds: 3600,
  });

  const [[terminalId, command, timeoutMs, options]] = sent as [[string, string, number, { stdin: string }]];
  assert.deepEqual(
    [terminalId, command, timeoutMs],
    ['win', 'powershell.exe -NoLogo -NoProfile -NonInteractive -Command -', 20_000],
  );
  // PowerShell would run each line for itself and read other letters in the console's code page.
  assert.match(options.stdin, /^[\x20-\x7e]+\r\n$/);
  // A # could begin a comment, and in a script of one line that would swallow all that follows.
  assert.doesNotMatch(options.stdin, /#/);
});

test('finds the record among other lines, in long names, and in the second attempt', async () => {
  // The record mixes long and short names, and the null under disks gives way to the value under
  // d. A number written as text is read, a corePercents that is no list is left out, and the lone
  // disk object counts as a list of one.
  const record =
    '{"cpu":{"usagePercent":"7.5","corePercents":3},"memory":{"t":1},"disks":null,"d":{"m":"C:","t":4}}';
  // The warning line ends with a brace but does not begin with one, so it is not taken for the
  // record.
  const { sample, sent } = await collect(null, prints(`WARNING: {profile}\r\n${record}\r\nBye.\r\n`));
  assert.deepEqual(sample, {
    system: {},
    cpu: { usagePercent: 7.5 },
    disks: [
      { filesystem: 'C:', mountPoint: 'C:', totalBytes: 4, usedBytes: 0, availableBytes: 0, usagePercent: 0 },
    ],
  });
  assert.equal(sent[1]![2], 25_000);
});

test('says why there is no sample of Windows', async () => {
  // In the second case the blank first output is kept when the second attempt gives null, so its
  // error text is what gets reported. In the last case the line {broken} looks like a record and
  // is tried, and fails to parse as well.
  const failures = [
    [[null, null], /^Failed to execute Windows monitor command$/],
    [[prints(' \n', 'Access denied.\n'), null], /^Access denied\.$/],
    [[null, prints('')], /^Windows monitor command returned no data$/],
    [[prints('not a record')], /^Failed to parse Windows monitor snapshot: .+/],
    [[prints('[1]\n{broken}')], /^Failed to parse Windows monitor snapshot: .+/],
  ] as const;
  for (const [answers, reason] of failures) {
    const { sample } = await collect(...answers);
    assert.match(sample.error ?? '', reason);
  }
});
