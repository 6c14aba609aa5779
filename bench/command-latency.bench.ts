// What the terminal service adds to the time that a shell needs to run `true` and come back to its prompt.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NodePtyBackend } from '@tovrel/backend/services/terminal/local/NodePtyBackend.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';

const RUNS = 200;
/** Runs in a row, so that each waits for the prompt after the one before. Both take turns with whatever else runs. */
const RUNS_IN_A_ROW = 20;
const TAB = { type: 'local', cols: 120, rows: 32, shell: '/bin/bash' } as const;

/** A shell without the service; a run ends when its line editor waits for the next line. */
async function startBare(): Promise<() => Promise<void>> {
  const backend = new NodePtyBackend();
  const id = await backend.spawn({ ...TAB, id: 'bare', title: 'bare' });
  let onPrompt = () => {};
  let output = '';
  backend.onData(id, (data) => {
    output += data;
    if (/korvash_precmd.*\x1b\[\?2004h/s.test(output)) onPrompt();
  });
  const prompt = () =>
    new Promise<void>((resolve) => {
      output = '';
      onPrompt = resolve;
    });
  await prompt();
  return () => {
    const ended = prompt();
    backend.write(id, 'true\n');
    return ended;
  };
}

async function startService(): Promise<() => Promise<void>> {
  const service = createTerminalService();
  service.setRawEventPublisher(() => {});
  await service.createTerminal({ ...TAB, id: 'tab', title: 'tab' });
  return async () => {
    const { exitCode } = await service.runCommandAndWait('tab', 'true');
    if (exitCode !== 0) throw new Error(`The command true ended with exit code ${exitCode}.`);
  };
}

async function time(run: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

function percentile(values: number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length * share)] ?? Number.NaN;
}

const home = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
// What the start files of whoever measures do is not part of the figure.
process.env.HOME = home;
const [bare, service] = [await startBare(), await startService()];
await service();
const bareTimes: number[] = [];
const serviceTimes: number[] = [];
for (let run = 0; run < RUNS; run += RUNS_IN_A_ROW) {
  for (let row = 0; row < RUNS_IN_A_ROW; row++) bareTimes.push(await time(bare));
  for (let row = 0; row < RUNS_IN_A_ROW; row++) serviceTimes.push(await time(service));
}
for (const [name, times] of [
  ['bare shell', bareTimes],
  ['service', serviceTimes],
] as const) {
  const [median, slow] = [percentile(times, 0.5), percentile(times, 0.95)];
  console.log(`${name.padEnd(10)} median ${median.toFixed(2)} ms, 95th percentile ${slow.toFixed(2)} ms`);
}
const added = percentile(serviceTimes, 0.5) - percentile(bareTimes, 0.5);
console.log(`added by the service: ${added.toFixed(2)} ms`);
rmSync(home, { recursive: true, force: true });
process.exit(0);
