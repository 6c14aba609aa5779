/*
 * Samples the Linux machine the test itself runs on and compares a published snapshot with what
 * /proc, node:os and statfs say. The test makes its own load: an endless shell loop and a server
 * with 200 connections. The monitor gets a thin wrapper round the terminal service that reads the
 * processor counters before and after each command. Those readings bound the usage the sample may
 * report, since the exact moment of the measurement is unknown.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, statfsSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { hostname, totalmem, uptime } from 'node:os';
import { type TestContext, test } from 'node:test';
import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { NodePtyBackend } from '../terminal/local/NodePtyBackend.ts';
import { ResourceMonitorService } from './ResourceMonitorService.ts';

/** Clock ticks since boot. */
interface ProcessorTime {
  busy: number;
  idle: number;
}

function readProcessorTime(): ProcessorTime {
  const line = readFileSync('/proc/stat', 'utf8').split('\n', 1)[0]!;
  // Field 0 is the label `cpu`. The slice ends after steal because the guest times that follow are
  // already contained in user and nice and would count twice.
  const ticks = line.split(/\s+/).slice(1, 9).map(Number);
  // Waiting for I/O counts as idle. Ticks of 10 0 5 80 5 0 0 0 give 85 idle and 15 busy.
  const idle = ticks[3]! + ticks[4]!;
  return { busy: ticks.reduce((sum, count) => sum + count) - idle, idle };
}

function readAvailableBytes(): number {
  return Number(/^MemAvailable:\s+(\d+)/m.exec(readFileSync('/proc/meminfo', 'utf8'))![1]) * 1024;
}

/** Name and command line, when the process still runs. */
function readProcessNames(pid: number): string | undefined {
  try {
    // The kernel ends each argument with a NUL byte; turned into blanks, the arguments read like
    // the command line in a sample.
    const [name, command] = ['comm', 'cmdline'].map((file) => readFileSync(`/proc/${pid}/${file}`, 'utf8'));
    return `${name!.trim()} ${command!.replaceAll('\0', ' ').trim()}`;
  } catch {
    // The process has ended since the sample; undefined equals no sampled name, so the search
    // simply goes on.
    return undefined;
  }
}

/** Listens on a free port and holds so many connections that no other server of this machine hides it. */
async function openBusyServer(t: TestContext): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  t.after(() => server.close());
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  for (let client = 0; client < 200; client++) {
    const socket = connect({ port, host: '127.0.0.1', localAddress: `127.0.0.${2 + (client % 2)}` });
    t.after(() => socket.destroy());
    // Waiting for both ends keeps the backlog from filling and makes sure that every connection is
    // established before sampling begins.
    await Promise.all([once(socket, 'connect'), once(server, 'connection')]);
  }
  return port;
}

test('a sample of this machine agrees with its kernel', {
  skip: process.platform !== 'linux' || lacks('ss'),
}, async (t) => {
  const port = await openBusyServer(t);
  const busy = spawn('sh', ['-c', 'while :; do :; done', 'busy'], { stdio: 'ignore' });
  t.after(() => busy.kill());
  const terminals = createTerminalService({ backends: { local: new NodePtyBackend() } });
  terminals.setRawEventPublisher(() => {});
  await terminals.createTerminal({ type: 'local', id: 'a', title: 'a', cols: 80, rows: 24 });
  t.after(() => terminals.kill('a'));

  // Every sample is taken between two of these.
  const readings: ProcessorTime[] = [];
  const monitor = new ResourceMonitorService({
    getTerminalById: (id) => terminals.getTerminalById(id),
    getMonitorIdentity: (id) => terminals.getMonitorIdentity(id),
    execOnTerminal: async (...command) => {
      readings.push(readProcessorTime());
      const output = await terminals.execOnTerminal(...command);
      readings.push(readProcessorTime());
      return output;
    },
  });
  t.after(() => monitor.stopAll());
  const sample = await new Promise<ResourceMonitorSnapshot>((resolve) => {
    monitor.setPublisher((_channel, snapshot) => {
      // One command leaves two readings. Usage needs an earlier sample to compare with, so the
      // snapshot is taken only once a second command has run.
      if (readings.length > 2) resolve(snapshot);
    });
    monitor.start('a', 'test', 500);
  });

  const [before1, after1, before2, after2] = readings.slice(-4) as [
    ProcessorTime,
    ProcessorTime,
    ProcessorTime,
    ProcessorTime,
  ];
  // The two measurements happened somewhere inside their commands. The shortest possible span runs
  // from the end of the first to the start of the second, the longest from the start of the first
  // to the end of the second.
  const least = { busy: before2.busy - after1.busy, idle: before2.idle - after1.idle };
  const most = { busy: after2.busy - before1.busy, idle: after2.idle - before1.idle };
  const usage = sample.cpu!.usagePercent;
  // Usage is lowest with the least busy and the most idle time: 40 busy and 60 idle ticks allow no
  // less than 40 %, less one point for rounding.
  assert.ok(usage >= (100 * least.busy) / (least.busy + most.idle) - 1, `${usage} %`);
  assert.ok(usage <= (100 * most.busy) / (most.busy + least.idle) + 1, `${usage} %`);

  assert.equal(sample.system?.hostname, hostname());
  assert.ok(Math.abs(sample.uptimeSeconds! - uptime()) < 60);
  assert.equal(sample.memory?.totalBytes, totalmem());
  // Available memory moves between the two readings, hence the margin of a tenth; the total above
  // must match exactly.
  assert.ok(Math.abs(sample.memory.availableBytes - readAvailableBytes()) < totalmem() / 10);
  assert.ok(sample.disks!.length > 0);
  for (const { mountPoint, totalBytes } of sample.disks!) {
    const { blocks, bsize } = statfsSync(mountPoint);
    assert.equal(totalBytes, blocks * bsize, mountPoint);
  }
  // On a busy machine nobody can say which processes come first, and some have ended since.
  assert.ok(
    sample.processes!.some(({ pid, name, command }) => `${name} ${command}` === readProcessNames(pid)),
    JSON.stringify(sample.processes),
  );
  // The command that lists the processes must not show up in its own list.
  assert.ok(!sample.processes!.some(({ command }) => command?.includes('ps -Ao')));
  const { processName, ...listener } = sample.networkConnections!.find(
    ({ localPort }) => localPort === port,
  )!;
  assert.deepEqual(listener, {
    protocol: 'tcp',
    localAddress: '127.0.0.1',
    localPort: port,
    state: 'ESTAB',
    isListening: true,
    pid: process.pid,
    remoteHostCount: 2,
    connectionCount: 200,
  });
});
