import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { chatOf } from './drivers/chatDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

test('what works shows life without an animation that never ends', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const terminal = await ShownTerminal.open(page);
  await chatOf(page).show([
    { type: 'command', streaming: true, metadata: { command: 'sleep 9' } },
    { content: 'Growing text', streaming: true },
    { type: 'compaction', streaming: true, metadata: { subToolTitle: 'Compaction...' } },
  ]);
  await terminal.focus();
  const look = () =>
    page.evaluate(() => {
      const styleOf = (selector: string, pseudo?: string) => {
        const element = document.querySelector(selector);
        return element ? getComputedStyle(element, pseudo) : undefined;
      };
      return {
        spinner: styleOf('.kit-spinner')?.rotate,
        sweep: styleOf('[data-sweep]')?.backgroundPosition,
        'cursor of the text': styleOf('[data-streaming] > p:last-child', '::after')?.opacity,
        'cursor of the terminal': styleOf('.xterm-focus .xterm-cursor')?.backgroundColor,
      };
    });
  const seen = new Map<string, Set<string>>();
  await waitFor('everything to move', async () => {
    for (const [name, value] of Object.entries(await look())) {
      if (value) seen.set(name, (seen.get(name) ?? new Set()).add(value));
    }
    return seen.size === 4 && [...seen.values()].every(({ size }) => size > 1);
  });
  const endless = await page.evaluate(() =>
    document
      .getAnimations()
      .filter(({ effect }) => effect?.getTiming().iterations === Number.POSITIVE_INFINITY)
      .map((animation) => (animation as CSSAnimation).animationName),
  );
  assert.deepEqual(endless, []);
});
