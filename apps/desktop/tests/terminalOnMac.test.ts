import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onMac } from '@tovrel/testing/desktop/onMac.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

test('keys and clicks do in a terminal on a Mac what its users are used to', async (t) => {
  const desktop = await startDesktop(t, onMac);
  const { page } = desktop;
  // The emulator asks the browser.
  await page.addInitScript(() =>
    Object.defineProperty(Navigator.prototype, 'platform', { value: 'MacIntel' }),
  );
  await desktop.reload();
  const terminal = await ShownTerminal.open(page);
  const { keyboard, mouse } = page;
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
  const withOption = async (act: () => Promise<void>) => {
    await keyboard.down('Alt');
    await act();
    await keyboard.up('Alt');
  };
  // What is typed shows as the line's echo.
  await terminal.run('clear; echo; echo victim of a click; cat > /dev/null');

  await page.evaluate(() => navigator.clipboard.writeText('what was copied'));
  const word = await terminal.pointAt('victim');
  await mouse.click(word.x, word.y, { button: 'right' });
  await terminal.shows(/^what was copied$/m);
  await keyboard.press('Enter');
  assert.equal(await clipboard(), 'what was copied');

  await keyboard.press('Alt+ArrowLeft');
  await keyboard.press('Alt+ArrowRight');
  await keyboard.press('Enter');
  await terminal.shows(/^\^\[b\^\[f$/m);

  const input = await page.context().newCDPSession(page);
  /** Of a held key a Mac tells no text, unless the user has switched its accents off. */
  const hold = async (key: string, text: string, ...repeats: (string | undefined)[]) => {
    await input.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text });
    for (const told of repeats) {
      const type = told ? 'keyDown' : 'rawKeyDown';
      await input.send('Input.dispatchKeyEvent', { type, key, text: told, autoRepeat: true });
    }
    await input.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
  };
  await hold('j', 'j', undefined, undefined, 'j');
  // An input method may make another text of the key.
  await hold(',', '，', undefined, '，');
  await keyboard.press('Enter');
  await terminal.shows(/^jjjj，，，$/m);

  // The browser fills the screen, unless a view or the bridge takes the key.
  const isLeft = await page.evaluateHandle(() => {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const judge = (event: KeyboardEvent) =>
      event.key === 'f' && setTimeout(() => resolve(!event.defaultPrevented));
    addEventListener('keydown', judge, { capture: true });
    return { promise };
  });
  await keyboard.press('Control+Meta+f');
  assert.ok(await isLeft.evaluate(({ promise }) => promise));
  await keyboard.press('Control+c');

  // This machine's `stty` is not the one that comes with a Mac, but one that its users may have first in their path.
  await terminal.run('clear; sleep 1000');
  await page.evaluate((id) => korvash.terminal.write(id, 'echo pasted\r'.repeat(4000)), terminal.id);
  await keyboard.press('Control+c');
  await terminal.run('echo "ended: $?"');
  await terminal.shows(/^ended: 130$/m);

  // A program that has the mouse, and the screen.
  await terminal.run(String.raw`printf '\033[?1049h\033[?1000h\033[?1006hprogram\n'; cat > /dev/null`);
  await terminal.shows(/^program$/m);
  const { x, y } = await terminal.pointAt('program');
  await withOption(() => mouse.dblclick(x, y));
  await waitFor('the word on the clipboard', async () => (await clipboard()) === 'program');
  await withOption(() => mouse.click(x, y, { button: 'right' }));
  await terminal.shows(/^program\nprogram$/m);
});
