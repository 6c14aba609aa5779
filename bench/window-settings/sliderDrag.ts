import assert from 'node:assert/strict';
import { median } from '@tovrel/shared/util/statistics.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import type { Page } from 'playwright-core';
import { ShownTerminal } from '../../apps/desktop/tests/drivers/ShownTerminal.ts';
import { openSection } from '../../apps/desktop/tests/drivers/settingsDriver.ts';
import { keyTimes, sideOf, stopCopyingFrames } from '../keyToGlyph.ts';

const ROUNDS = 3;

/** Drags the slider to and fro, a step a frame, for as long as the work takes. */
async function whileDragging<Result>(page: Page, work: () => Promise<Result>): Promise<Result> {
  const { x, y, width, height } = (await page.getByRole('slider').boundingBox())!;
  await page.mouse.move(x + 1, y + height / 2);
  await page.mouse.down();
  let isDone = false;
  const working = work().finally(() => {
    isDone = true;
  });
  for (let step = 0; !isDone; step++) {
    await page.mouse.move(x + (width * Math.abs(((step + 90) % 180) - 90)) / 90, y + height / 2);
  }
  await page.mouse.up();
  // Its turn comes after the last write.
  await page.evaluate(() => appStore.setDebugMode(false));
  return working;
}

/** Key to glyph in a terminal, in milliseconds, alone and while the step limit is dragged; and the slider's steps. */
export async function measureSliderDrag(desktop: TestDesktop) {
  // The settings cover their own window's terminals.
  const settings = await desktop.openWindow();
  await openSection(settings, 'Workflow');
  const terminal = await sideOf(await ShownTerminal.open(desktop.page));
  for (const page of desktop.pages) await stopCopyingFrames(page);

  const moves = await settings.getByRole('slider').evaluateHandle((slider) => {
    const times: number[] = [];
    slider.addEventListener('input', ({ timeStamp }) => times.push(timeStamp));
    return times;
  });

  const [calm, dragged]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    calm.push(...(await keyTimes(terminal)));
    dragged.push(...(await whileDragging(settings, () => keyTimes(terminal))));
  }
  const times = await moves.jsonValue();
  assert.ok(times.length > calm.length, 'The slider has hardly moved.');
  const stepMs = median(times.slice(1).map((time, index) => time - times[index]!));
  return { calm: median(calm), dragged: median(dragged), stepMs };
}
