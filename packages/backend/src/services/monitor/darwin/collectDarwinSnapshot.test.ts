/*
 * Feeds the macOS collector fixed tool output and compares the whole sample with values worked out
 * by hand. `TOOLS` maps each tool's name to a shell script that prints what the tool would, so
 * both the collector's commands and its parsing are exercised. The clock is frozen and the session
 * holds counters two seconds old, which makes uptime and network rates exact. A second test gives
 * two parsers an extremely long number.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MonitoredMachine, shellWithTools } from '@tovrel/testing/observability/MonitoredMachine.ts';
import { asNumber } from '../looseValues.ts';
import type { MonitorSession } from '../MonitorSession.ts';
import { collectDarwinSnapshot } from './collectDarwinSnapshot.ts';
import { parseDarwinCpu } from './darwinCpu.ts';

const MIB = 1024 ** 2;
/**
 * The page size appears in the `vm_stat` header and in the expected bytes, so a collector that
 * assumed pages of 4096 bytes would fail.
 */
const PAGE = 16_384;

/** Prints `text` as it stands. */
const prints = (text: string) => `cat <<'END'\n${text}\nEND`;

/**
 * Disks are expected under names from these lists, not under their device paths. `disk5s1` has no
 * volume name and is therefore shown by its content, `Apple_HFS`. `disk6s1` appears in `df` and
 * `mount` only.
 */
const DISK_LIST = {
  AllDisksAndPartitions: [
    { DeviceIdentifier: 'disk0', Partitions: [{ DeviceIdentifier: 'disk0s2', Content: 'Apple_APFS' }] },
    {
      DeviceIdentifier: 'disk3',
      Content: 'Apple_APFS_Container',
      APFSVolumes: [
        { DeviceIdentifier: 'disk3s1', VolumeName: 'Macintosh HD', MountPoint: '/' },
        { DeviceIdentifier: 'disk3s5', VolumeName: 'Data', MountPoint: '/System/Volumes/Data' },
        { DeviceIdentifier: 'disk3s6', VolumeName: 'VM', MountPoint: '/System/Volumes/VM' },
      ],
    },
    { DeviceIdentifier: 'disk5', Partitions: [{ DeviceIdentifier: 'disk5s1', Content: 'Apple_HFS' }] },
  ],
};
/**
 * The three volumes share one container, and `df` gives each the container's full size. The sample
 * keeps only the one with the Data role, so the space is not counted three times. Its name here,
 * `Macintosh HD - Data`, wins over the plain `Data` of the other list.
 */
const APFS_LIST = {
  Containers: [
    {
      ContainerReference: 'disk3',
      Volumes: [
        { DeviceIdentifier: 'disk3s1', Name: 'Macintosh HD', Roles: ['System'] },
        { DeviceIdentifier: 'disk3s5', Name: 'Macintosh HD - Data', Roles: ['Data'] },
        { DeviceIdentifier: 'disk3s6', Name: 'VM', Roles: ['VM'] },
      ],
    },
  ],
};

/**
 * Several outputs hold traps. `top` prints two CPU lines, and the first, with 0 % idle, must be
 * passed over for the last. `df` shows a mount point with two blanks where `mount` has one, and
 * the latter is expected. `netstat` repeats `en0` for its address, which must not double the
 * bytes, and marks `gif0` with a star that is no part of the name. `plutil` can be `cat` because
 * `diskutil` prints JSON already. `nvidia-smi` fails, which must leave no error in the sample.
 */
const TOOLS = {
  hostname: 'echo mini.local',
  sw_vers: 'case $1 in -productName) echo macOS;; -productVersion) echo 15.2;; esac',
  uname: 'echo arm64',
  top: prints(`CPU usage: 50.0% user, 50.0% sys, 0.0% idle
Networks: packets: 1/2M in, 3/4M out.
CPU usage: 5.12% user, 7.69% sys, 87.17% idle`),
  vm_stat: prints(`Mach Virtual Memory Statistics: (page size of ${PAGE} bytes)
Pages free:                               10000.
Pages active:                            300000.
Pages inactive:                          200000.
Pages speculative:                         5000.
Pages wired down:                         90000.
Pages occupied by compressor:             40000.`),
  sysctl: `case "$*" in
    *hw.memsize*) printf '17179869184\\n8\\n8\\nApple M1\\n';;
    *vm.swapusage) echo 'vm.swapusage: total = 2048.00M  used = 1024.50M  free = 1023.50M  (encrypted)';;
    *vm.loadavg) echo '{ 1.52 2.04 2.50 }';;
    *kern.boottime) echo '{ sec = 1700000000, usec = 123456 } Tue Nov 14 22:13:20 2023';;
  esac`,
  df: prints(`Filesystem     1024-blocks      Used Available Capacity  Mounted on
/dev/disk3s1     971350180  10000000 400000000     3%    /
devfs                  200       200         0   100%    /dev
/dev/disk3s6     971350180   2097152 400000000     1%    /System/Volumes/VM
/dev/disk3s5     971350180 500000000 400000000    56%    /System/Volumes/Data
map auto_home            0         0         0   100%    /System/Volumes/Data/home
/dev/disk5s1       1000000    500000    500000    50%    /Volumes/USB  Stick
/dev/disk6s1        200000    200000         0   100%    /Volumes/Installer`),
  mount: prints(`/dev/disk3s1 on / (apfs, sealed, local, read-only, journaled)
/dev/disk3s5 on /System/Volumes/Data (apfs, local, journaled, nobrowse)
/dev/disk5s1 on /Volumes/USB Stick (hfs, local, nodev, nosuid)
/dev/disk6s1 on /Volumes/Installer (hfs, local, nodev, read-only, mounted by ops)`),
  diskutil: `case $1 in list) ${prints(JSON.stringify(DISK_LIST))}\n;; apfs) ${prints(JSON.stringify(APFS_LIST))}\n;; esac`,
  plutil: 'cat',
  netstat:
    prints(`Name       Mtu   Network       Address            Ipkts Ierrs     Ibytes    Opkts Oerrs     Obytes  Coll
lo0        16384 <Link#1>                        900     0     900000      900     0     900000     0
gif0*      1280  <Link#2>                          0     0          0        0     0          0     0
en0        1500  <Link#6>    aa:bb:cc:dd:ee:ff  1000     0    5000000      800     0    3000000     0
en0        1500  10.0.0/24   10.0.0.4           1000     -    5000000      800     -    3000000     -`),
  ps: prints(`  501 ops              S     12.5  20480 Google Chrome He /Applications/Google Chrome.app/Contents/MacOS/Helper --type=gpu
    1 root             Ss     0.1   1024 launchd          /sbin/launchd`),
  'nvidia-smi': 'exit 9',
  lsof: prints('p501\ncsshd\nLops\nf4\nPTCP\nn*:22\nTST=LISTEN'),
};

test('reads what the tools of macOS print', async (t) => {
  // Exactly 600 seconds after the boot time that `sysctl` prints, hence the expected uptime.
  t.mock.timers.enable({ apis: ['Date'], now: 1_700_000_600_000 });
  // Two seconds lie between the samples: `en0` received 1,000,000 bytes more, so 500,000 a second,
  // while its sent bytes have not changed. `gif0` has no earlier counters and must come out as 0,
  // not as its total.
  const session = {
    previousSampleTime: 1_700_000_598_000,
    previousNetCounters: new Map([['en0', { rxBytes: 4_000_000, txBytes: 3_000_000 }]]),
  } as Partial<MonitorSession> as MonitorSession;
  const sample = await collectDarwinSnapshot({
    terminals: new MonitoredMachine(shellWithTools(t, TOOLS)),
    terminalId: 'mini',
    startedAt: Date.now(),
    session,
  });
  // Available memory is free, inactive and speculative pages: 10,000 + 200,000 + 5000 = 215,000 of
  // 1,048,576, which leaves 79.5 % used. The Data disk's usage is used against used plus
  // available, 500 of 900 million blocks or 55.6 %, and not the 56 % that `df` prints. The
  // read-only installer image, `devfs` and the loopback interface must be missing altogether.
  assert.deepEqual(sample, {
    system: {
      hostname: 'mini.local',
      osName: 'macOS',
      release: '15.2',
      arch: 'arm64',
      shell: process.env.SHELL || '/bin/zsh',
    },
    loadAverage: [1.52, 2.04, 2.5],
    cpu: {
      usagePercent: 12.8,
      logicalCoreCount: 8,
      userPercent: 5.1,
      systemPercent: 7.7,
      idlePercent: 87.2,
      modelName: 'Apple M1',
    },
    memory: {
      totalBytes: 16_384 * MIB,
      usedBytes: 16_384 * MIB - 215_000 * PAGE,
      availableBytes: 215_000 * PAGE,
      freeBytes: 10_000 * PAGE,
      cachedBytes: 205_000 * PAGE,
      wiredBytes: 90_000 * PAGE,
      compressedBytes: 40_000 * PAGE,
      usagePercent: 79.5,
      swap: { totalBytes: 2048 * MIB, usedBytes: 1024.5 * MIB },
    },
    disks: [
      {
        filesystem: 'Macintosh HD - Data',
        mountPoint: '/System/Volumes/Data',
        totalBytes: 971_350_180 * 1024,
        usedBytes: 500_000_000 * 1024,
        availableBytes: 400_000_000 * 1024,
        usagePercent: 55.6,
      },
      {
        filesystem: 'Apple_HFS',
        mountPoint: '/Volumes/USB Stick',
        totalBytes: 1_000_000 * 1024,
        usedBytes: 500_000 * 1024,
        availableBytes: 500_000 * 1024,
        usagePercent: 50,
      },
    ],
    network: [
      { interface: 'en0', rxBytesPerSec: 500_000, txBytesPerSec: 0 },
      { interface: 'gif0', rxBytesPerSec: 0, txBytesPerSec: 0 },
    ],
    processes: [
      {
        pid: 501,
        name: 'Google Chrome He',
        user: 'ops',
        cpuPercent: 12.5,
        memoryBytes: 20 * MIB,
        command: '/Applications/Google Chrome.app/Contents/MacOS/Helper --type=gpu',
        path: '/Applications/Google',
        state: 'S',
      },
      {
        pid: 1,
        name: 'launchd',
        user: 'root',
        cpuPercent: 0.1,
        memoryBytes: MIB,
        command: '/sbin/launchd',
        path: '/sbin/launchd',
        state: 'Ss',
      },
    ],
    uptimeSeconds: 600,
    networkConnections: [
      {
        protocol: 'tcp',
        localAddress: '*',
        localPort: 22,
        state: 'LISTEN',
        isListening: true,
        pid: 501,
        processName: 'sshd',
        user: 'ops',
        remoteHostCount: 0,
        connectionCount: 0,
      },
    ],
  });
});

test('a number of a million digits holds nobody up', () => {
  const digits = '1'.repeat(1_000_000);
  // No percent sign follows the digits, so nothing can match. A pattern that tried every start and
  // every length would need some 500 billion steps; no time limit is set, so such a pattern shows
  // as a test that does not end.
  assert.equal(parseDarwinCpu(`CPU usage: ${digits}`, {}), undefined);
  // The trailing letter makes the text no number, and this is found only after all the digits. The
  // result must be undefined, not the digits read so far.
  assert.equal(asNumber(`${digits}x`), undefined);
});
