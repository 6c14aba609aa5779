// What does it cost this process to watch a server with very many sockets, and to watch many servers at once?
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import { ResourceMonitorService } from '@tovrel/backend/services/monitor/ResourceMonitorService.ts';
import { NodePtyBackend } from '@tovrel/backend/services/terminal/local/NodePtyBackend.ts';
import { median } from '@tovrel/shared/util/statistics.ts';
import { MonitoredMachine } from '@tovrel/testing/observability/MonitoredMachine.ts';

const USUAL_SOCKETS = 200;
const MANY_SOCKETS = 50_000;
const MACHINES = 200;
const ROUNDS = 15;
const MAX_SOCKETS_MS = 200;

/** As `ss` lists them on a proxy: a hundredth listens, a third came in, a third went out, the rest is waiting. */
function listSockets(count: number): string {
  const lines = Array.from({ length: count }, (_, index) => {
    const server = Math.floor(index / 100);
    const owner = `users:(("worker-${server}",pid=${2000 + server},fd=${index % 1000}))`;
    const peer = `10.${index >> 14}.${(index >> 7) & 127}.${index & 127}`;
    if (index % 100 === 0)
      return `tcp   LISTEN    0 511        0.0.0.0:${10_000 + server} 0.0.0.0:* ${owner}`;
    if (index % 3 === 0)
      return `tcp   ESTAB     0 0    192.168.10.4:${10_000 + server} ${peer}:${40_000 + server} ${owner}`;
    if (index % 3 === 1) return `tcp   TIME-WAIT 0 0    192.168.10.4:${1024 + index} ${peer}:5432`;
    return `tcp   ESTAB     0 0  [2001:db8::4]:${1024 + index} [2001:db8:1::${index.toString(16)}]:443 ${owner}`;
  });
  return lines.join('\n');
}

/** Answers the median time and the longest pause of the event loop over several rounds. */
async function measure(work: () => Promise<unknown>) {
  const times: number[] = [];
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  for (let round = 0; round < ROUNDS; round++) {
    await setTimeout(20);
    if (round === 1) delay.reset();
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  await setTimeout(5);
  delay.disable();
  return { milliseconds: median(times), pause: delay.max / 1e6 };
}

const local = new NodePtyBackend();
const systemInfo = { os: 'linux', platform: 'linux', release: '', arch: '', hostname: '', isRemote: true };

// The real command runs once; after that its output is at hand at once, so that only this process is measured.
let output: Buffer | undefined;
const showSockets = (count: number) => {
  const marker = '__KORVASH_MONITOR_SECTION__::sockets\n';
  output = Buffer.from(output!.toString().split(marker)[0] + marker + listSockets(count));
};
const machine = new MonitoredMachine(async (_terminalId, ...call) => {
  output ??= Buffer.from((await local.execOnSession('', ...call))!.stdout);
  return { stdout: output.toString(), stderr: '' };
});
machine.identity = null;
const monitor = new ResourceMonitorService(machine);
const ids = Array.from({ length: MACHINES }, (_, index) => `machine-${index}`);
for (const id of ids) machine.openTab(id, { systemInfo });

const commandStart = performance.now();
const sample = await monitor.collectSnapshot(ids[0]!);
if (!sample.cpu || !sample.networkConnections) throw new Error('This machine cannot be sampled.');
console.log(
  `one sample of this machine: ${(performance.now() - commandStart).toFixed(0)} ms, most of it in its tools`,
);

showSockets(USUAL_SOCKETS);
const many = await measure(() => Promise.all(ids.map((id) => monitor.collectSnapshot(id))));
console.log(
  `${MACHINES} machines that answer at once: ${many.milliseconds.toFixed(0)} ms, ` +
    `${((many.milliseconds / MACHINES) * 1000).toFixed(0)} µs a machine, longest event-loop pause ${many.pause.toFixed(0)} ms`,
);

showSockets(MANY_SOCKETS);
const busy = await measure(() => monitor.collectSnapshot(ids[0]!));
console.log(
  `${MANY_SOCKETS} sockets (${(output!.length / 1e6).toFixed(1)} MB) read and folded: ${busy.milliseconds.toFixed(0)} ms ` +
    `(at most ${MAX_SOCKETS_MS}), longest event-loop pause ${busy.pause.toFixed(0)} ms`,
);
