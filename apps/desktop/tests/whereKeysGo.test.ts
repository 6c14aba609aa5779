/*
 * Checks which terminal, field or window gets the keys after something has moved the focus, such
 * as closing, renaming, dropping or detaching a tab. Most tests start with `startWindow`, which
 * lays out the panels and returns helpers bound to that window. They then type through the
 * display, so the text lands wherever the focus is at that moment, and read it back from a
 * terminal, a field or a file. A missing click before typing is therefore deliberate: the focus
 * must have arrived by itself. The waits in between fix the moment at which the keys are sent, so
 * their order matters.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay, SCREEN } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import type { Locator } from 'playwright-core';
import { filePanelOf, showLayout } from './drivers/filesDriver.ts';
import { row, treeOf } from './drivers/layoutSketch.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { screenPointerOf } from './drivers/screenPointer.ts';
import { pointIn, workspaceOf } from './drivers/workspaceDriver.ts';

await requireDisplay();

/** Keys come from the display, as a person's do: a page that has the focus nowhere gets them too. */
async function startWindow(t: TestContext, panels: string[]) {
  const desktop = await startDesktop(t, { display: true });
  const { page, display } = desktop;
  const directory = join(desktop.home.path, 'work');
  mkdirSync(directory);
  // The shares are equal and add up to 100, so two panels get 50 each; a single panel is laid out
  // without a row.
  const shares = panels.map(() => 100 / panels.length);
  await showLayout(page, treeOf(panels.length > 1 ? row(panels, shares) : panels[0]));
  return {
    desktop,
    page,
    directory,
    workspace: workspaceOf(page),
    composer: page.locator('.rich-input-editor'),
    type: (text: string, letterMs = 8) => display.xdotool('type', '--delay', letterMs, text),
    press: (...keys: string[]) => display.xdotool('key', '--delay', 8, ...keys),
    /** By the display's own pointer: the browser carries no other drag in a real window. */
    async drag(source: Locator, target: Locator): Promise<void> {
      const { move, onScreen } = await screenPointerOf(desktop, page);
      const from = onScreen(await pointIn(source));
      await move(from);
      await display.xdotool('mousedown', 1);
      // The browser starts a drag only after the pressed pointer has travelled some way, so the
      // pointer first moves 10, 20 and 30 pixels from the source.
      for (const step of [10, 20, 30]) await move({ x: from.x + step, y: from.y });
      const to = onScreen(await pointIn(target));
      let step = 0;
      // Not awaited here: the page has to listen before the pointer gets there, and the moves that
      // settle the promise come further down.
      const accepted = page.evaluate(
        () =>
          new Promise<void>((resolve) => {
            let count = 0;
            // The sixth `dragover` resolves it, so the drag is well under way in the page before
            // the button is released.
            addEventListener('dragover', () => ++count > 5 && resolve(), { capture: true });
          }),
      );
      const isAccepted = accepted.then(() => true);
      await waitFor('the drag', async () => {
        // The offset runs from 0 to 7 and starts again, so each attempt is a real movement and the
        // drag keeps producing events.
        await move({ x: to.x + (step++ % 8), y: to.y });
        // Asks without waiting: if the drag is already accepted, the first promise wins, otherwise
        // the ready `false` does and the pointer moves once more.
        return Promise.race([isAccepted, Promise.resolve(false)]);
      });
      // The listener must stand before the button goes up, or a quick `dragend` would be missed.
      // The promise is wrapped in an object because a bare one would be awaited right here, before
      // the release that settles it.
      const drop = await page.evaluateHandle(() => {
        const ended = new Promise((resolve) => addEventListener('dragend', resolve, { capture: true }));
        return { ended };
      });
      await display.xdotool('mouseup', 1);
      // Until then the browser takes all keys for its drag.
      await drop.evaluate(({ ended }) => ended.then(() => {}));
    },
  };
}

test('who closes a terminal tab, cancels that or leaves a menu types into the terminal that is shown', async (t) => {
  const { page, workspace, type, press } = await startWindow(t, ['chat', 'terminal']);
  const first = await ShownTerminal.open(page);
  const second = await ShownTerminal.open(page);
  // An idle shell is closed without a question.
  await page.evaluate((id) => korvash.terminal.write(id, 'sleep 888 &\r'), second.id);
  // Waits for the shell's job line, such as `[1] 4711`, so the job surely runs before the tab is
  // asked to close.
  await second.shows(/^\[1\] \d+$/m);
  const closeTab = async (id: string, answer: string) => {
    await workspace.tab(id).getByRole('button', { name: 'Close' }).click();
    await page.getByRole('alertdialog').getByText(answer, { exact: true }).click();
  };
  // The pattern covers a whole line, so it matches what `echo` prints and not the command line
  // behind its prompt.
  const types = async (terminal: ShownTerminal, word: string) => {
    await type(`echo ${word} typed\n`);
    await terminal.shows(new RegExp(`^${word} typed$`, 'm'));
  };

  // A tab in which nothing stands closes at once.
  await type(': && ');
  // The unfinished `: && ` stays on the line after the cancel. `types` completes it to `: && echo
  // cancelled typed`, which prints the expected words only if both halves reached the same
  // terminal.
  await closeTab(second.id, 'Cancel');
  await types(second, 'cancelled');
  await workspace.panels('terminal').locator('.panel-header__grip').click();
  await page.getByRole('menu').waitFor();
  await press('Escape');
  await types(second, 'escaped');
  await workspace.panels('terminal').locator('.panel-header').click({ button: 'right' });
  await page.getByRole('menu').waitFor();
  await press('Escape');
  await types(second, 'left');
  await type('man ');
  // The unfinished `man ` must go away with its tab. Had it reached the first terminal, the next
  // line there would read `man echo closed typed` and print no `closed typed`.
  await closeTab(second.id, 'Close');
  await first.view.waitFor();
  await types(first, 'closed');

  // Who walks the window by keyboard stays on what Tab has reached.
  const grip = workspace.panels('chat').locator('.panel-header__grip');
  await grip.focus();
  // A zero timeout lets focus changes that are already queued run first, so one that comes late
  // and takes the focus from the grip is caught.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)));
  assert.ok(await grip.evaluate((element) => document.activeElement === element));
});

test('a terminal that is shown for the first time has the keys before the next frame', async (t) => {
  const { page } = await startDesktop(t);
  // The first of two new tabs is taken because the tabs made after it come to the front, which
  // leaves its terminal unseen until the click below.
  const hiddenId = await page.evaluate(() => [appStore.createLocalTab(), appStore.createLocalTab()][0]);
  await ShownTerminal.open(page);
  const [selected, added] = await page.evaluate(async (hiddenId) => {
    // From here on no frame callback runs in the page, so a terminal that waited for a frame
    // before taking the focus would fail.
    globalThis.requestAnimationFrame = () => 0;
    const hasKeys = async (id: string) => {
      await new Promise((resolve) => setTimeout(resolve));
      return document.activeElement?.closest(`[data-terminal-id="${id}"]`) !== null;
    };
    document.querySelector<HTMLElement>(`[data-layout-tab-id="${hiddenId}"] .panel-tab__face`)!.click();
    // The entries are worked out from left to right, so the new tab is created only after the
    // clicked one has been checked.
    return [await hasKeys(hiddenId), await hasKeys(appStore.createLocalTab())];
  }, hiddenId);
  assert.deepEqual({ selected, added }, { selected: true, added: true });
});

test('who closes the last tab of a panel types into the terminal that is left', async (t) => {
  const { page, workspace, type, press } = await startWindow(t, ['terminal']);
  const left = await ShownTerminal.open(page);
  const closed = await ShownTerminal.open(page);
  // Each terminal gets a panel of its own, so closing `T1`'s tab empties that panel and leaves the
  // terminal in `T0`.
  await showLayout(page, treeOf(row(['T0', 'T1']), { T0: [left.id], T1: [closed.id] }));
  // A prompt at the end of a row means that the shell has started and waits for input.
  await closed.shows(/[$#] ?$/m);
  await workspace.tab(closed.id).getByRole('button', { name: 'Close' }).click();
  await workspace.tab(closed.id).waitFor({ state: 'detached' });
  // The shell joins `o""k` to `ok`, so a line that reads just `ok` comes from the command having
  // run, not from its typed text.
  await type('echo o""k');
  await press('Return');
  await left.shows(/^ok$/m);
});

test('who renames a tab, or leaves that, goes on typing into it and not into the panel beside it', async (t) => {
  const { page, workspace, type, press } = await startWindow(t, ['terminal']);
  const renamed = await ShownTerminal.open(page);
  const beside = await ShownTerminal.open(page);
  await showLayout(page, treeOf(row(['T0', 'T1']), { T0: [renamed.id], T1: [beside.id] }));
  // Both sides are tried with both keys, because a focus that went to one fixed panel would still
  // look right for the terminal in that panel.
  for (const [terminal, key] of [
    [renamed, 'Return'],
    [beside, 'Return'],
    [renamed, 'Escape'],
    [beside, 'Escape'],
  ] as const) {
    // The two keys also cover two ways into the menu: by the right button on the tab, and by the
    // Menu key from inside the terminal.
    if (key === 'Escape') await workspace.tab(terminal.id).click({ button: 'right' });
    else {
      await terminal.view.click();
      await press('Menu');
    }
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await page.getByRole('dialog').getByRole('textbox').fill('web');
    await press(key);
    // Typing any sooner could still land in the text box of the dialog.
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    // For `Return` the shell prints `Returned` and for `Escape` it prints `Escapeed`; the quotes
    // keep the joined word out of the typed command.
    await type(`echo ${key}""ed\n`);
    await terminal.shows(new RegExp(`^${key}ed$`, 'm'));
  }
  await workspace.tab(renamed.id).getByText('web').waitFor();
});

test('the second Enter on a dialog never runs what stands in the terminal', async (t) => {
  const { page, type, press } = await startWindow(t, ['terminal']);
  const terminal = await ShownTerminal.open(page);
  // The command is left without Enter on purpose: it is what a stray key would run.
  await type('echo se""nt');
  await terminal.shows(/nt$/m);
  await press('Menu');
  await page.getByRole('menuitem', { name: 'Rename' }).waitFor();
  // The letters pick the Rename entry inside the open menu, and the Enter after them opens its
  // dialog.
  await type('re');
  await press('Return');
  await page.getByRole('dialog').waitFor();
  await type('renamed');
  // The second Enter follows within milliseconds, while the first one is closing the dialog and
  // the focus is on its way back to the terminal.
  await press('Return', 'Return');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The whole line is now `echo se""nt later` and prints `sent later`. Had an Enter slipped
  // through, `sent` would have been printed alone and ` later` run as a command.
  await type(' later\n');
  await terminal.shows(/^sent later$/m);
});

test('Ctrl+PageUp and Ctrl+PageDown go round the tabs of the panel in which somebody works, and type nothing', async (t) => {
  const { page, workspace, composer, type, press } = await startWindow(t, ['chat', 'terminal', 'filesystem']);
  const opened = [await ShownTerminal.open(page), await ShownTerminal.open(page)];
  // The panel already had one tab, so the store holds three: `opened[0]` is the middle one and
  // `opened[1]` the last.
  const [first, middle, last] = await page.evaluate(() => appStore.terminalTabs.map(({ id }) => id));
  const shows = (id: string, kind?: 'chat' | 'filesystem') =>
    workspace.tab(id, kind).and(page.locator('[data-active]')).waitFor();

  // `Next` and `Prior` are the display's names for Page Down and Page Up. From the last tab the
  // steps lead round to the first, back to the last and then to the middle.
  await press('ctrl+Next', 'ctrl+Prior', 'ctrl+Prior');
  await shows(middle);
  // The typed line does not contain 42, so the number proves that the command ran, and that the
  // shortcuts left nothing on the line to spoil it.
  await type('echo "$((40 + 2))"\n');
  await opened[0].shows(/^42$/m);
  // With Shift the tab itself moves. From first, middle, last the middle one goes to the end, and
  // the second step takes it round to the front.
  await press('ctrl+shift+Next', 'ctrl+shift+Next');
  await workspace.showing('terminal', [[middle, first, last]]);
  // One step back takes the tab from the front round to the end. The plain shortcut then goes on
  // from there to the tab at the front, which is the first.
  await press('ctrl+shift+Prior', 'ctrl+Next');
  await workspace.showing('terminal', [[first, last, middle]]);
  await shows(first);
  await press('ctrl+Next');
  await type('echo "$((50 + 2))"\n');
  await opened[1].shows(/^52$/m);

  // The id of the existing session is read before the second one is created, so the two cannot be
  // mixed up.
  const chats = await page.evaluate(() => [
    appStore.getOwnedTabIds('chat')[0],
    appStore.chat.createSession(),
  ]);
  await composer.click();
  await type('old');
  await press('ctrl+Next');
  await shows(chats[1], 'chat');
  await type('new');
  // With two sessions the next step leads round to the first one again.
  await press('ctrl+Next');
  await shows(chats[0], 'chat');
  // Each session keeps its own unsent text: `old` is back, without the `new` that was typed into
  // the other session.
  await waitFor('the message', async () => (await composer.textContent()) === 'old');

  await workspace.tab(first, 'filesystem').click();
  // The terminal panel now runs first, last, middle, yet one step back from the first ends on the
  // last here: the file panel keeps an order of its own.
  await press('ctrl+Prior');
  await shows(last, 'filesystem');
  // The focus has to remain inside the file panel, or the next shortcut would turn the tabs of
  // another one.
  await page.locator('.panel-leaf[data-layout-panel-kind="filesystem"] :focus').waitFor();
});

test('undo changes the field that has the focus, and only that', async (t) => {
  const { page, directory, composer, type, press } = await startWindow(t, ['chat', 'terminal', 'fileEditor']);
  const file = join(directory, 'notes.txt');
  writeFileSync(file, 'old\n');
  const terminal = await ShownTerminal.open(page);
  await page.evaluate(([id, path]) => appStore.fileEditor.openFromFileSystem(id, path), [
    terminal.id,
    file,
  ] as const);
  const area = page.locator('.file-editor__text textarea');

  await area.click();
  // The caret goes to the very start, so `new ` makes the file read `new old`.
  await press('ctrl+Home');
  await type('new ');
  await press('ctrl+s');
  await page.getByText('File saved.').waitFor();
  await terminal.view.click();
  await type('ls -la');
  await terminal.shows(/ls -la$/m);
  await composer.click();
  await type('word');
  // More undo steps than the one word needs: the spare ones must come to nothing instead of
  // reaching the file or the terminal, which both hold newer text.
  await press('ctrl+z', 'ctrl+z', 'ctrl+z');
  await type('message');
  await waitFor('the message', async () => (await composer.textContent()) === 'message');
  assert.equal(await area.inputValue(), 'new old\n');
  await terminal.shows(/ls -la$/m);

  // A field still reaches its own older steps.
  await area.click();
  // A single step takes back all of `new `, and saving the file in between has not cut off its
  // history.
  await press('ctrl+z');
  await waitFor('the undo', async () => (await area.inputValue()) === 'old\n');
  await press('ctrl+shift+z');
  await waitFor('the redo', async () => (await area.inputValue()) === 'new old\n');
  assert.equal(await composer.textContent(), 'message');
});

test('Tab types a tab into a file, and Escape gives it back to the keyboard', async (t) => {
  const { page, directory, type, press } = await startWindow(t, ['terminal', 'fileEditor']);
  const file = join(directory, 'Makefile');
  writeFileSync(file, '');
  const terminal = await ShownTerminal.open(page);
  await page.evaluate(([id, path]) => appStore.fileEditor.openFromFileSystem(id, path), [
    terminal.id,
    file,
  ] as const);
  const area = page.locator('.file-editor__text textarea');
  await area.click();
  // The line breaks and tabs are typed as keys too. An editor that indented new lines by itself
  // would add a second tab before `go vet`.
  await type('all:\n\tgo build ./...\n\tgo vet ./...\n');
  // Two rounds of Tab and undo, first at the caret and then with everything selected. Each undo
  // has to restore the text exactly, so the saved file equals what was typed.
  await press('Tab', 'ctrl+z', 'ctrl+a', 'Tab', 'ctrl+z', 'ctrl+s');
  await page.getByText('File saved.').waitFor();
  assert.equal(readFileSync(file, 'utf8'), 'all:\n\tgo build ./...\n\tgo vet ./...\n');
  // Without the Escape this Tab would put another tab into the text; after it, the key moves the
  // focus on.
  await press('Escape', 'Tab');
  await waitFor('the focus to leave', () => area.evaluate((element) => document.activeElement !== element));
});

test('after a drop, a save and the last tab of a panel, the keys are where the next words belong', async (t) => {
  const { page, directory, workspace, drag, type, press } = await startWindow(t, [
    'filesystem',
    'terminal',
    'fileEditor',
  ]);
  writeFileSync(join(directory, 'notes.txt'), 'old');
  const terminal = await ShownTerminal.open(page);
  const files = filePanelOf(page);
  await workspace.tab(terminal.id, 'filesystem').click();
  await files.open(directory);

  await files.row('notes.txt').click();
  await drag(files.row('notes.txt'), terminal.view);
  // The dropped path ends in `notes.txt`; a closing quote and a space behind it are both allowed
  // for.
  await terminal.shows(/txt'? ?$/m);
  // Home puts the caret before the dropped path, so the line becomes `ls -l` with that path, and
  // its listing begins with `-rw`. No click comes before it: the drop itself must have given the
  // terminal the keys.
  await press('Home');
  await type('ls -l ');
  await press('Return');
  await terminal.shows(/^-rw/m);
  // Neither the click on the row nor the Enter after the drop may have opened the file in the
  // editor.
  assert.equal(await page.locator('.file-editor__text textarea').count(), 0);

  await files.row('notes.txt').dblclick();
  await page.locator('.file-editor__text textarea').waitFor();
  await press('ctrl+End');
  await type(' and');
  await page.locator('.file-editor').getByRole('button', { name: 'Save' }).click();
  await page.getByText('File saved.').waitFor();
  // The click on Save took the focus to a button. These letters arrive without another click, so
  // `old`, ` and` and ` new` join up only if the text has the focus again.
  await type(' new');
  await press('ctrl+s');
  await waitFor('the save', () => readFileSync(join(directory, 'notes.txt'), 'utf8') === 'old and new');
});

test('who moves the editor to a new window goes on typing where the caret was', async (t) => {
  const { desktop, page, directory, workspace, type, press } = await startWindow(t, [
    'terminal',
    'fileEditor',
  ]);
  const file = join(directory, 'notes.txt');
  writeFileSync(file, 'first\nlast\n');
  const terminal = await ShownTerminal.open(page);
  await page.evaluate(([id, path]) => appStore.fileEditor.openFromFileSystem(id, path), [
    terminal.id,
    file,
  ] as const);
  await page.locator('.file-editor__text textarea').click();
  // The caret ends up behind `first`, in the middle of the text, so a caret that was reset to
  // either end of the file would show.
  await press('ctrl+Home', 'End');
  await type(' one');
  const openWindows = await page.evaluateHandle(() => {
    // The original function is taken out before it is replaced; the replacement would otherwise
    // call itself.
    const { openDetached } = korvash.windowing;
    const { promise, resolve } = Promise.withResolvers<void>();
    // The request for the window waits until the test resolves the promise, which makes room for
    // typing while the editor is between two windows.
    korvash.windowing.openDetached = (...request) => promise.then(() => openDetached(...request));
    return resolve;
  });
  const window = await desktop.openWindow(async () => {
    await workspace.drag(page.locator('.file-editor__title'), workspace.zone('detach'));
    // Typed while the window is held back, so these letters have to be kept and handed over to it.
    await type(' more');
    await openWindows.evaluate((resolve) => resolve());
  });
  await type(' line');
  const area = window.locator('.file-editor__text textarea');
  // The first line is `first` with ` one` from before the drag, ` more` from the gap and ` line`
  // from after it, all at the same caret.
  await waitFor('the text', async () => (await area.inputValue()) === 'first one more line\nlast\n');
  assert.equal(await page.locator('.file-editor').count(), 0);
});

test('who moves a tab to a new window goes on typing there', async (t) => {
  const { desktop, page, workspace, composer, type, press } = await startWindow(t, ['chat', 'terminal']);
  const terminal = await ShownTerminal.open(page);
  // Drags the tab that is in front in the given panel onto the detach zone, and answers the window
  // that opens.
  const detach = (kind: 'chat' | 'terminal') =>
    desktop.openWindow(() =>
      workspace.drag(workspace.tabs(kind).and(page.locator('[data-active]')), workspace.zone('detach')),
    );
  await composer.click();
  await type('Look ');
  const chat = (await detach('chat')).locator('.rich-input-editor');
  await type('here');
  await waitFor('the message', async () => (await chat.textContent()) === 'Look here');

  // The new window is in front by now, and the next drag starts in the old one.
  await page.bringToFront();
  // The terminal keeps its id when it moves, so the same id finds it in the page of the new
  // window.
  const moved = new ShownTerminal(await detach('terminal'), terminal.id);
  await moved.shows(/[$#] ?$/m);
  await type('echo moved along\n');
  await moved.shows(/^moved along$/m);

  await page.bringToFront();
  await workspace.button('Chat · New Chat Session').click();
  await workspace.button('Chat History').click();
  await page.getByRole('dialog').waitFor();
  // Closing the dialog has to lead the keys to the composer, as the next word is typed without a
  // click.
  await press('Escape');
  await type('Back');
  await waitFor('the message', async () => (await composer.textContent()) === 'Back');
});

/** As fast as the fastest typists. */
const LETTER_MS = 50;
/** The letters that may meet the moment in which a busy browser shows a window. */
const FEW_LETTERS = 5;

test('who drags a tab out and types on loses no word while the new window opens', async (t) => {
  const { desktop, page, workspace, drag, type } = await startWindow(t, ['chat', 'terminal']);
  const terminal = await ShownTerminal.open(page);
  // `cat` writes each finished line to a file, so the test can read exactly which keys arrived,
  // whatever the windows show.
  await terminal.run('cat >typed');
  const words = 'the fullest disk of all the hosts, and what has filled it since yesterday ';
  await desktop.openWindow(async () => {
    await drag(workspace.tab(terminal.id), workspace.zone('detach'));
    await type(words, LETTER_MS);
  });
  // The Enter completes the line; until then `cat` has received nothing and the file stays empty,
  // which keeps the wait below going.
  await type('!\n');
  const typed = await waitFor('the line', () => readFileSync(join(desktop.home.path, 'typed'), 'utf8'));
  assert.match(typed, /!\n$/);
  assert.ok(typed.length > words.length - FEW_LETTERS, typed);
});

test('who lets a dragged tab go outside the window types on in it', async (t) => {
  const { desktop, page, workspace, type } = await startWindow(t, ['chat', 'terminal']);
  const terminal = await ShownTerminal.open(page);
  const { move, onScreen } = await screenPointerOf(desktop, page);
  const { x, y } = onScreen(await pointIn(workspace.tab(terminal.id)));
  await move({ x, y });
  await desktop.display.xdotool('mousedown', 1);
  const preview = page.locator('.drag-overlay__preview');
  let step = 0;
  // Pulls the tab 200 pixels down with small sideways steps, until the preview appears and its
  // count is no longer 0.
  await waitFor('the drag', () => move({ x: x + (step++ % 8), y: y + 200 }).then(() => preview.count()));
  // Ten pixels from the corner of the screen, which lies outside the window.
  await move({ x: SCREEN.width - 10, y: SCREEN.height - 10 });
  await preview.waitFor({ state: 'detached' });
  // The button goes up only after the preview has vanished, that is, once the page has noticed
  // that the pointer left.
  await desktop.display.xdotool('mouseup', 1);
  await page.locator('.drag-overlay').waitFor({ state: 'detached' });
  await type('echo here');
  await terminal.shows(/echo here/);
});

test('a new window takes no keys from where somebody types by then', async (t) => {
  const { desktop, workspace, composer, drag, type } = await startWindow(t, ['chat', 'terminal']);
  const words = 'the fullest disk of all the hosts, and what has filled it since yesterday';
  await desktop.openWindow(async () => {
    await drag(workspace.tabs('terminal'), workspace.zone('detach'));
    // Puts the focus into the composer while the new window is still opening, so the window must
    // not take the keys when it appears.
    await composer.click({ position: { x: 5, y: 5 } });
    await type(words, LETTER_MS);
  });
  await type('!');
  const typed = await waitFor('the end of the words', async () => {
    const text = (await composer.textContent()) ?? '';
    // Answers the text itself once the last key has arrived, and `false` before that, which makes
    // `waitFor` ask again.
    return text.endsWith('!') && text;
  });
  // The `!` counts as well, so with `FEW_LETTERS` at 5 five lost letters still pass and six do
  // not.
  assert.ok(typed.length > words.length - FEW_LETTERS, typed);
});

test('a tab that comes home from a closed window leaves the shown terminal in front', async (t) => {
  const { desktop, page, workspace, type } = await startWindow(t, ['terminal']);
  const guest = await ShownTerminal.open(page);
  const window = await desktop.openWindow(() =>
    workspace.drag(workspace.tab(guest.id), workspace.zone('detach')),
  );
  const active = workspace.tabs('terminal').and(page.locator('[data-active]'));
  // With the guest gone, the tab in front is the terminal that the panel started with; its id is
  // read from the tab because the test did not open it.
  const shown = new ShownTerminal(page, (await active.getAttribute('data-layout-tab-id'))!);
  await shown.view.click();
  // Half a command stands on the line when the other window closes. Only if the second half
  // reaches the same terminal does it print `still here`.
  await type('echo still ');
  await window.evaluate(() => void korvash.windowControls.close());
  await workspace.tab(guest.id).waitFor();
  await type('here\n');
  await shown.shows(/^still here$/m);
});

test('what is typed while a tab goes to a new window never reaches what stays beside it', async (t) => {
  const { desktop, page, workspace, composer, type } = await startWindow(t, ['chat', 'terminal']);
  const moved = await ShownTerminal.open(page);
  const neighbour = await ShownTerminal.open(page);
  const detach = (tab: Locator, text: string) =>
    desktop.openWindow(async () => {
      await workspace.drag(tab, workspace.zone('detach'));
      await type(text);
    });
  await detach(workspace.tab(moved.id), 'echo typed # on the way');
  await workspace.tab(moved.id).waitFor({ state: 'detached' });
  // The neighbour has to be on show before its rows are read, or finding no typed words in them
  // would prove nothing.
  await neighbour.view.waitFor();
  assert.doesNotMatch((await neighbour.rows()).join('\n'), /typed/);

  await page.bringToFront();
  // The id is read before another session is created; that one stays behind, and its composer is
  // the one that must remain empty.
  const [chatId] = await page.evaluate(() => appStore.getOwnedTabIds('chat'));
  await page.evaluate(() => appStore.chat.createSession());
  await detach(workspace.tab(chatId, 'chat'), 'typed on the way');
  await workspace.tab(chatId, 'chat').waitFor({ state: 'detached' });
  assert.equal(await composer.textContent(), '');
});

test('what is typed before a new window has loaded its page stands there once, in order', async (t) => {
  const { desktop, page, workspace, composer, type, press } = await startWindow(t, ['chat', 'terminal']);
  const terminal = await ShownTerminal.open(page);
  const typeMeanwhile = async (kind: 'chat' | 'terminal', work: () => Promise<unknown>) => {
    const { promise: typed, resolve } = Promise.withResolvers<void>();
    // Requests for the page's assets wait until the typing is done, so the new window exists but
    // cannot run its program yet.
    await page.context().route('**/assets/**', (route) => typed.then(() => route.continue()));
    // Both are started without waiting. The page event gives access to the window while its assets
    // are still held back, and the finished window is answered only after their release.
    const [opening, window] = [
      page.context().waitForEvent('page'),
      desktop.openWindow(() =>
        workspace.drag(workspace.tabs(kind).and(page.locator('[data-active]')), workspace.zone('detach')),
      ),
    ];
    // The first callback runs before a frame is painted and the second one in the frame after it,
    // so by then the window has drawn something.
    const drawn = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    await (await opening).evaluate(drawn);
    await work();
    resolve();
    // Waits for the held requests to finish before the rule is removed, so the next call starts
    // without leftovers.
    await page.context().unrouteAll({ behavior: 'wait' });
    return window;
  };

  await terminal.run('cat >typed');
  await type('one');
  const window = await typeMeanwhile('terminal', async () => {
    // The spare `e` is taken back by BackSpace, so the keys must be kept as keys and in order.
    // Capitals, the comma and the plus sign test letters that need Shift or a sign key.
    await type(' Two, threee');
    await press('BackSpace');
    await type(' + four\n');
  });
  await type('five\n');
  const typedFile = join(desktop.home.path, 'typed');
  // `one` was typed before the move, the rest of its line during it and `five` after it. The exact
  // comparison fails on a lost, doubled or swapped key.
  await waitFor('the lines', () => readFileSync(typedFile, 'utf8') === 'one Two, three + four\nfive\n');
  await window.close();

  await page.bringToFront();
  await composer.click();
  await type('Look ');
  const chat = (await typeMeanwhile('chat', () => type('what I wrote'))).locator('.rich-input-editor');
  await type(' here');
  await waitFor('the message', async () => (await chat.textContent()) === 'Look what I wrote here');
});

test('a window that starts without a terminal in its panel holds no keys back for one', async (t) => {
  const { desktop, page, workspace, press } = await startWindow(t, ['terminal']);
  await desktop.openWindow(() => workspace.drag(workspace.tabs('terminal'), workspace.zone('detach')));
  await workspace.tabs('terminal').waitFor({ state: 'detached' });
  // After the reload this window starts with no terminal in its panel, so nothing will come that
  // could release held keys.
  await desktop.reload();
  await page.bringToFront();
  await press('ctrl+k');
  await page.getByRole('dialog').getByRole('combobox').waitFor();
});

test('a terminal that takes long to start takes no keys from where somebody types meanwhile', async (t) => {
  const { page, composer, type } = await startWindow(t, ['chat', 'terminal']);
  // A host without a size keeps the terminal from starting up, for as long as the test needs.
  const hiding = await page.addStyleTag({ content: '.terminal-host { display: none }' });
  const id = await page.evaluate(() => appStore.createLocalTab());
  const terminal = new ShownTerminal(page, id);
  await terminal.view.waitFor({ state: 'attached' });
  // The event is sent by script because a hidden element cannot be clicked. It asks for the
  // terminal first, so the click on the composer after it is the newer wish.
  await terminal.view.locator('.terminal-host > *').first().dispatchEvent('mousedown');
  await composer.click();
  await type('Look');
  await hiding.evaluate((style: HTMLElement) => style.remove());
  await terminal.shows(/[$#] ?$/m);
  // The terminal's own input field now exists, so it has had its chance to take the focus before
  // the last letters are typed.
  await terminal.view.locator('textarea').waitFor({ state: 'attached' });
  await type(' here');
  await waitFor('the message', async () => (await composer.textContent()) === 'Look here');
});

test('a drafted command takes no keys from where somebody types by then', async (t) => {
  const { desktop, page, composer, type, press } = await startWindow(t, ['chat', 'terminal']);
  const terminal = await ShownTerminal.open(page);
  // Stands before the tool call in the script, so the model's answer is held until `release`.
  const thinking = new Pause();
  desktop.model.expect([thinking, { call: 'terminal_command_draft', args: { command: 'echo drafted' } }]);
  await press('ctrl+o');
  await page.getByRole('dialog', { name: 'Command Draft' }).waitFor();
  await type('say something\n');
  await composer.click();
  await type('Look ');
  // Released only when the composer has the focus and half of its text, so the draft arrives in
  // the middle of the typing.
  thinking.release();
  // The command ends its row: it has been put on the line but waits there for an Enter.
  await terminal.shows(/echo drafted$/m);
  await type('here');
  await waitFor('the message', async () => (await composer.textContent()) === 'Look here');
});

test('a program that fills the screen gets Ctrl+O and Ctrl+F, and only the right button pastes', async (t) => {
  const { page, type, press } = await startWindow(t, ['chat', 'terminal']);
  const terminal = await ShownTerminal.open(page);
  // Raw mode hands over each key as a byte and the alternate screen is the one that full-screen
  // programs use. `head` takes exactly two bytes, `od` writes them down in hex, and they are shown
  // once the normal screen is back.
  await terminal.run(
    `stty raw -echo; printf '\\e[?1049hready'; head -c 2 | od -An -tx1 >seen; stty sane; printf '\\e[?1049l'; cat seen`,
  );
  // `ready` is printed after raw mode is set, so the keys below cannot arrive too early.
  await terminal.shows(/^ready$/m);
  await press('ctrl+o', 'ctrl+f');
  // Ctrl+O is the byte 0f and Ctrl+F is 06: both went to the program, and neither opened a draft
  // or a find bar.
  await terminal.shows(/^ 0f 06$/m);
  assert.equal(await page.locator('.command-draft, .panel-find-bar').count(), 0);

  // The text ends in a line break, so an unwanted paste would run at once and leave `pasted` among
  // the rows read below.
  await page.evaluate(() => navigator.clipboard.writeText('echo pasted\n'));
  await press('Menu');
  await page.getByRole('menuitem', { name: 'Paste' }).waitFor();
  await press('Escape', 'ctrl+shift+i', 'ctrl+shift+j');
  await type('echo typed\n');
  await terminal.shows(/^typed$/m);
  assert.doesNotMatch((await terminal.rows()).join('\n'), /pasted/);
  // The program has ended, so the same shortcut now belongs to the window and opens the find bar.
  await press('ctrl+f');
  await page.locator('.panel-find-bar input:focus').waitFor();
  await press('shift+Tab');
  await page.locator('.panel-header button:focus').waitFor();
});

test('a Russian keyboard has all shortcuts, by the places of their keys', async (t) => {
  const { desktop, page, directory, press } = await startWindow(t, ['filesystem', 'fileEditor']);
  const file = join(directory, 'a.txt');
  writeFileSync(file, '');
  const panel = filePanelOf(page);
  await panel.open(directory);
  await panel.row('a.txt').dblclick();
  await page.locator('.file-editor__text textarea').click();
  // Changed only after the file is open and its text has the focus; from here on the keys are
  // named by their Russian letters.
  await desktop.display.useKeyboard('ru');
  // `Cyrillic_ef` lies where A is and types `ф`; `Cyrillic_yeru` lies where S is, so with Ctrl it
  // saves.
  await press('Cyrillic_ef', 'ctrl+Cyrillic_yeru');
  await waitFor('the save', () => readFileSync(file, 'utf8') === 'ф');
  await panel.row('a.txt').click();
  // These are the places of C and V: the file is copied and pasted into its own directory, where
  // the name is taken, so a question about it appears.
  await press('ctrl+Cyrillic_es', 'ctrl+Cyrillic_em');
  await page.getByRole('alertdialog').getByText('a.txt').waitFor();
  // `Cyrillic_a` lies where F is and opens the find bar; `Cyrillic_el` below lies where K is and
  // opens the palette.
  await press('Escape', 'ctrl+Cyrillic_a');
  await page.locator('.panel-find-bar').waitFor();
  await press('Escape', 'ctrl+Cyrillic_el');
  await page.locator('.command-palette').waitFor();
});
