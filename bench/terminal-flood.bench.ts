// How much of the speed of a bare pseudo-terminal and emulator the terminal service keeps when tabs print at full
// speed, and how the process feels meanwhile: its longest pause and the echo of a key typed in a quiet tab.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { spawn } from '@lydell/node-pty';
import { median } from '@tovrel/shared/util/statistics.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import xterm from '@xterm/headless';

const TAB_COUNTS = [1, 8, 20];
/** Bare and service take turns, so that whatever else the machine does meets both. */
const ROUNDS = 4;
/** Until every scrollback is full; filling them is other work than the flood itself. */
const WARM_UP_MS = 2500;
const MEASURED_MS = 1500;
const SIZE = { cols: 120, rows: 32 };

/** Started tabs: one that is quiet, and others that print without end. */
interface Tabs {
  /** Characters that have arrived so far from all of them. */
  received: () => number;
  /** Types one key in the quiet tab and resolves when it has been echoed. */
  echo: () => Promise<void>;
  stop: () => void;
}

interface Figures {
  megabytesPerSecond: number;
  longestPauseMs: number;
  echoMs: number;
  memoryMb: number;
}

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
// What the start files of whoever measures do is not part of the figure.
process.env.HOME = directory;
const logFile = join(directory, 'service.log');
const flood = `while :; do cat ${logFile}; done`;

function logText(): string {
  const lines = Array.from({ length: 20_000 }, (_, index) => {
    const level = index % 7 === 0 ? '\x1b[33mWARN\x1b[0m' : '\x1b[32mINFO\x1b[0m';
    return `2031-04-05T06:07:08.${String(index % 1000).padStart(3, '0')}Z ${level} request ${index} took ${index % 251} ms`;
  });
  return `${lines.join('\n')}\n`;
}

/** The floor: pseudo-terminals that write straight into emulators, with the flow control that those ask for. */
async function startBare(count: number): Promise<Tabs> {
  let received = 0;
  const open = (command: string[], onData: () => void) => {
    const pty = spawn('/bin/sh', command, SIZE);
    const terminal = new xterm.Terminal({ ...SIZE, scrollback: 5000, allowProposedApi: true });
    let waiting = 0;
    pty.onData((data) => {
      received += data.length;
      waiting += data.length;
      if (waiting > 500_000) pty.pause();
      terminal.write(data, () => {
        waiting -= data.length;
        if (waiting < 100_000) pty.resume();
      });
      onData();
    });
    return pty;
  };
  let onEcho = () => {};
  const ptys = Array.from({ length: count }, () => open(['-c', flood], () => {}));
  const quiet = open(['-c', 'cat'], () => onEcho());
  return {
    received: () => received,
    echo: () =>
      new Promise((resolve) => {
        onEcho = resolve;
        quiet.write('x');
      }),
    stop: () => {
      for (const pty of [...ptys, quiet]) {
        pty.resume();
        pty.kill('SIGKILL');
      }
    },
  };
}

async function startService(count: number): Promise<Tabs> {
  const service = createTerminalService();
  let received = 0;
  let onEcho = () => {};
  service.setRawEventPublisher((channel, event) => {
    if (channel !== 'terminal:data') return;
    const { terminalId, data } = event as { terminalId: string; data: string };
    received += data.length;
    if (terminalId === 'quiet') onEcho();
  });
  const ids = Array.from({ length: count }, (_, index) => `flood-${index}`);
  for (const id of [...ids, 'quiet']) {
    await service.createTerminal({ type: 'local', id, title: id, shell: '/bin/bash', ...SIZE });
  }
  await service.runCommandAndWait('quiet', 'true');
  await service.runCommandNoWait('quiet', 'cat');
  for (const id of ids) await service.runCommandNoWait(id, flood);
  return {
    received: () => received,
    echo: () =>
      new Promise((resolve) => {
        onEcho = resolve;
        service.write('quiet', 'x');
      }),
    stop: () => {
      for (const id of [...ids, 'quiet']) service.kill(id);
    },
  };
}

async function measure(tabs: Tabs): Promise<Figures> {
  await sleep(WARM_UP_MS);
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  const echoes: number[] = [];
  const start = performance.now();
  const before = tabs.received();
  while (performance.now() - start < MEASURED_MS) {
    const typed = performance.now();
    await tabs.echo();
    echoes.push(performance.now() - typed);
    await sleep(50);
  }
  const seconds = (performance.now() - start) / 1000;
  const megabytesPerSecond = (tabs.received() - before) / 1e6 / seconds;
  delays.disable();
  const longestPauseMs = delays.max / 1e6;
  globalThis.gc?.();
  const memoryMb = process.memoryUsage().heapUsed / 1e6;
  tabs.stop();
  await sleep(300);
  return { megabytesPerSecond, longestPauseMs, echoMs: median(echoes), memoryMb };
}

/** The fastest round counts, since whatever else the machine does can only slow one down. */
function summary(figures: Figures[]): Figures {
  const middle = (name: keyof Figures) => median(figures.map((figure) => figure[name]));
  return {
    megabytesPerSecond: Math.max(...figures.map(({ megabytesPerSecond }) => megabytesPerSecond)),
    longestPauseMs: middle('longestPauseMs'),
    echoMs: middle('echoMs'),
    memoryMb: middle('memoryMb'),
  };
}

function describe({ megabytesPerSecond, longestPauseMs, echoMs, memoryMb }: Figures): string {
  return (
    `${megabytesPerSecond.toFixed(1).padStart(6)} MB/s, longest pause ${longestPauseMs.toFixed(0).padStart(4)} ms, ` +
    `key echo ${echoMs.toFixed(1).padStart(6)} ms, heap ${memoryMb.toFixed(0).padStart(4)} MB`
  );
}

try {
  writeFileSync(logFile, logText());
  for (const count of TAB_COUNTS) {
    const bare: Figures[] = [];
    const service: Figures[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      bare.push(await measure(await startBare(count)));
      service.push(await measure(await startService(count)));
    }
    const [floor, ours] = [summary(bare), summary(service)];
    console.log(`${count} tabs, bare:    ${describe(floor)}`);
    console.log(`${count} tabs, service: ${describe(ours)}`);
    const ratio = ours.megabytesPerSecond / floor.megabytesPerSecond;
    console.log(`${count} tabs, ratio:   ${ratio.toFixed(2)}`);
  }
} finally {
  rmSync(directory, { recursive: true, force: true });
}
process.exit(0);
