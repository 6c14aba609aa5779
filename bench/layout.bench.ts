// Whether a divider moves smoothly across twelve panels, and what a thousand open tabs cost the layout.
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { column, row, treeOf } from '../apps/desktop/tests/drivers/layoutSketch.ts';
import { pointIn, workspaceOf } from '../apps/desktop/tests/drivers/workspaceDriver.ts';

type Page = TestDesktop['page'];

const DRAG_MS = 5000;
const FRAME_ALLOWANCE = 1.2;
const CHATS = 1000;
const TERMINALS = 200;

const quantile = (values: number[], share: number) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)];

/** The times between the frames of the next `ms` milliseconds. */
function frameTimes(page: Page, ms: number): Promise<number[]> {
  return page.evaluate(async (ms) => {
    const frames = [await new Promise(requestAnimationFrame)];
    while (frames.at(-1)! - frames[0] < ms) frames.push(await new Promise(requestAnimationFrame));
    return frames.slice(1).map((time, index) => time - frames[index]);
  }, ms);
}

async function dragDivider(page: Page) {
  const terminalIds = await workspaceOf(page).openTerminals(8);
  const terminals = terminalIds.map((_, index) => `T${index}`);
  const tree = treeOf(
    row([
      column(terminals.slice(0, 4)),
      column(['chat', 'monitor', 'filesystem', 'listPanel']),
      column(terminals.slice(4)),
    ]),
    Object.fromEntries(terminals.map((panelId, index) => [panelId, [terminalIds[index]]])),
  );
  const panels = await page.evaluate(
    (tree) => appStore.layout.applyTree(tree) && appStore.layout.panels.length,
    tree,
  );
  await frameTimes(page, 2000);
  const idle = quantile(await frameTimes(page, 1000), 0.5);
  const writes = await page.evaluateHandle(() => {
    const { set } = korvash.settings;
    const patches: unknown[] = [];
    korvash.settings.set = (patch) => {
      patches.push(patch);
      return set(patch);
    };
    return patches;
  });

  const { x, y } = await pointIn(
    page.locator('.split-divider[aria-orientation="vertical"]').first(),
    0.5,
    0.1,
  );
  await page.mouse.move(x, y);
  await page.mouse.down();
  const recording = frameTimes(page, DRAG_MS);
  let moves = 0;
  // Far enough to push the middle column into the third.
  for (const start = performance.now(); performance.now() - start < DRAG_MS; moves++) {
    await page.mouse.move(x + 350 * Math.sin((performance.now() - start) / 300), y);
  }
  await page.mouse.up();
  const frames = await recording;
  await frameTimes(page, 500);
  const smooth = frames.filter((time) => time <= FRAME_ALLOWANCE * idle).length / frames.length;
  return {
    panels,
    idle,
    moves,
    smooth,
    longest: Math.max(...frames),
    writes: await writes.evaluate(({ length }) => length),
  };
}

/** The terminals are records without a shell, bound to panels that are never drawn: the pass alone is timed. */
function timeBindingPass(page: Page) {
  const ids = (kind: string, count: number) =>
    Array.from({ length: count }, (_, index) => `${kind}-${index}`);
  const tabs = { chat: ids('chat', CHATS), terminal: ids('local', TERMINALS) };
  const kinds = [
    ...Array(16).fill('chat'),
    ...Array(8).fill('terminal'),
    ...Array(4).fill('filesystem'),
    ...Array(4).fill('monitor'),
  ];
  const panelIds = kinds.map((kind, index) => `${kind}${index}`);
  const bindings = panelIds.map((panelId, index) => {
    const siblings = kinds.filter((kind) => kind === kinds[index]).length;
    const all = kinds[index] === 'chat' ? tabs.chat : tabs.terminal;
    return [panelId, all.filter((_, tab) => tab % siblings === index % siblings)];
  });
  const pairs = Array.from({ length: 16 }, (_, index) => row(panelIds.slice(2 * index, 2 * index + 2)));
  const tree = treeOf(
    row([0, 4, 8, 12].map((start) => column(pairs.slice(start, start + 4)))),
    Object.fromEntries(bindings),
  );

  return page.evaluate(
    async ({ tree, tabs }) => {
      const store = new (appStore.constructor as new () => typeof appStore)();
      const terminals = tabs.terminal.map((id) => ({ id, title: id, type: 'local', cols: 80, rows: 24 }));
      store.chat.hydrateSessionInventoryFromLayout(tabs.chat);
      store.reconcileTerminalTabs({
        terminals: terminals.map((tab) => ({ ...tab, runtimeState: 'exited' })),
      });
      store.layout.applyTree(tree);
      const time = (work: () => unknown) =>
        Array.from({ length: 100 }, () => {
          const start = performance.now();
          work();
          return performance.now() - start;
        });
      const { panels, getPanelTabIds } = store.layout;
      return {
        panels: panels.length,
        bound: panels.flatMap(({ id }) => getPanelTabIds(id)).length,
        passes: time(() => store.layout.syncPanelBindings()),
        openings: time(() => store.chat.createSession()),
      };
    },
    { tree, tabs },
  );
}

await using cleanUp = new AsyncDisposableStack();
const { page } = await startDesktop({ after: (close) => cleanUp.defer(async () => void (await close())) });
await page.setViewportSize({ width: 1600, height: 1000 });
const drag = await dragDivider(page);
const pass = await timeBindingPass(page);
const passMs = quantile(pass.passes, 0.5);
const holds = drag.smooth >= 0.95 && drag.writes === 1 && passMs <= drag.idle / 4;

console.log(`Idle frame: ${drag.idle.toFixed(1)} ms.`);
console.log(
  `Divider across ${drag.panels} panels, ${drag.moves} moves: longest frame ${drag.longest.toFixed(1)} ms.`,
);
console.log(
  `${pass.bound} tabs in ${pass.panels} panels: opening a chat takes ${quantile(pass.openings, 0.5).toFixed(1)} ms.`,
);
console.log(
  `${(drag.smooth * 100).toFixed(1)} % of frames within ${FRAME_ALLOWANCE} times the idle one, ${drag.writes} settings write(s), ` +
    `one binding pass in ${passMs.toFixed(1)} ms: the budget ${holds ? 'holds' : 'is missed'}.`,
);
