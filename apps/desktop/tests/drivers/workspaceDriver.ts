import type { Locator, Page } from 'playwright-core';
import type { PanelKind } from '../../pages/layout/tree/LayoutTree.ts';

export interface Point {
  x: number;
  y: number;
}

/** Without a listener the test's connection would let every window close that wants to stay. */
export function leaveClosingToHost(page: Page): void {
  page.on('dialog', () => {});
}

/** A point of an element, by fractions of its width and height. */
export async function pointIn(element: Locator, across = 0.5, down = 0.5): Promise<Point> {
  await element.waitFor();
  const { x, y, width, height } = (await element.boundingBox())!;
  return { x: x + width * across, y: y + height * down };
}

/** The workspace of one window, as a user sees and works it. */
export function workspaceOf(page: Page) {
  const panels = (kind: PanelKind) => page.locator(`.panel-leaf[data-layout-panel-kind="${kind}"]`);
  const tabs = (kind: PanelKind) => panels(kind).locator('.panel-tab');
  return {
    page,
    panels,
    tabs,
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    zone: (name: 'trash' | 'detach') => page.locator(`[data-drop-zone="${name}"]`),
    tab: (id: string, kind: PanelKind = 'terminal') =>
      tabs(kind).and(page.locator(`[data-layout-tab-id="${id}"]`)),

    stashedDrags: () =>
      page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes('DragState'))),

    /** Opens local tabs until there are `count`, and answers the ids of all. Each holds typed text, so that closing it asks. */
    openTerminals: (count: number) =>
      page.evaluate(async (count) => {
        await appStore.bootstrap();
        while (appStore.terminalTabs.length < count) appStore.createLocalTab();
        await Promise.all(appStore.terminalTabs.map(appStore.startTerminalRuntime));
        await Promise.all(appStore.terminalTabs.map(({ id }) => korvash.terminal.write(id, '#')));
        return appStore.terminalTabs.map(({ id }) => id);
      }, count),

    /** Waits until the panels of a kind show these tabs, from the top left on. */
    async showing(kind: PanelKind, expected: string[][]): Promise<void> {
      const isShown = ({ kind, expected }: { kind: string; expected: string[][] }) => {
        const shown = [
          ...document.querySelectorAll<HTMLElement>(`.panel-leaf[data-layout-panel-kind="${kind}"]`),
        ]
          .sort((a, b) => a.offsetLeft - b.offsetLeft || a.offsetTop - b.offsetTop)
          .map((panel) =>
            [...panel.querySelectorAll<HTMLElement>('.panel-tab')].map((tab) => tab.dataset.layoutTabId),
          );
        return JSON.stringify(shown) === JSON.stringify(expected);
      };
      await page.waitForFunction(isShown, { kind, expected }, { polling: 20 });
    },

    /** The target is looked for only once the drag runs, since the zones do not exist before. */
    async drag(source: Locator, target: Locator, across = 0.5, down = 0.5): Promise<void> {
      const from = await pointIn(source, 0.3);
      await page.mouse.move(from.x, from.y);
      await page.mouse.down();
      await page.mouse.move(from.x + 20, from.y + 4, { steps: 4 });
      const to = await pointIn(target, across, down);
      await page.mouse.move(to.x, to.y, { steps: 4 });
      await page.mouse.move(to.x, to.y);
      await page.mouse.up();
    },
  };
}
