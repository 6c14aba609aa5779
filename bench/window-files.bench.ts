// Whether the window keeps drawing with 50,000 entries in a file panel; and what many small copies, a long text and
// the largest previews cost it.

import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { filePanelOf, showLayout } from '../apps/desktop/tests/drivers/filesDriver.ts';
import { row, treeOf } from '../apps/desktop/tests/drivers/layoutSketch.ts';
import { samplePdf } from '../apps/desktop/tests/drivers/samplePdf.ts';

const ENTRIES = 50_000;
const COPIES = 10_000;
const PREVIEW_BYTES = 31 * 1024 * 1024;
const FRAME_BUDGET_MS = 100;

await using cleanUp = new AsyncDisposableStack();
const { page, home } = await startDesktop({
  after: (close) => cleanUp.defer(async () => void (await close())),
});
// This also limits waitForFunction and waitFor further down, whose steps can take far longer than
// the usual timeout allows.
page.setDefaultTimeout(180_000);

function directoryOf(name: string, count: number): string {
  const directory = join(home.path, name);
  mkdirSync(directory);
  // 7919 is prime and divides neither count, so the remainders run through each number below the
  // count once, out of order: index 1 gives 7919, and index 7 gives 55,433 % 50,000 = 5433. The
  // sorting step relies on report-49999.log being there. A count of zero leaves the directory
  // empty.
  for (let index = 0; index < count; index++)
    writeFileSync(join(directory, `report-${(index * 7919) % count}.log`), 'x');
  return directory;
}

/** Noise, which does not shrink. */
function noisePng(bytes: number): Buffer {
  // A pixel takes three bytes, so the side is the root of a third of the size. For 31 MiB that is
  // 3291, and the rows come to 3291 × 9874 = 32,495,334 bytes, just under the 32,505,856 asked
  // for.
  const side = Math.floor(Math.sqrt(bytes / 3));
  const rows = randomBytes(side * (3 * side + 1));
  // Each PNG row begins with a byte that names its filter. Zero means none; a random value there
  // would mostly be invalid and the image would not decode.
  for (let at = 0; at < rows.length; at += 3 * side + 1) rows[at] = 0;
  // PNG numbers are four bytes, highest first: 3291 becomes 00000cdb.
  const word = (value: number) => Buffer.from(value.toString(16).padStart(8, '0'), 'hex');
  const chunk = (type: string, ...data: Buffer[]) => {
    const body = Buffer.concat([Buffer.from(type), ...data]);
    // The length counts the data without the four letters of the type, while the checksum covers
    // both.
    return [word(body.length - 4), body, word(crc32(body))];
  };
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    ...chunk('IHDR', word(side), word(side), Buffer.from([8, 2, 0, 0, 0])),
    ...chunk('IDAT', deflateSync(rows, { level: 0 })),
    ...chunk('IEND'),
  ]);
}

/** The longest time between two frames since `reset`, which the arrival of a listing calls too. */
const frames = await page.evaluateHandle(() => {
  let [last, longest] = [performance.now(), 0];
  const reset = () => {
    [last, longest] = [performance.now(), 0];
  };
  const onFrame = () => {
    // The gap is measured from callback to callback, so whatever blocks the page between two
    // frames shows up as one long gap.
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    requestAnimationFrame(onFrame);
  };
  onFrame();
  return { reset, longest: () => longest };
});

async function measure(what: string, work: () => Promise<unknown>): Promise<number> {
  await frames.evaluate(({ reset }) => reset());
  const start = performance.now();
  await work();
  const took = performance.now() - start;
  // Frames that the work set off may still be coming, so they get 200 ms to count towards the
  // longest. The printed duration was taken before this wait.
  await page.waitForTimeout(200);
  const longest = await frames.evaluate(({ longest }) => longest());
  console.log(`${what}: ${took.toFixed(0)} ms, longest frame ${longest.toFixed(0)} ms.`);
  return longest;
}

const [many, small, target] = [
  directoryOf('many', ENTRIES),
  directoryOf('small', COPIES),
  directoryOf('target', 0),
];
const tabIds = await page.evaluate(() => [appStore.terminalTabs[0].id, appStore.createLocalTab()!]);
await showLayout(
  page,
  treeOf(row(['filesystem', 'filesystem2', 'fileEditor']), {
    filesystem: [tabIds[0]],
    filesystem2: [tabIds[1]],
  }),
);
const panel = filePanelOf(page);
await panel.open(target);
/**
 * With nothing to do, the longest gap shows what the machine itself allows; it is printed beside
 * the result for comparison.
 */
const floor = await measure('Idle', () => page.waitForTimeout(2000));

const unwatch = await frames.evaluateHandle(({ reset }) => {
  const { list } = korvash.filesystem;
  // The reset runs when the listing settles, before the panel gets it. Gaps during the reading of
  // the directory are thereby dropped, and what counts is the drawing that follows.
  korvash.filesystem.list = (...args) => list(...args).finally(reset);
  return () => Object.assign(korvash.filesystem, { list });
});
/**
 * The steps are awaited in order and build on each other: the later ones need the directory that
 * the first has opened.
 */
const listFrames = [
  await measure(`Opening ${ENTRIES} entries`, () => panel.open(many)),
  await measure('Sorting by name', async () => {
    await panel.button('Modified Newest').click();
    await page.getByRole('menuitemradio', { name: 'Name Z-A' }).click();
    await panel.row(`report-${ENTRIES - 1}.log`).waitFor();
  }),
  await measure('Scrolling', async () => {
    await panel.list.hover();
    // Thirty small turns are followed by thirty huge ones, 12,000 and then 1,200,000 pixels, so
    // both neighbouring rows and far jumps have to be drawn.
    for (let turn = 0; turn < 60; turn++) await page.mouse.wheel(0, turn < 30 ? 400 : 40_000);
  }),
  await measure('Filtering', async () => {
    await panel.list.press('Control+f');
    await panel.root.locator('search input').pressSequentially('report-123', { delay: 50 });
    await panel.button('Close search').click();
  }),
];
// From here on a listing no longer resets the figures, so the steps below count their frames from
// the start.
await unwatch.evaluate((restore) => void restore());

await measure(`Copying ${COPIES} small files`, async () => {
  const request = {
    origin: 'user',
    mode: 'copy',
    sourceTerminalId: tabIds[0],
    sourcePaths: [small],
    targetTerminalId: tabIds[1],
    targetDirPath: target,
  } as const;
  const { id } = await page.evaluate(
    (request) => appStore.startFileTransfer({ ...request, sourcePaths: [...request.sourcePaths] }),
    request,
  );
  // Only success ends the wait. A copy that ends in another way makes it run into the default
  // timeout and stops the benchmark.
  await page.waitForFunction((id) => appStore.fileTransferTasks[id].status === 'success', id);
});

async function show(name: string, content: Buffer | string, shown: string): Promise<void> {
  const path = join(home.path, name);
  // The file is written before the clock starts, so only its opening is timed.
  writeFileSync(path, content);
  await measure(`Showing ${name}`, async () => {
    await page.evaluate(
      ([tabId, path]) => appStore.openFileEditorFromFileSystem(tabId, path),
      [tabIds[0], path],
    );
    await page.locator(`.file-editor ${shown}`).waitFor();
  });
}
await show('31-MiB.png', noisePng(PREVIEW_BYTES), 'img');
// The next step waits for a canvas within the page, so the browser's own PDF viewer is reported as
// absent before the file is opened.
await page.evaluate(() => Object.defineProperty(navigator, 'pdfViewerEnabled', { value: false }));
await show(
  '31-MiB.pdf',
  samplePdf(['First'], PREVIEW_BYTES),
  '.pdf-body:not(:has(.pdf-rendering)) canvas[width]',
);
// A line is 62 characters plus the line break, 64 bytes, and 16,000 of them make 1,024,000 bytes.
await show('1-MiB.conf', `${'proxy_read_timeout 30s;'.padEnd(62)}\r\n`.repeat(16_000), 'textarea');
await measure('Typing 20 keys into it', () =>
  page.locator('.file-editor textarea').pressSequentially('x'.repeat(20)),
);

/**
 * The budget is held against the four steps on the long listing; the copy, the previews and the
 * typing are printed without a verdict.
 */
const longest = Math.max(...listFrames);
console.log(
  `${ENTRIES} entries: longest frame ${longest.toFixed(0)} ms (idle ${floor.toFixed(0)} ms): ` +
    `the budget of ${FRAME_BUDGET_MS} ms ${longest <= FRAME_BUDGET_MS ? 'holds' : 'is missed'}.`,
);
