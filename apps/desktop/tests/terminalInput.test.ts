import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

test('what an input method makes of the keys arrives once, whole and in order, also in a busy page', async (t) => {
  const { page } = await startDesktop(t);
  const terminal = await ShownTerminal.open(page);
  const input = await page.context().newCDPSession(page);
  const compose = (text: string) =>
    input.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length });
  const commit = (text: string) => input.send('Input.insertText', { text });
  /** A key that the method leaves to the browser, with another text than its own. */
  const press = async (key: string, windowsVirtualKeyCode: number, text: string) => {
    await input.send('Input.dispatchKeyEvent', { type: 'keyDown', key, windowsVirtualKeyCode, text });
    await input.send('Input.dispatchKeyEvent', { type: 'keyUp', key, windowsVirtualKeyCode });
  };
  const typeSentence = () => [
    compose('ni'),
    compose('你好'),
    commit('你好'),
    press(',', 188, '，'),
    compose('shi'),
    compose('世界'),
    commit('世界'),
    press('.', 190, '。'),
    compose('dropped'),
    compose(''),
    press('Enter', 13, '\r'),
  ];

  // Without the echo, which would come between the lines that the program prints.
  await terminal.run('stty -echo; clear; cat');
  await terminal.shows(/^\s*$/);
  await Promise.all(typeSentence());
  await terminal.shows(/^你好，世界。\n/);
  const rest = page.evaluate(() => {
    const end = performance.now() + 300;
    while (performance.now() < end);
  });
  await Promise.all([rest, ...typeSentence(), ...typeSentence()]);
  await terminal.shows(/^(你好，世界。\n){3}\n/);
  assert.equal(await terminal.view.locator('textarea').inputValue(), '');
});
