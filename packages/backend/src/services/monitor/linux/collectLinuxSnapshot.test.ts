import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { lacks } from '@tovrel/testing/lacks.ts';
import {
  MonitoredMachine,
  sectionsOutput,
  shellWithTools,
} from '@tovrel/testing/observability/MonitoredMachine.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import type { MonitorSession } from '../MonitorSession.ts';
import { collectLinuxSnapshot } from './collectLinuxSnapshot.ts';

const startedAt = 1_700_000_000_000;
const terminalId = 'server';
const newSession = () => ({}) as Partial<MonitorSession> as MonitorSession;

/** Takes a sample of each machine state in turn, two seconds apart. */
async function sampleInTurn(session: MonitorSession, states: readonly Record<string, string>[]) {
  const terminals = new MonitoredMachine(async () => sectionsOutput(states[turn]!));
  const samples = [];
  let turn = 0;
  for (; turn < states.length; turn++) {
    const request = { terminals, terminalId, startedAt: startedAt + turn * 2000, session };
    samples.push(await collectLinuxSnapshot(request));
    session.previousSampleTime = request.startedAt;
  }
  return samples;
}

test('processor shares cover the time since the previous sample with as many processors', async () => {
  const samples = await sampleInTurn(newSession(), [
    // Old kernels do not tell stolen time.
    { cpu: 'cpu  100 0 100 700 100 0 0\ncpu0 100 0 100 700 100 0 0\nintr 5 1 1 1 1 1 1 1' },
    { cpu: 'cpu  150 10 120 760 140 10 10 0 9 9\ncpu0 150 10 120 760 140 10 10 0 9 9' },
    { cpu: 'cpu  150 10 120 860 140 10 10 100\ncpu0 150 10 120 860 140 10 10 100' },
    // Restarted behind a living session.
    { cpu: 'cpu  1 0 1 2 0 0 0 0\ncpu0 1 0 1 2 0 0 0 0' },
    { cpu: 'cpu  1 0 1 2 0 0 0 0\ncpu0 1 0 0 1 0 0 0 0\ncpu1 0 0 1 1 0 0 0 0' },
    { cpu: '' },
  ]);
  const shares = samples.map(({ cpu }) =>
    cpu ? [cpu.usagePercent, cpu.userPercent, cpu.systemPercent, cpu.idlePercent, ...cpu.corePercents!] : [],
  );
  assert.deepEqual(shares, [
    [20, 10, 10, 80, 20],
    [50, 30, 20, 50, 50],
    [50, 0, 0, 50, 50],
    [0, 0, 0, 0, 0],
    [50, 25, 25, 50, 50, 50],
    [],
  ]);
});

test('network rates cover the time since the previous sample', async () => {
  const table = (...rows: string[]) => ({
    network: ['Inter-|   Receive', ' face |bytes', ...rows].join('\n'),
  });
  const samples = await sampleInTurn(newSession(), [
    table('lo: 9 0 0 0 0 0 0 0 9 0', '  eth0: 1000 0 0 0 0 0 0 0 500 0', 'eth1:7 0 0 0 0 0 0 0 7 0'),
    table('lo: 99 0 0 0 0 0 0 0 99 0', '  eth0: 5000 0 0 0 0 0 0 0 501 0', 'wg0: 1 0 0 0 0 0 0 0 1 0'),
    table('  eth0: 10 0 0 0 0 0 0 0 10 0', 'wg0: 9 0 0 0 0 0 0 0 1 0'),
  ]);
  const rates = samples.map(({ network }) =>
    network!.map(({ interface: name, rxBytesPerSec, txBytesPerSec }) => [name, rxBytesPerSec, txBytesPerSec]),
  );
  assert.deepEqual(rates, [
    [
      ['eth0', 0, 0],
      ['eth1', 0, 0],
    ],
    [
      ['eth0', 2000, 1],
      ['wg0', 0, 0],
    ],
    [
      ['wg0', 4, 0],
      ['eth0', 0, 0],
    ],
  ]);
});

test('reads machines that tell less, and names with blanks', async () => {
  const [sample] = await sampleInTurn(newSession(), [
    {
      system: 'db1\r\nDebian GNU/Linux 12\r\nunknown\r\nx86_64\r\n/bin/bash\r',
      memory: 'MemTotal:  1000 kB\nMemFree:  250 kB\nSwapTotal:  0 kB\nSwapFree:  0 kB',
      disks: `Filesystem 1024-blocks Used Available Capacity Mounted on
udev 100 1 99 1% /dev
shm 64 64 0 100% /dev/shm
efivarfs 184 150 30 84% /sys/firmware/efi/efivars
/dev/loop3 65536 65536 0 100% /snap/core20/2379
/dev/sr0 65536 65536 0 100% /media/cdrom
Some Editor.AppImage 65536 65536 0 100% /tmp/.mount_SomeEdAb12
/dev/root 2560 2560 0 100% /rom
squashfuse 256 256 0 100% /home/ops/image
/dev/sda1 1000 250 700 27% /
overlay 1000 250 700 27% /var/lib/docker/overlay2/4f/merged
/dev/sdc1 1000 948 0 100% /srv
/dev/sdb1 2000 500 1500 25% /mnt/old  disk
/dev/sdd1 9000 10 8990 1% /var/spool
//nas/Disk 2 4000 3000 1000 75% /mnt/nas`,
      inodes: `Filesystem Inodes IUsed IFree IUse% Mounted on
/dev/sda1 1000 9 991 1% /
/dev/sdb1 0 0 0 - /mnt/old  disk
/dev/sdd1 1000 1000 0 100% /var/spool`,
      mounts: `udev /dev devtmpfs rw,nosuid,relatime 0 0
shm /dev/shm tmpfs rw,nosuid,nodev,noexec,relatime,size=65536k 0 0
efivarfs /sys/firmware/efi/efivars efivarfs rw,nosuid 0 0
tmpfs / tmpfs rw 0 0
/dev/loop3 /snap/core20/2379 squashfs ro,nodev,relatime 0 0
/dev/sr0 /media/cdrom iso9660 ro,relatime,norock 0 0
Some\\040Editor.AppImage /tmp/.mount_SomeEdAb12 fuse.Some\\040Editor.AppImage ro,nosuid 0 0
/dev/root /rom squashfs ro,relatime 0 0
squashfuse /home/ops/image fuse.squashfuse rw,nosuid,nodev,relatime,user_id=0,group_id=0 0 0
/dev/sda1 / ext4 rw,relatime,errors=remount-ro 0 0
overlay /var/lib/docker/overlay2/4f/merged overlay rw,relatime 0 0
/dev/sdc1 /srv ext4 ro,relatime 0 0
/dev/sdc1 /var/www/static ext4 rw,relatime 0 0`,
      processes: `  812 ops      S 12.3  2048 tmux: server    tmux new -s main
  901 ops      R  8.0  4096 Isolated Web Co /usr/lib/firefox/firefox -contentproc
  17 root     I  0.0     0 kworker/u32:9-i [kworker/u32:9-iou_exit]`,
    },
  ]);
  assert.deepEqual(sample!.system, {
    hostname: 'db1',
    osName: 'Debian GNU/Linux 12',
    arch: 'x86_64',
    shell: '/bin/bash',
  });
  assert.deepEqual(sample!.memory, {
    totalBytes: 1_024_000,
    usedBytes: 768_000,
    availableBytes: 256_000,
    freeBytes: 256_000,
    usagePercent: 75,
  });
  assert.deepEqual(
    sample!.disks?.map(({ filesystem, mountPoint, usagePercent }) => [filesystem, mountPoint, usagePercent]),
    [
      ['//nas/Disk 2', '/mnt/nas', 75],
      ['/dev/sdc1', '/srv', 100],
      ['/dev/sdb1', '/mnt/old disk', 25],
      ['/dev/sda1', '/', 26.3],
      ['/dev/sdd1 · inodes', '/var/spool', 100],
    ],
  );
  assert.deepEqual(
    sample!.processes?.map(({ name, command, path }) => [name, command, path]),
    [
      ['tmux: server', 'tmux new -s main', undefined],
      ['Isolated Web Co', '/usr/lib/firefox/firefox -contentproc', '/usr/lib/firefox/firefox'],
      ['kworker/u32:9-i', '[kworker/u32:9-iou_exit]', undefined],
    ],
  );
});

test('a container shows the disk that its own root lies on', async () => {
  const [sample] = await sampleInTurn(newSession(), [
    {
      disks: 'Filesystem 1024-blocks Used Available Capacity Mounted on\noverlay 1000 900 100 90% /',
      mounts: 'overlay / overlay rw,relatime 0 0',
    },
  ]);
  assert.deepEqual(
    sample!.disks?.map(({ usagePercent }) => usagePercent),
    [90],
  );
});

test('the first sample tells of the present, and where the machine has BusyBox too', {
  skip: lacks('busybox'),
}, async (t) => {
  const counted = join(temporaryDirectory(t), 'counted');
  const run = shellWithTools(t, {
    ...Object.fromEntries(
      ['awk', 'head', 'ls', 'sed', 'tr'].map((name) => [name, `exec busybox ${name} "$@"`]),
    ),
    cat: `[ "$1" = /proc/stat ] || exec /bin/cat "$@"
      if [ -e ${counted} ]; then echo 'cpu  1010 0 0 9010 0 0 0 0'; else echo 'cpu  1000 0 0 9000 0 0 0 0'; fi
      : > ${counted}`,
  });
  const terminals = new MonitoredMachine(run);
  const { cpu, processes } = await collectLinuxSnapshot({ terminals, terminalId, startedAt });
  assert.equal(cpu?.usagePercent, 50);
  // One that ends in this moment is left out.
  assert.ok(processes && processes.length > 5 && processes.length <= 16, String(processes?.length));
  for (const { pid, name, cpuPercent, command } of processes) {
    assert.ok(pid > 0 && name && command && cpuPercent !== undefined, name);
    assert.doesNotMatch(command, /busybox (awk|sed)/);
  }
});

/** /proc/PID/stat: who it is, its processor time in ticks, when it began and its memory in pages. */
const statLine = (pid: number, name: string, [ticks, start, pages]: [number, number, number]) =>
  `${pid} (${name}) S 1 ${pid} 1 0 -1 0 0 0 0 0 ${ticks - 1} 1 7 7 20 0 1 0 ${start} 9999 ${pages} ${'0 '.repeat(28)}`;

test('lists what processes take now, whatever they took before, and the largest', async (t) => {
  const entries = join(temporaryDirectory(t), 'entries');
  const forged = `${entries}-forged`;
  const run = shellWithTools(t, {
    sed: `case $2 in /proc/self/stat) cat ${entries};; *) exec /bin/sed "$@";; esac`,
    sleep: ':',
    getconf: 'echo 65536',
  });
  const terminals = new MonitoredMachine(run);
  const running = Array.from({ length: 4 }, () => spawn('sleep', ['600']));
  t.after(() => {
    for (const child of running) child.kill();
  });
  const [idle, spinning, reused, large] = running.map(({ pid }) => pid!) as [number, number, number, number];
  const session = newSession();
  const HOUR = 360_000;
  const small = Array.from({ length: 30 }, (_, index) => statLine(2 ** 22 + index, 'small', [9000, 5, 2]));
  const sampleAt = async (now: number, ...lines: string[]) => {
    // The first entry is that of the program that reads them.
    writeFileSync(entries, [statLine(1, 'sed', [3, now, 1]), ...lines, ...small].join('\n'));
    const { processes } = await collectLinuxSnapshot({ terminals, terminalId, startedAt, session });
    return processes!.map(({ pid, name, cpuPercent, memoryBytes }) => [pid, name, cpuPercent, memoryBytes]);
  };
  await sampleAt(
    HOUR,
    statLine(idle, 'was busy', [HOUR, 0, 3]),
    statLine(spinning, 'ser) vice (x', [50, 0, 3]),
    statLine(reused, 'ended', [20, 7, 3]),
  );
  const listed = await sampleAt(
    HOUR + 200,
    statLine(idle, 'was busy', [HOUR, 0, 3]),
    statLine(spinning, 'ser) vice (x', [200, 0, 3]),
    statLine(reused, 'young', [100, HOUR + 100, 3]),
    statLine(large, 'large', [2, 0, 1000]),
    statLine(large, `x\n$(:>${forged})`, [9999, 0, 9999]),
  );
  assert.ok(!existsSync(forged));
  const MEMORY = 3 * 65_536;
  assert.deepEqual(listed, [
    [spinning, 'ser) vice (x', 75, MEMORY],
    [reused, 'young', 50, MEMORY],
    [large, 'large', 1, 1000 * 65_536],
    [idle, 'was busy', 0, MEMORY],
  ]);
});

test('a sample that nobody waits for any more starts no other program', async (t) => {
  const started = join(temporaryDirectory(t), 'started');
  const run = shellWithTools(t, { top: `: > ${started}` });
  const terminals = new MonitoredMachine((id, command, ...more) =>
    run(id, `{ ${command}\n} > /dev/full; :`, ...more),
  );
  await collectLinuxSnapshot({ terminals, terminalId, startedAt });
  assert.ok(!existsSync(started));
});

for (const { share, isHarmless, hangs } of [
  { share: 'a share', isHarmless: `*-l* | *' /'`, hangs: 'exec sleep 20' },
  { share: 'a share over SSHFS', isHarmless: '*-l* | *-xfuse.sshfs*', hangs: "trap '' TERM; exec sleep 20" },
]) {
  test(`${share} whose server is away hides nothing but itself`, async (t) => {
    const run = shellWithTools(t, {
      df: `case "$*" in ${isHarmless}) printf 'head\\n/dev/sda1 100 50 50 50%% /\\n';; *) ${hangs};; esac`,
    });
    const terminals = new MonitoredMachine((id, command, limitMs, options) =>
      Promise.race([run(id, command, limitMs, options), setTimeout(limitMs, null, { ref: false })]),
    );
    const { memory, disks } = await collectLinuxSnapshot({ terminals, terminalId, startedAt });
    assert.deepEqual([memory !== undefined, disks?.map(({ mountPoint }) => mountPoint)], [true, ['/']]);
  });
}

test('lists the cards of both vendors, also where one tool needs an administrator', async (t) => {
  const report = `DEV ID 0
  Dev Name      : ECU X100
  Mem Size      : 16 GiB
  Mem Usage     : 100 MiB
  Cur Power     : 80.26 W
  Power Capa    : 300 W
  En Power Capa : 250 W
  Dpm Level     : Sleep
  Mem CLK       : N/A
DEV ID 10
  Mem Size      : 3000 MiB
  Mem Usage     : 1000 MiB
  ECU Temp      : 41 C
  Dpm Level     : unknown`;
  const table = `Dev  Pwr  DTemp  DUsed  -  -  -  Mem  MemTotal  -  MClk  -
 0   95.5  55   77.7   0  0  0  50   16384  0  1600  0
 2   10    30   1      0  0  0  0    16384  0  -     0`;
  const terminals = new MonitoredMachine(
    shellWithTools(t, {
      'nvidia-smi': `printf 'A100, 35, 1000, 4000, 12, 50\\nT4, [N/A], 1, 2, 3, 4\\nOld, 5, 0, 0\\n'`,
      ersmi:
        '[ "$AS_ROOT" ] || exit 1; case $1 in -q) cat <<END\n' +
        `${report}\nEND\n;; *) cat <<END\n${table}\nEND\n;; esac`,
      sudo: '[ "$1" = -n ] && shift && AS_ROOT=1 "$@"',
    }),
  );
  const { gpus } = await collectLinuxSnapshot({ terminals, terminalId, startedAt });
  const card = { utilizationPercent: 0, memoryUsedMiB: 0, memoryTotalMiB: 0 };
  assert.deepEqual(gpus, [
    {
      name: 'A100',
      utilizationPercent: 35,
      memoryUsedMiB: 1000,
      memoryTotalMiB: 4000,
      memoryUsagePercent: 25,
      memoryUtilizationPercent: 12,
      temperatureC: 50,
    },
    { ...card, name: 'Old', utilizationPercent: 5 },
    {
      name: 'ECU X100',
      utilizationPercent: 77.7,
      memoryUsedMiB: 8192,
      memoryTotalMiB: 16_384,
      memoryUsagePercent: 50,
      temperatureC: 55,
      powerUsageWatts: 95.5,
      powerLimitWatts: 250,
      powerState: 'Sleep',
      memoryClockMHz: 1600,
    },
    {
      ...card,
      name: 'Enrigin ECU 2',
      utilizationPercent: 1,
      memoryTotalMiB: 16_384,
      memoryUsagePercent: 0,
      temperatureC: 30,
      powerUsageWatts: 10,
    },
    {
      ...card,
      name: 'Enrigin ECU 10',
      memoryUsedMiB: 999,
      memoryTotalMiB: 3000,
      memoryUsagePercent: 33.3,
      temperatureC: 41,
    },
  ]);
});
