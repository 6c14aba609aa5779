import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BANNER_SIZE, bannerAbove } from './banner.ts';
import { HeadlessScreen } from './output/HeadlessScreen.ts';

test('a prompt that stands there moves below the banner with its colours, wherever on the screen', async () => {
  for (const before of [0, 3, 30]) {
    const screen = new HeadlessScreen(BANNER_SIZE, () => {});
    const show = (text: string) => {
      screen.write(text);
      return new Promise<void>((resolve) => screen.afterWrites(resolve));
    };
    await show(`${'line\r\n'.repeat(before)}\x1b[32mvm\x1b[m$ `);
    await show(bannerAbove(screen.cursorColumn));
    assert.equal(screen.textBeforeCursor, 'vm$ ');
    assert.match(screen.draw().data, /\|_\|.*\s+\x1b\[;32mvm\x1b/s);
  }
});
