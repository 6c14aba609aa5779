/*
 * Drags tabs and panels between separate windows on a virtual display, with the display's pointer
 * in place of events made inside one page. A window must first be placed, which records where its
 * page begins on the screen; a drag then turns positions in a page into screen positions with that
 * record. Because a drag is reported while the pointer moves, the waiting is done by moving it a
 * little and looking again. The test scatters three terminals over three windows, drags them and
 * the chat about, and checks that closing a window returns what it held.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay, type VirtualDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Locator, Page } from 'playwright-core';
import { type Point, pointIn, workspaceOf } from './drivers/workspaceDriver.ts';

// Awaited at the top level, so the display is dealt with before the test below is registered.
await requireDisplay();

/**
 * Small enough for the three windows not to overlap: the main one spans 0 to 900 across, the
 * others start at 960, one from 40 to 500 down and the other from 560.
 */
const WINDOW = { width: 900, height: 460 };
const PREVIEW = '.drag-overlay__preview';

/** The display's own pointer, which alone can carry a drag from one window into another. */
function pointerOf(display: VirtualDisplay) {
  // Holds the screen position of each page's top left corner. Only `place` fills it, so a drag
  // from or to a window that was not placed fails, and one moved later must be placed again.
  const origins = new Map<Page, Point>();
  const move = ({ x, y }: Point) => display.xdotool('mousemove', Math.round(x), Math.round(y));
  const onScreen = async (element: Locator, across?: number, down?: number) => {
    const { x, y } = await pointIn(element, across, down);
    const origin = origins.get(element.page())!;
    return { x: origin.x + x, y: origin.y + y };
  };
  /** A drag is only reported while the pointer moves. */
  const wiggle = ({ x, y }: Point, what: string, look: () => Promise<unknown>) => {
    let step = 0;
    return waitFor(what, () => move({ x: x + (step++ % 8), y }).then(look));
  };

  return {
    /** Puts the window in its place, and learns from a pointer event where on the screen its page begins. */
    async place(page: Page, left: number, top: number): Promise<void> {
      const session = await page.context().newCDPSession(page);
      const { windowId } = await session.send('Browser.getWindowForTarget');
      await session.send('Browser.setWindowBounds', { windowId, bounds: { left, top, ...WINDOW } });
      // The window manager may shift a window slightly to fit its frame, so anything within 30 px
      // will do; the exact origin is measured next.
      await page.waitForFunction(
        ({ left, top, width }) => Math.hypot(screenX - left, screenY - top, outerWidth - width) < 30,
        { left, top, ...WINDOW },
      );
      // The difference between screen and client position is the page's origin: an event at 1263
      // on the screen and 303 in the page gives 960. The array stays in the page and is read
      // through the handle.
      const seen = await page.evaluateHandle(() => {
        const seen: Point[] = [];
        addEventListener('mousemove', (event) =>
          seen.push({ x: event.screenX - event.clientX, y: event.screenY - event.clientY }),
        );
        return seen;
      });
      await wiggle({ x: left + 300, y: top + 200 }, 'the pointer in the window', () =>
        seen.evaluate(({ length }) => length > 2),
      );
      origins.set(page, await seen.evaluate((points) => points.at(-1)!));
    },

    /** Lets go when the target's window shows `ready`. */
    async drag(
      source: Locator,
      target: Locator,
      ready: string,
      across?: number,
      down?: number,
    ): Promise<void> {
      const from = await onScreen(source, 0.3);
      await move(from);
      // The button goes down on the source, and the pointer then moves at least 12 px away, until
      // the overlay shows that the page takes it for a drag.
      await display.xdotool('mousedown', 1);
      await wiggle({ x: from.x + 12, y: from.y }, 'the drag', () =>
        source.page().locator('.drag-overlay').count(),
      );
      // The browser drops only where it has heard the page accept, which takes a few moves more.
      const accepted = await target.page().evaluateHandle((ready) => {
        const moves = { count: 0 };
        addEventListener('dragover', () => document.querySelector(ready) && moves.count++, { capture: true });
        return moves;
      }, ready);
      await wiggle(await onScreen(target, across, down), ready, () =>
        accepted.evaluate(({ count }) => count > 5),
      );
      await display.xdotool('mouseup', 1);
    },
  };
}

test('tabs and panels are dragged between real windows, and come home when theirs is closed', async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const pointer = pointerOf(desktop.display);
  const main = workspaceOf(desktop.page);
  const [a, b, c] = await main.openTerminals(3);
  const chatIds = await main.page.evaluate(() => appStore.getOwnedTabIds('chat'));
  // By made-up events: for some seconds after a real drag, the browser's next one can overlook a window that is new.
  const detach = async (id: string, top: number) => {
    // One `DataTransfer` serves all three events, so the drop finds what the start of the drag put
    // in.
    const dataTransfer = await main.page.evaluateHandle(() => new DataTransfer());
    for (const type of ['dragstart', 'dragover']) await main.tab(id).dispatchEvent(type, { dataTransfer });
    const { x: clientX, y: clientY } = await pointIn(main.zone('detach'));
    const page = await desktop.openWindow(() =>
      main.tab(id).dispatchEvent('drop', { dataTransfer, clientX, clientY }),
    );
    await pointer.place(page, 960, top);
    return workspaceOf(page);
  };
  const upper = await detach(a, 40);
  const lower = await detach(b, 560);
  await pointer.place(main.page, 0, 40);

  await pointer.drag(lower.tab(b), upper.panels('terminal'), PREVIEW);
  await upper.showing('terminal', [[a, b]]);
  // A window that has lost its last tab is expected to close by itself.
  await waitFor('the emptied window to close', () => lower.page.isClosed());
  await pointer.drag(upper.tab(a), main.tab(c), '.tab-insert-indicator', 0.1);
  await main.showing('terminal', [[a, c]]);
  await upper.showing('terminal', [[b]]);
  await pointer.drag(main.tab(c), upper.panels('terminal'), PREVIEW, 0.5, 0.9);
  await upper.showing('terminal', [[b], [c]]);
  await main.showing('terminal', [[a]]);
  await pointer.drag(
    main.panels('chat').locator('.panel-header__grip'),
    upper.panels('terminal').first(),
    PREVIEW,
    0.1,
  );
  await upper.showing('chat', [chatIds]);
  await main.showing('chat', []);

  // As the user closes a window: through the window manager.
  await desktop.display.xdotool('mousemove', 1400, 80, 'click', 1, 'key', 'alt+F4');
  await main.showing('terminal', [[a, b, c]]);
  // The chat came home without a panel. The button has to show the sessions recorded at the start
  // and not create another.
  await main.button('Chat · New Chat Session').click();
  await main.showing('chat', [chatIds]);
  assert.deepEqual(await main.stashedDrags(), []);
});
