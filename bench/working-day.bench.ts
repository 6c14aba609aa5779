// Whether anything grows or slows over a day's work in two windows, and what an idle window costs.
// npm run bench -- working-day [MINUTES]; it reads /proc, and so needs Linux.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { loadavg } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { median } from '@tovrel/shared/util/statistics.ts';
import { HOST_MAIN } from '@tovrel/testing/desktop/HostProcess.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { descendantsOf } from '@tovrel/testing/livingProcesses.ts';
import type { CDPSession, Page } from 'playwright-core';
import { dayWorkIn, prepareDayWork } from '../apps/desktop/tests/drivers/dayWork.ts';
import { column, row, treeOf } from '../apps/desktop/tests/drivers/layoutSketch.ts';
import { ShownTerminal } from '../apps/desktop/tests/drivers/ShownTerminal.ts';
import { workspaceOf } from '../apps/desktop/tests/drivers/workspaceDriver.ts';
import { keyTimes, sideOf, stopCopyingFrames } from './keyToGlyph.ts';

const MINUTES = Number(process.argv[2] ?? 15);
const TABS_PER_WINDOW = 10;
/** Waited out once before it is measured: every process that falls idle first collects its garbage a few times. */
const IDLE_SECONDS = 60;
/** Timers that only tidy up have run by then. */
const SETTLING_MS = 6000;
/** One collection finds the closed tabs' buffers dead; they are counted as free only after another. */
const COLLECTIONS = 4;

/** What a collection leaves, and the sockets that are just closing, differ a little from one look to the next. */
const MAX_GROWTH = 1.1;
const MAX_KEY_RATIO = 1.2;
const MAX_IDLE_PERCENT = 0.5;

const TELL_MEMORY = `data:text/javascript,process.on("SIGUSR2", async () => {
  for (let pass = 0; pass < ${COLLECTIONS}; pass++) await gc({ execution: "async" });
  const { heapUsed, external } = process.memoryUsage(); console.log("memory=" + (heapUsed + external)); })`;

async function workOneRound(desktop: TestDesktop, page: Page, name: string): Promise<void> {
  const work = dayWorkIn(desktop, page);
  const tabIds: string[] = [];
  while (tabIds.length < TABS_PER_WINDOW) tabIds.push(await work.openTab('cat service.log; echo "do""ne"'));
  const target = mkdtempSync(join(desktop.home.path, 'copy-'));
  const transferId = await work.copyFolder(tabIds[0]!, target);
  const words = Array.from({ length: 300 }, (_, index) => `word${index}${index % 30 ? ' ' : '\n\n'}`);
  const sessionId = await work.ask(`How is ${name}?`, words);
  await work.untilAnswered(sessionId);
  await waitFor('the copy', async () => {
    const task = await page.evaluate((id) => korvash.filesystem.getTransfer(id), transferId);
    if (task?.status === 'error') throw new Error(`The copy has failed: ${JSON.stringify(task)}`);
    return task?.status === 'success';
  });
  rmSync(target, { recursive: true });
  for (const id of tabIds) {
    await new ShownTerminal(page, id).shows(/^done/m);
    await work.closeTab(id);
  }
  await page.evaluate((id) => appStore.chat.deleteChatSession(id), sessionId);
}

/** What a page holds, but for compiled code: of that the browser makes more the longer the page is at work. */
async function bytesOfObjects(session: CDPSession): Promise<number> {
  const chunks: string[] = [];
  session.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => chunks.push(chunk));
  await session.send('HeapProfiler.takeHeapSnapshot', { reportProgress: false });
  const { snapshot, nodes } = JSON.parse(chunks.join(''));
  const { node_fields: fields, node_types: types } = snapshot.meta;
  const [type, size, code] = [fields.indexOf('type'), fields.indexOf('self_size'), types[0].indexOf('code')];
  let bytes = 0;
  for (let node = 0; node < nodes.length; node += fields.length) {
    if (nodes[node + type] !== code) bytes += nodes[node + size];
  }
  return bytes;
}

async function takeStock({ host, pages }: TestDesktop): Promise<Record<string, number>> {
  await sleep(SETTLING_MS);
  const from = host.output.length;
  process.kill(host.pid, 'SIGUSR2');
  const [, bytes] = await host.waitFor('it had told', () => /memory=(\d+)\n/.exec(host.output.slice(from)));
  const stock: Record<string, number> = {
    'host MB': Number(bytes) / 1e6,
    descriptors: readdirSync(`/proc/${host.pid}/fd`).length,
    processes: descendantsOf(host.pid).length,
  };
  for (const [index, page] of pages.entries()) {
    const session = await page.context().newCDPSession(page);
    for (let pass = 0; pass < COLLECTIONS; pass++) await session.send('HeapProfiler.collectGarbage');
    stock[`page ${index + 1} MB`] = (await bytesOfObjects(session)) / 1e6;
    const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters');
    await session.detach();
    stock[`page ${index + 1} nodes`] = nodes;
    stock[`page ${index + 1} listeners`] = jsEventListeners;
  }
  return stock;
}

/** Hundredths of a second that a process and its descendants have computed. */
function ticksOf(pid: number): number {
  return [pid, ...descendantsOf(pid).map((member) => member.pid)].reduce((sum, member) => {
    const fields = readFileSync(`/proc/${member}/stat`, 'utf8').split(') ').at(-1)!.split(' ');
    return sum + Number(fields[11]) + Number(fields[12]);
  }, 0);
}

/** The share of a core, in percent, of a window with ten tabs and of the same browser's window with nothing in it. */
async function measureIdle({ home, host, page }: TestDesktop): Promise<number[]> {
  await workspaceOf(page).openTerminals(TABS_PER_WINDOW);
  const flags = [
    '--app=data:,',
    `--user-data-dir=${join(home.path, 'bare')}`,
    '--no-first-run',
    '--no-sandbox',
  ];
  const bare = spawn(home.environment.TOVREL_BROWSER!, flags, { env: home.environment, stdio: 'ignore' });
  try {
    await sleep(IDLE_SECONDS * 1000);
    const before = [host.pid, bare.pid!].map(ticksOf);
    await sleep(IDLE_SECONDS * 1000);
    return [host.pid, bare.pid!].map((pid, index) => (ticksOf(pid) - before[index]!) / IDLE_SECONDS);
  } finally {
    bare.kill();
    await once(bare, 'exit');
  }
}

async function workAllDay(desktop: TestDesktop): Promise<boolean> {
  const windows = [desktop.page, await desktop.openWindow()];
  for (const page of windows) await stopCopyingFrames(page);
  const remote = await desktop.connect();
  // The line that is typed into must have the room not to wrap.
  const tree = treeOf(column(['terminal', row(['chat', 'monitor', 'filesystem'])]));
  await desktop.page.evaluate((tree) => appStore.layout.applyTree(tree), tree);
  const typing = await ShownTerminal.open(desktop.page);
  const timeKeys = async () => {
    await typing.select();
    return median(await keyTimes(await sideOf(typing)));
  };
  const keyAtStart = await timeKeys();

  const start = performance.now();
  let round = 0;
  const workUntil = async (share: number) => {
    do {
      round++;
      await Promise.all(windows.map((page, index) => workOneRound(desktop, page, `host ${round}-${index}`)));
      await remote.call('terminal:list');
      remote.pushes.length = 0;
    } while (performance.now() - start < share * MINUTES * 60_000);
    console.log(`${round} rounds`);
    return takeStock(desktop);
  };
  const [early, late] = [await workUntil(1 / 3), await workUntil(1)];
  const keyAtEnd = await timeKeys();
  await remote.close();

  const grown = Object.keys(early).filter((name) => late[name]! > early[name]! * MAX_GROWTH);
  for (const name of Object.keys(early)) {
    const figures = `${early[name]!.toFixed(0)} after a third, ${late[name]!.toFixed(0)} at the end`;
    console.log(`${name}: ${figures}${grown.includes(name) ? ': GROWS' : ''}`);
  }
  const ratio = keyAtEnd / keyAtStart;
  console.log(
    `key to glyph: ${keyAtStart.toFixed(1)} ms, then ${keyAtEnd.toFixed(1)} ms: ${ratio.toFixed(2)} times (at most ${MAX_KEY_RATIO})`,
  );
  return grown.length === 0 && ratio <= MAX_KEY_RATIO;
}

async function withDesktop<Result>(work: (desktop: TestDesktop) => Promise<Result>): Promise<Result> {
  await using cleanUp = new AsyncDisposableStack();
  const run = { after: (close: () => unknown) => cleanUp.defer(async () => void (await close())) };
  const command = ['--expose-gc', '--import', TELL_MEMORY, HOST_MAIN];
  return await work(await startDesktop(run, { display: true, prepare: prepareDayWork, command }));
}

const holds = await withDesktop(workAllDay);
const [ours = 0, bare = 0] = await withDesktop(measureIdle);
console.log(`load of the machine: ${loadavg()[0]!.toFixed(1)}`);
console.log(
  `idle: ${ours.toFixed(1)} % of a core, a bare window ${bare.toFixed(1)} % (at most ${MAX_IDLE_PERCENT} more)`,
);
if (!holds || ours - bare > MAX_IDLE_PERCENT) process.exitCode = 1;
