import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import type { Locator, Page } from 'playwright-core';
import { type Point, pointIn } from './workspaceDriver.ts';

/** The display's own pointer over a window's page: nothing waits until what it presses is ready for it. */
export async function screenPointerOf({ display }: TestDesktop, page: Page) {
  const move = ({ x, y }: Point) => display.xdotool('mousemove', Math.round(x), Math.round(y));
  const seen = page.evaluate(
    () =>
      new Promise<Point>((resolve) =>
        addEventListener('mousemove', (event) =>
          resolve({ x: event.screenX - event.clientX, y: event.screenY - event.clientY }),
        ),
      ),
  );
  await page.evaluate(() => {});
  for (const x of [600, 610, 620]) await move({ x, y: 400 });
  const origin = await seen;
  const onScreen = ({ x, y }: Point) => ({ x: x + origin.x, y: y + origin.y });
  return {
    move,
    onScreen,
    /** Answers once the page has dealt with the click. The second button is the middle one. */
    async click(place: Point, button = 1): Promise<void> {
      await move(onScreen(place));
      const pressed = page.evaluate(
        () =>
          new Promise<void>((resolve) =>
            addEventListener('mouseup', () => setTimeout(resolve), { capture: true, once: true }),
          ),
      );
      await page.evaluate(() => {});
      await display.xdotool('click', button);
      await pressed;
    },
    async clickOn(element: Locator, button = 1): Promise<Point> {
      const place = await pointIn(element);
      await this.click(place, button);
      return place;
    },
    /** Marks what stands between two places. */
    async mark(from: Point, to: Point): Promise<void> {
      await move(onScreen(from));
      await display.xdotool('mousedown', 1);
      await move(onScreen({ x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }));
      await move(onScreen(to));
      await display.xdotool('mouseup', 1);
    },
  };
}
