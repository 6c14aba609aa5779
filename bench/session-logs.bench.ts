// What logging costs 20 tabs that print at full speed, and how a search through 1 GB of logs compares with grep.

import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { SessionLogService } from '@tovrel/backend/services/recording/SessionLogService.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';

/**
 * Runs two measurements one after the other in a temporary directory that also serves as HOME. The
 * first fills a directory with logs through the log service, then times its search against grep on
 * the same files. The second lets terminal tabs print a sample file without end and counts the
 * characters that reach the event publisher, with and without a session logger. The search logs
 * are deleted before the flood begins, and the directory goes at the end even when a step throws.
 */
const TABS = 20;
const LOGS = 100;
const LOG_BYTES = 10_000_000;
/** The two sides take turns, and the best round of each counts: whatever else the machine does can only slow one. */
const ROUNDS = 4;
const MEASURED_MS = 1500;

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
// Set before the first tab is created, because the flood command reads `~/sample` and finds the
// file only if the shell's HOME is this directory.
process.env.HOME = directory;
const sample = Array.from(
  { length: 10_000 },
  (_, n) => `06:07:08 \x1b[32mINFO\x1b[0m request ${n} took ${n % 251} ms\r\n`,
).join('');

async function floodMbPerSecond(isLogged: boolean): Promise<number> {
  const service = createTerminalService();
  if (isLogged) service.setSessionLogger(new SessionLogService({ logDir: join(directory, 'flood') }));
  let received = 0;
  service.setRawEventPublisher((channel, event) => {
    if (channel === 'terminal:data') received += (event as { data: string }).data.length;
  });
  const ids = Array.from({ length: TABS }, (_, n) => `tab-${n}`);
  for (const id of ids) {
    await service.createTerminal({ type: 'local', id, title: id, shell: '/bin/bash', cols: 120, rows: 32 });
  }
  for (const id of ids) await service.runCommandNoWait(id, 'while :; do cat ~/sample; done');
  // Shell start and the first burst of output fall into this half second; the counter is then set
  // back to zero, so they do not count.
  await sleep(500);
  received = 0;
  const start = performance.now();
  await sleep(MEASURED_MS);
  // Characters / 1000 / milliseconds gives millions a second: 60,000,000 characters in 1500 ms are
  // 40 MB/s. The sample is plain ASCII, so a character is a byte.
  const speed = received / 1000 / (performance.now() - start);
  for (const id of ids) service.kill(id);
  await sleep(200);
  return speed;
}

async function compareSearch(): Promise<void> {
  const logDir = join(directory, 'search');
  const logs = new SessionLogService({ logDir });
  for (let n = 0; n < LOGS; n++) {
    logs.start(`log-${n}`, { title: 'host', type: 'ssh' });
    // Whole samples are written until the limit is reached, so a log ends slightly above it: 21
    // writes of 484,490 characters make about 10.17 million.
    for (let size = 0; size < LOG_BYTES; size += sample.length) logs.write(`log-${n}`, sample);
    // Logs 0, 10, 20 and so on up to 90 get one matching line, which makes the 10 matches that
    // each search is checked against below. The capital R means that only a search that ignores
    // case finds them.
    if (n % 10 === 0) logs.write(`log-${n}`, 'Request timed out\r\n');
  }
  logs.stopAll();
  const ours: number[] = [];
  const grep: number[] = [];
  let stallMs = 0;
  // maxRSS is a high-water mark that never falls, so the difference at the end shows only what the
  // searches added above the peak reached while writing the logs.
  const peakBeforeKb = process.resourceUsage().maxRSS;
  for (let round = 0; round < ROUNDS; round++) {
    let start = performance.now();
    spawnSync('grep', ['-rin', 'request timed', logDir]);
    grep.push(performance.now() - start);
    // Started after grep has finished, since spawnSync blocks the event loop and would itself be
    // recorded as a stall. The histogram counts nanoseconds, hence the division by 1e6.
    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    start = performance.now();
    const { totalMatches } = await logs.search('request timed');
    ours.push(performance.now() - start);
    delays.disable();
    stallMs = Math.max(stallMs, delays.max / 1e6);
    if (totalMatches !== LOGS / 10) throw new Error(`The search has found ${totalMatches} lines.`);
  }
  const [ourMs, grepMs] = [Math.min(...ours), Math.min(...grep)];
  const grownMb = (process.resourceUsage().maxRSS - peakBeforeKb) / 1000;
  console.log(
    `search: ${ourMs.toFixed(0)} ms, grep -in ${grepMs.toFixed(0)} ms, longest stall ${stallMs.toFixed(0)} ms, ` +
      `peak memory +${grownMb.toFixed(0)} MB, ratio ${(ourMs / grepMs).toFixed(2)}`,
  );
}

try {
  await compareSearch();
  rmSync(join(directory, 'search'), { recursive: true });
  writeFileSync(join(directory, 'sample'), sample);
  let [off, on] = [0, 0];
  for (let round = 0; round < ROUNDS; round++) {
    off = Math.max(off, await floodMbPerSecond(false));
    on = Math.max(on, await floodMbPerSecond(true));
  }
  console.log(
    `${TABS} tabs: ${off.toFixed(1)} MB/s, logged ${on.toFixed(1)} MB/s, ratio ${(on / off).toFixed(2)}`,
  );
} finally {
  rmSync(directory, { recursive: true, force: true });
}
process.exit(0);
