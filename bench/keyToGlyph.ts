import { setTimeout as sleep } from 'node:timers/promises';
import type { Terminal } from '@xterm/xterm';
import type { CDPSession, JSHandle, Page } from 'playwright-core';
import type { ShownTerminal } from '../apps/desktop/tests/drivers/ShownTerminal.ts';

const KEYS_A_ROUND = 40;
const FRAME_MS = 1000 / 60;

export interface Side {
  page: Page;
  term: JSHandle<Terminal>;
}

export async function sideOf({ page, id }: ShownTerminal): Promise<Side> {
  return { page, term: await page.evaluateHandle((id) => terminalRuntimes.get(id)!.term, id) };
}

interface PlaywrightInsides {
  _connection: { toImpl(page: Page): { delegate: { _mainFrameSession: { _client: CDPSession } } } };
}

/** Playwright has every frame of a socket copied to itself, which in a flood costs more than showing it. */
export async function stopCopyingFrames(page: Page): Promise<void> {
  const { delegate } = (page as Page & PlaywrightInsides)._connection.toImpl(page);
  await delegate._mainFrameSession._client.send('Network.disable');
}

export async function enter({ term }: Side, line: string): Promise<void> {
  await term.evaluate((term, line) => term.input(line), line);
}

/** From the press of a key until a frame is drawn in which the text before the cursor ends with `ending`. */
export async function timeKey({ page, term }: Side, key: string, ending: string): Promise<number> {
  const timing = await term.evaluateHandle((term, ending) => {
    term.focus();
    let pressedAt = Number.NaN;
    const listening = new AbortController();
    addEventListener(
      'keydown',
      ({ timeStamp }) => {
        pressedAt = timeStamp;
      },
      { capture: true, signal: listening.signal },
    );
    const { promise, resolve } = Promise.withResolvers<number>();
    const drawing = term.onRender(() => {
      const { baseY, cursorY, cursorX } = term.buffer.active;
      const text = term.buffer.active.getLine(baseY + cursorY)?.translateToString(false, 0, cursorX);
      if (Number.isNaN(pressedAt) || !text?.endsWith(ending)) return;
      resolve(performance.now() - pressedAt);
      drawing.dispose();
      listening.abort();
    });
    return { promise };
  }, ending);
  // Keys must fall anywhere between two frames.
  await sleep(FRAME_MS * (1 + Math.random()));
  await page.keyboard.press(key);
  return timing.evaluate(({ promise }) => promise);
}

export async function keyTimes(side: Side): Promise<number[]> {
  const times: number[] = [];
  for (let count = 0; count < KEYS_A_ROUND; count++) {
    const letter = 'ab'[count % 2]!;
    times.push(await timeKey(side, letter, letter));
  }
  await enter(side, '\x15');
  await sleep(100);
  return times;
}
