// How the process feels while 1 MB is pasted into vim: its longest pause, and the echo of a key typed in another tab.

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import { median } from '@tovrel/shared/util/statistics.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';

const LINE = '2031-04-05T06:07:08Z INFO request took 251 ms\n';
const TEXT = LINE.repeat(Math.ceil(1_000_000 / LINE.length));
const KEY_PAUSE_MS = 20;

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const file = join(directory, 'pasted.log');
// What the start files of whoever measures do is not part of the figure.
process.env.HOME = directory;

const service = createTerminalService();
let onEcho = () => {};
let onEditor = () => {};
service.setRawEventPublisher((channel, event) => {
  if (channel !== 'terminal:data') return;
  const { terminalId, data } = event as { terminalId: string; data: string };
  if (terminalId === 'typing') onEcho();
  else if (data.includes('[New')) onEditor();
});
for (const id of ['typing', 'vim']) {
  await service.createTerminal({ type: 'local', id, title: id, cols: 120, rows: 32, shell: '/bin/bash' });
  await service.runCommandAndWait(id, 'true');
}
await service.runCommandNoWait('typing', 'cat');
const editing = service.runCommandAndWait('vim', `vim '${file}'`);
await new Promise<void>((resolve) => {
  onEditor = resolve;
});

async function echo(): Promise<number> {
  const typedAt = performance.now();
  await new Promise<void>((resolve) => {
    onEcho = resolve;
    service.write('typing', 'x');
  });
  return performance.now() - typedAt;
}

const delays = monitorEventLoopDelay({ resolution: 1 });
delays.enable();
const start = performance.now();
// As a window sends it: Enter ends each line.
service.write('vim', `i${TEXT.replaceAll('\n', '\r')}\x1b:wq\r`);
let isEditing = true;
void editing.then(() => {
  isEditing = false;
});
const echoes: number[] = [];
while (isEditing) {
  echoes.push(await echo());
  await sleep(KEY_PAUSE_MS);
}
const seconds = (performance.now() - start) / 1000;
delays.disable();

const isWhole = readFileSync(file, 'utf8') === `${TEXT}\n`;
rmSync(directory, { recursive: true, force: true });
console.log(`1 MB into vim: ${seconds.toFixed(1)} s, ${isWhole ? 'whole' : 'NOT WHOLE'}
key echo in another tab: median ${median(echoes).toFixed(1)} ms, worst ${Math.max(...echoes).toFixed(0)} ms
longest pause of the process: ${(delays.max / 1e6).toFixed(0)} ms`);
process.exit(isWhole ? 0 : 1);
