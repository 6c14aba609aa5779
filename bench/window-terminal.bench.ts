// A window's terminal against the same emulator on a bare page: key to glyph, a flood, Ctrl+C, and many tabs.
import { writeFileSync } from 'node:fs';
import { loadavg } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { median } from '@tovrel/shared/util/statistics.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import type { Page } from 'playwright-core';
import type { LayoutTree } from '../apps/desktop/pages/layout/tree/LayoutTree.ts';
import { chatOf } from '../apps/desktop/tests/drivers/chatDriver.ts';
import { column, row, treeOf } from '../apps/desktop/tests/drivers/layoutSketch.ts';
import { ShownTerminal } from '../apps/desktop/tests/drivers/ShownTerminal.ts';
import { workspaceOf } from '../apps/desktop/tests/drivers/workspaceDriver.ts';
import { openBareTerminal } from './bareTerminalPage.ts';
import { enter, keyTimes, type Side, sideOf, stopCopyingFrames, timeKey } from './keyToGlyph.ts';

/** The two sides take turns, so that whatever else the machine does meets both. */
const ROUNDS = 5;
const TAB_COUNTS = [30, 100];

/** Until the prompt after the file is on the screen, and which share of the file went through the emulator. */
async function timeFlood(side: Side, file: string, length: number): Promise<{ ms: number; shown: number }> {
  const written = await side.term.evaluateHandle((term) => {
    // The method is taken from the prototype, while the counting one is set on the object itself.
    // A second flood on the same terminal therefore replaces the earlier counter and starts from
    // zero, without one wrapping the other.
    const { write } = Object.getPrototypeOf(term);
    const written = { length: 0 };
    term.write = (data, callback) => {
      written.length += data.length;
      write.call(term, data, callback);
    };
    return written;
  });
  // The command is entered without a return, since the Enter that starts it is the key being
  // timed.
  await enter(side, `cat ${file}`);
  await sleep(100);
  const ms = await timeKey(side, 'Enter', 'ready> ');
  // Echo and prompt are counted too, so the sum can pass the length of the file and is capped at
  // 1. A lower share means that part of the output never reached the emulator.
  return { ms, shown: Math.min(1, (await written.jsonValue()).length / length) };
}

async function heapMb(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('HeapProfiler.collectGarbage');
  // Typed arrays keep their memory outside the JavaScript heap, and the emulator holds its lines
  // in them, so the backing storage is added.
  const { usedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage');
  await session.detach();
  return (usedSize + backingStorageSize) / 1e6;
}

/** The window's start with this many tabs, each of which has all the output that the host keeps. */
async function openWithTabs(desktop: TestDesktop, count: number, file: string): Promise<string> {
  const ids = await workspaceOf(desktop.page).openTerminals(count);
  // The cursor stands on the new prompt, so the line above it must be exactly the mark. The echoed
  // command merely contains the mark and does not match. A tab whose terminal does not exist yet
  // gives undefined, so the wait goes on, without a time limit.
  const allEndWithMark = (mark: string) =>
    desktop.page.waitForFunction(
      ({ ids, mark }) =>
        ids.every((id) => {
          const buffer = terminalRuntimes.get(id)?.term.buffer.active;
          return buffer?.getLine(buffer.baseY + buffer.cursorY - 1)?.translateToString(true) === mark;
        }),
      { ids, mark },
      { polling: 20, timeout: 0 },
    );
  // The leading Ctrl+U clears anything already typed. The mark contains the count, so the output
  // of the round with 30 tabs cannot pass for that of 100.
  const line = `\x15head -n 5000 ${file}; echo full${count}\r`;
  await desktop.page.evaluate(({ ids, line }) => korvash.terminal.writeBroadcast(ids, line), { ids, line });
  await allEndWithMark(`full${count}`);
  const start = performance.now();
  await desktop.reload();
  // The text occurs in the echoed command as well as in its output, and the last match is the
  // output.
  await desktop.page.locator('.xterm-rows').getByText(`full${count}`).last().waitFor();
  const first = performance.now() - start;
  await allEndWithMark(`full${count}`);
  const all = performance.now() - start;
  return `${count} tabs: the shown one after ${first.toFixed(0)} ms, all after ${all.toFixed(0)} ms, ${(await heapMb(desktop.page)).toFixed(0)} MB`;
}

await using resources = new AsyncDisposableStack();
const desktop = await startDesktop({
  after: (cleanUp) => resources.defer(async () => void (await cleanUp())),
});
const file = join(desktop.home.path, 'service.log');
const text = Array.from(
  { length: 400_000 },
  (_, index) => `2031-04-05T06:07:08Z \x1b[32mINFO\x1b[0m request ${index} took ${index % 251} ms\n`,
).join('');
writeFileSync(file, text);

const flooding = await ShownTerminal.open(desktop.page);
const typing = await ShownTerminal.open(desktop.page);
const [ours, other] = [await sideOf(typing), await sideOf(flooding)];
/**
 * The bare terminal gets the same size, font and scrollback, so that both sides have equally much
 * to draw.
 */
const options = await ours.term.evaluate(({ cols, rows, options }) => {
  const { fontFamily, fontSize, fontWeight, lineHeight, scrollback } = options;
  return { cols, rows, fontFamily, fontSize, fontWeight, lineHeight, scrollback };
});
const bare = await openBareTerminal(resources, options);
// The timings of a flood and of Ctrl+C wait for this exact prompt, so all three shells must have
// it first.
for (const side of [ours, other, bare]) await enter(side, `PS1='ready> '\r`);
for (const { page } of [ours, bare]) await stopCopyingFrames(page);
await sleep(1000);

const keys = {
  ours: [] as number[],
  bare: [] as number[],
  besideMonitor: [] as number[],
  besideAgent: [] as number[],
  besideHidden: [] as number[],
  besideShown: [] as number[],
};
const floods = { ours: [] as number[], bare: [] as number[], shown: [] as number[] };
const interrupts: number[] = [];
const heaps: number[] = [];
/**
 * The loop does not end by itself; each use below is stopped with a Ctrl+C.
 */
const endless = `while :; do cat ${file}; done\r`;
const chat = chatOf(desktop.page);
for (let round = 0; round < ROUNDS; round++) {
  keys.bare.push(...(await keyTimes(bare)));
  keys.ours.push(...(await keyTimes(ours)));
  await chat.show([
    { type: 'command', streaming: true },
    { content: 'An answer', streaming: true },
  ]);
  keys.besideAgent.push(...(await keyTimes(ours)));
  // The transcript is emptied again, so the streaming messages do not weigh on the floods that
  // follow.
  await chat.show([]);
  floods.bare.push((await timeFlood(bare, file, text.length)).ms);
  const { ms, shown } = await timeFlood(ours, file, text.length);
  floods.ours.push(ms);
  floods.shown.push(shown);

  await enter(ours, endless);
  await sleep(2000);
  // The heap is read two seconds into the flood, with the output still running. The further second
  // lets the flood settle again before the interrupt is timed.
  heaps.push(await heapMb(desktop.page));
  await sleep(1000);
  interrupts.push(await timeKey(ours, 'Control+c', 'ready> '));

  // The flood now runs in the tab that is not shown, while the keys go to the visible one.
  await enter(other, endless);
  keys.besideHidden.push(...(await keyTimes(ours)));
  await enter(other, '\x03');
  // Output still on its way gets half a second to drain, or it would slow the bare keys that open
  // the next round.
  await sleep(500);
}

const show = (tree: LayoutTree) => desktop.page.evaluate((tree) => appStore.layout.applyTree(tree), tree);
// The line that is typed into must have the room not to wrap.
await show(treeOf(column(['terminal', row(['chat', 'monitor'])])));
await typing.select();
await desktop.page.locator('.monitor-view').waitFor();
for (let round = 0; round < ROUNDS; round++) {
  // The bare page is measured again beside the monitor, so its median covers ten rounds and both
  // stretches of time.
  keys.bare.push(...(await keyTimes(bare)));
  keys.besideMonitor.push(...(await keyTimes(ours)));
}

// The two terminals are now stacked in panes of their own, so the flooded one is drawn while the
// other is typed into.
await show(treeOf(column(['T0', 'T1']), { T0: [flooding.id], T1: [typing.id] }));
await flooding.select();
await typing.select();
await enter(other, endless);
for (let round = 0; round < ROUNDS; round++) keys.besideShown.push(...(await keyTimes(ours)));
// The flood must end before the tabs are opened, as it would otherwise load the machine during the
// reloads.
await enter(other, '\x03');
for (const count of TAB_COUNTS) console.log(await openWithTabs(desktop, count, file));

const ms = (values: number[]) => `${median(values).toFixed(1)} ms`;
/**
 * Characters per millisecond divided by 1000 are megabytes per second, as the text is plain ASCII:
 * 30 million characters in 2000 ms make 15 MB/s.
 */
const speed = (times: number[]) => `${(text.length / 1000 / median(times)).toFixed(1)} MB/s`;
const factor = (times: number[]) => `${ms(times)}, ${(median(times) / median(keys.ours)).toFixed(2)} times`;
/**
 * The bare time stands on top, so a higher value is better for the window: 1700 ms bare against
 * 2000 ms gives 0.85. The last figure of the report multiplies this by the parsed share, so 0.9
 * with half the output parsed becomes 0.45.
 */
const floodFactor = median(floods.bare) / median(floods.ours);
console.log(`load of the machine: ${loadavg()[0]!.toFixed(1)}
memory of the page in each flood: ${heaps.map((heap) => heap.toFixed(0)).join(', ')} MB
Ctrl+C to prompt (at most 250): ${ms(interrupts)}, worst ${Math.max(...interrupts).toFixed(0)} ms
key beside a flood (at most 2 times): hidden ${factor(keys.besideHidden)}; shown ${factor(keys.besideShown)}
flood (at least 0.85): ${speed(floods.ours)} with ${(median(floods.shown) * 100).toFixed(0)} % parsed, bare ${speed(floods.bare)}: ${floodFactor.toFixed(2)}, counting only what was parsed ${(floodFactor * median(floods.shown)).toFixed(2)}
key to glyph (at most 4 ms more than bare, and 10): ${ms(keys.ours)}, beside a monitor ${ms(keys.besideMonitor)}, beside a working agent ${ms(keys.besideAgent)}, bare ${ms(keys.bare)}`);
