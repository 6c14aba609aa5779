/*
 * Checks with real keys and mouse buttons what a paste puts into a terminal or the chat, for one
 * shell that holds pasted lines back and one that runs them. The steps share one clipboard and one
 * prompt: `markLines` refills the first, and `prompt` checks the second and empties it for the
 * next step. The pasted lines are `touch` commands, so a line that has run leaves a file in the
 * home directory.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { placeShell } from '@tovrel/testing/placeShell.ts';
import type { Page } from 'playwright-core';
import { showLayout } from './drivers/filesDriver.ts';
import { row, treeOf } from './drivers/layoutSketch.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { screenPointerOf } from './drivers/screenPointer.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

await requireDisplay();

const clipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());

// Before version 5.1 bash takes pasted lines for typed ones, and runs them.
for (const [name, runsPastedLines] of [
  ['bash', false],
  ['bash-4.2', true],
] as const) {
  const skip = lacks(name);
  test(`${name} gets what is copied last, where it is pasted, and runs no line unseen`, {
    skip,
  }, async (t) => {
    const desktop = await startDesktop(t, { display: true, env: { SHELL: placeShell(t, name) } });
    const { page, display } = desktop;
    await showLayout(page, treeOf(row(['chat', 'terminal'], [50, 50])));
    const { tab } = workspaceOf(page);
    const idle = await ShownTerminal.open(page);
    const terminal = await ShownTerminal.open(page);
    const question = page.getByRole('alertdialog');
    // Waits until the question is gone, since keys typed earlier could still go to it.
    const answer = async (name: string) => {
      await question.getByText(name, { exact: true }).click();
      await question.waitFor({ state: 'detached' });
    };
    // The text must stand directly behind the prompt sign with nothing but white space after it,
    // so `prompt(/newest/)` fails if other text was pasted too. Ctrl+C then drops the line without
    // running it.
    const prompt = async (line: RegExp) => {
      await terminal.shows(new RegExp(`[$#] ${line.source}\\s*$`));
      await display.xdotool('key', 'ctrl+c');
    };
    // `printf` repeats its format for each argument, which gives three lines to mark without
    // running one of them.
    await terminal.run(`clear; printf 'touch %s\\n' first second third`);
    // Measured once and used to the end, so the output must not scroll these lines away.
    const [first, third] = [await terminal.pointAt('touch first'), await terminal.pointAt('touch third')];
    const pointer = await screenPointerOf(desktop, page);
    // From the start of the first line to the start of the third: two whole lines with their line
    // ends, and nothing of `touch third`.
    const markLines = async (from = first, to = third) => {
      await pointer.mark(from, to);
      await waitFor('the copy', async () => (await clipboard(page)) === 'touch first\ntouch second\n');
    };

    // Middle clicks on the chat's header and on another terminal's tab must neither paste nor take
    // the keyboard away: `here` has to stand alone at the prompt.
    await markLines();
    await pointer.clickOn(page.locator('.chat-panel .panel-header'), 2);
    await pointer.clickOn(tab(idle.id), 2);
    await display.xdotool('type', 'here');
    await prompt(/here/);

    // As a password manager does at the press of a key.
    await markLines();
    // Changes the clipboard without marking anything, so the paste has to take this text and not
    // the lines marked before.
    await page.evaluate(() => navigator.clipboard.writeText('newest'));
    await display.xdotool('key', 'ctrl+shift+v');
    await prompt(/newest/);

    // A second press at the same place could be a double click, which marks whole words.
    await markLines(third, first);
    // The right button, then the middle one; both paste.
    for (const button of [3, 2]) {
      await pointer.click(first, button);
      // After "Cancel" the prompt is still empty, so the typed `#` stands alone. The newer bash
      // holds both lines unrun, and the `#` follows them.
      if (runsPastedLines) {
        await question.getByText('touch first').waitFor();
        await answer('Cancel');
      }
      await display.xdotool('type', '#');
      await prompt(runsPastedLines ? /#/ : /touch first\ntouch second\n#/);
    }
    for (const file of ['first', 'second']) assert.ok(!existsSync(join(desktop.home.path, file)), file);

    await markLines();
    const composer = page.locator('.rich-input-editor');
    await pointer.clickOn(composer, 2);
    await composer.getByText('touch second').waitFor();
    // Empties the composer, so that the cut below takes `newer` and nothing else.
    await display.xdotool('key', 'ctrl+a', 'Delete');
    await display.xdotool('type', 'newer');
    await display.xdotool('key', 'ctrl+a', 'ctrl+x');
    await waitFor('the newer copy', async () => (await clipboard(page)) === 'newer');
    await pointer.clickOn(tab(terminal.id));
    // The terminal's own last marked lines are older than the cut, so `newer` has to arrive, and
    // the return to the terminal must leave the clipboard as it was.
    await display.xdotool('key', 'ctrl+shift+v');
    await prompt(/newer/);
    assert.equal(await clipboard(page), 'newer');

    // What follows is about confirming the question, which the newer bash does not raise.
    if (!runsPastedLines) return;
    await markLines();
    await display.xdotool('key', 'ctrl+shift+v');
    await question.getByText('touch first').waitFor();
    await question.getByText(await tab(terminal.id).innerText(), { exact: true }).waitFor();
    const confirm = question.getByText('Paste and Run');
    // The button is disabled at first, and a key pressed before this wait ends would prove
    // nothing.
    await confirm.and(page.locator(':not([aria-disabled])')).waitFor();
    // The first Return merely makes the focus on the button visible, and the missing file shows
    // that nothing ran. The second one confirms.
    await display.xdotool('key', 'Return');
    await confirm.and(page.locator(':focus-visible')).waitFor();
    assert.ok(!existsSync(join(desktop.home.path, 'first')));
    await display.xdotool('key', 'Return');
    // `touch second` is the last pasted line, so its file shows that the paste was run to the end.
    await waitFor('the files', () => existsSync(join(desktop.home.path, 'second')));
  });
}
