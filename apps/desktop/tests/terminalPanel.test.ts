import assert from 'node:assert/strict';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import type { Page } from 'playwright-core';
import { FILESYSTEM_PANEL_DRAG_MIME } from '../pages/filesystem/dragPayload.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

const DRAFT = 'terminal_command_draft';

const clipboard = (page: Page) => page.evaluate(() => navigator.clipboard.readText());
const menuItem = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true });

test("find counts and steps, and only the user's own selection reaches the clipboard", async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const other = await ShownTerminal.open(page);
  const terminal = await ShownTerminal.open(page);
  await terminal.run(`printf '%s\\n' chosen {Nee,nee,NEE}dle`);
  const word = await terminal.pointAt('chosen');
  const focusedPanel = page.locator('.panel-leaf[data-focused]');
  await page.locator('.rich-input-editor').click();
  assert.equal(await focusedPanel.getAttribute('data-layout-panel-kind'), 'chat');
  await page.mouse.dblclick(word.x, word.y);
  assert.equal(await focusedPanel.getAttribute('data-layout-panel-kind'), 'terminal');
  await waitFor('the copy', async () => (await clipboard(page)) === 'chosen');
  assert.equal(await page.evaluate((id) => appStore.getTerminalSelection(id), terminal.id), 'chosen');

  await page.keyboard.press('Control+f');
  const field = page.getByRole('textbox', { name: 'Find in terminal...' });
  const counts = (text: string) => page.locator('.panel-find-bar').getByText(text).waitFor();
  await field.fill(' needle ');
  await counts('1/3');
  await page.getByRole('button', { name: 'Next match' }).click();
  await counts('2/3');
  await field.press('Shift+Enter');
  await field.press('ArrowUp');
  await counts('3/3');
  const [bar, screen] = [page.locator('.panel-find-bar'), terminal.view.locator('.xterm-screen')];
  const { y, height } = (await bar.boundingBox())!;
  assert.ok((await screen.boundingBox())!.y >= y + height, 'The bar covers the first row.');
  assert.deepEqual(await seriousViolations(page), []);
  await other.select();
  await counts('No results');
  await terminal.select();
  await counts('/3');
  await field.press('Escape');
  assert.equal(await terminal.view.locator('.xterm-find-result-decoration').count(), 0);

  await terminal.run(`clear; for n in 1 2 3; do echo "ERR $n"; [ $n = 2 ] || seq 100; done; echo EN""D`);
  await terminal.shows(/^END$/m);
  await page.keyboard.press('Control+f');
  // Nothing in view has it, so it is the newest above.
  await page.keyboard.type('ERR ');
  await counts('3/3');
  const firstRow = () =>
    page.evaluate((id) => terminalRuntimes.get(id)!.term.buffer.active.viewportY, terminal.id);
  const row = await firstRow();
  await field.press('Enter');
  assert.equal(await firstRow(), row, 'Enter leads from the newest match to the oldest.');
  await field.press('Escape');
  await terminal.run(`clear; echo chosen`);

  const click = (button: 'middle' | 'right') => page.mouse.click(word.x, word.y + 200, { button });
  await click('right');
  await terminal.shows(/[$#] chosen$/m);

  await page.keyboard.press('Control+u');
  await terminal.run(`printf '\\e[?1000;1006hready\\n'; cat -v`);
  await terminal.shows(/^ready$/m);
  await click('middle');
  await terminal.shows(/\[<1;\d+;\d+m/);
  await click('right');
  await terminal.shows(/\[<2;\d+;\d+m/);
  await page.evaluate(() => navigator.clipboard.writeText('shifted'));
  await page.keyboard.down('Shift');
  await click('right');
  await page.keyboard.up('Shift');
  await terminal.shows(/^(\^\[\[<[12];\d+;\d+[Mm]){4}shifted$/m);
});

test('in a pager, a notch of the wheel moves three lines, and a drag over the same rows copies each page', async (t) => {
  const { page } = await startDesktop(t);
  const terminal = await ShownTerminal.open(page);
  await terminal.run('seq -f "line %g" 200 | less');
  const { x, y } = await terminal.pointAt('line 1');
  const { width } = (await terminal.view.locator('.xterm-screen').boundingBox())!;
  await page.mouse.move(x, y);
  await page.mouse.wheel(0, 120);
  await terminal.shows(/^line 4\n/);
  for (let turned = 0; turned < 2; turned++) {
    const [first] = await terminal.rows();
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + width, y);
    await page.mouse.up();
    await waitFor(`the copy of "${first}"`, async () => (await clipboard(page)) === first);
    await page.keyboard.press('Space');
    await waitFor('the next page', async () => (await terminal.rows())[0] !== first);
  }
});

test('the menu copies, pastes and renames; links open; drops are typed; settings apply at once', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const terminal = await ShownTerminal.open(page);
  const closed = await ShownTerminal.open(page);
  await page.evaluate((id) => appStore.closeTab(id), closed.id);
  await terminal.select();
  const { cols } = await terminal.size();
  await page.evaluate(() =>
    appStore.setTerminalSettings({ rightClickToPaste: false, copyOnSelect: false, fontSize: 20 }),
  );
  await waitFor('the larger font', async () => (await terminal.size()).cols < cols);
  await terminal.run(
    `clear; printf 'word\\nhttps://a.example/\\n\\e]8;;https://b.example/\\e\\\\link\\e]8;;\\e\\\\\\n'; stty size`,
  );
  const size = await terminal.size();
  await terminal.shows(new RegExp(`^${size.rows} ${size.cols}$`, 'm'));

  const opened: string[] = [];
  for (const [text, address] of [
    ['https://a', 'https://a.example/'],
    ['link', 'https://b.example/'],
  ] as const) {
    const { x, y } = await terminal.pointAt(text);
    await page.mouse.move(x + 200, y + 200);
    await page.mouse.move(x, y);
    await terminal.view.getByTitle(`${address}\nCtrl+click opens it`, { exact: true }).waitFor();
    for (const clickCount of [1, 2, 3]) await page.mouse.click(x, y, { clickCount });
    await page.keyboard.down('Control');
    await page.mouse.click(x, y);
    await page.keyboard.up('Control');
    opened.push(address);
    await waitFor(address, () => desktop.home.opened().includes(address));
    assert.deepEqual(desktop.home.opened(), opened);
  }

  const { x, y } = await terminal.pointAt('word');
  const choose = async (name: string) => {
    await page.mouse.click(x, y, { button: 'right' });
    await menuItem(page, name).click();
  };
  await page.mouse.dblclick(x, y);
  for (const copy of [() => choose('Copy'), () => page.keyboard.press('Control+Shift+C')]) {
    await page.evaluate(() => navigator.clipboard.writeText('other'));
    await copy();
    await waitFor('the copy', async () => (await clipboard(page)) === 'word');
  }
  await page.evaluate(() => navigator.clipboard.writeText('other'));
  await page.mouse.dblclick(x, y);
  await choose('Paste');
  await terminal.shows(/[$#] word$/m);
  await choose('Rename');
  await page.getByRole('textbox', { name: 'Rename' }).fill(' build ');
  await page.keyboard.press('Enter');
  await page.locator('.panel-tab').getByText('build', { exact: true }).waitFor();

  const input = await page.context().newCDPSession(page);
  for (const sourceTerminalId of ['another', terminal.id]) {
    const payload = {
      version: 1,
      sourceTerminalId,
      entries: [{ name: 'x', path: `/${sourceTerminalId.slice(0, 1)} x` }],
    };
    const data = {
      items: [{ mimeType: FILESYSTEM_PANEL_DRAG_MIME, data: JSON.stringify(payload) }],
      dragOperationsMask: 1,
    };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await input.send('Input.dispatchDragEvent', { type, x, y, data });
  }
  await terminal.shows(/[$#] word'?\/l\\? x'? $/m);

  await terminal.focus();
  await page.evaluate(() => navigator.clipboard.writeText('-pasted\x1b[201~\x03\n-unasked'));
  await page.keyboard.press('Shift+Insert');
  await terminal.shows(/[$#] word.* -pasted\[201~\n-unasked$/m);
  assert.equal(await terminal.view.locator('textarea').inputValue(), '');
});

test('a broadcast group gets what is typed, and neither answers nor mouse reports', async (t) => {
  const { page } = await startDesktop(t);
  const listener = await ShownTerminal.open(page);
  await listener.run('clear; cat -v');
  await listener.shows(/^\s*$/);
  const speaker = await ShownTerminal.open(page);
  await speaker.run(`printf '\\e[?1000;1004;1006hready\\n'; read; printf '\\e[5n'; cat -v`);
  await speaker.shows(/ready$/m);
  const titles = await page.evaluate(
    (ids) => ids.map((id) => appStore.getTerminalTab(id)!.title),
    [listener.id, speaker.id],
  );
  for (const label of ['Broadcast input: Off', ...titles.map((title) => `Broadcast group: ${title}`)]) {
    await page.evaluate('__tovrelTogglePalette()');
    await page.getByRole('option', { name: label }).click();
  }
  await speaker.view.getByText(`Also typed into ${titles[0]}`).waitFor();
  await page.locator('.panel-tab').getByRole('img', { name: 'Gets what is typed' }).nth(1).waitFor();
  await speaker.run('one');
  await speaker.shows(/\[0n/);
  await speaker.view.click();
  await speaker.shows(/\[<0;\d+;\d+m/);
  await speaker.run('two');
  await listener.shows(/two\ntwo/);
  assert.equal((await listener.rows()).join(' ').trim(), 'one one two two');
  await speaker.view.getByRole('button', { name: 'Stop' }).click();
  await page.keyboard.type('three\n');
  await speaker.shows(/three\n.*three/);
  assert.doesNotMatch((await listener.rows()).join(' '), /three/);
  assert.equal(await page.getByText('Also typed into').count(), 0);
});

test('a connection that is opened from the palette takes the keys', async (t) => {
  const lab = {
    ...{ id: 'lab', name: 'lab', host: '127.0.0.1', port: 1, username: 'ops' },
    ...{ authMethod: 'password' as const, password: 'x' },
  };
  const { page } = await startDesktop(t, { settings: { connections: { ssh: [lab] } } });
  await page.locator('.rich-input-editor').click();
  await page.evaluate('__tovrelTogglePalette()');
  await page.keyboard.type('Open SSH');
  await page.keyboard.press('Enter');
  await page.locator('.terminal-view[data-terminal-id^="ssh"] textarea:focus').waitFor({ state: 'attached' });
});

test('a tab that is split off takes the keys, by pointer and by menu', async (t) => {
  const { page } = await startDesktop(t);
  const { drag, panels, tab } = workspaceOf(page);
  const dragged = await ShownTerminal.open(page);
  const chosen = await ShownTerminal.open(page);
  const hasKeys = (terminal: ShownTerminal) =>
    terminal.view.locator('textarea:focus').waitFor({ state: 'attached' });
  await drag(tab(dragged.id), panels('terminal'), 0.5, 0.95);
  await hasKeys(dragged);
  await tab(dragged.id).click({ button: 'right' });
  await menuItem(page, 'Split Right').and(page.locator(':disabled')).waitFor();
  await page.keyboard.press('Escape');
  await tab(chosen.id).click({ button: 'right' });
  await menuItem(page, 'Split Right').click();
  await hasKeys(chosen);
});

test('a tab that comes to light in a lower panel shows what is typed into it', async (t) => {
  const { page } = await startDesktop(t);
  const uncovered = await ShownTerminal.open(page);
  await uncovered.run('seq 30');
  await uncovered.shows(/^30$/m);
  const { id } = await ShownTerminal.open(page);
  await workspaceOf(page).tab(id).click({ button: 'right' });
  await menuItem(page, 'Split Down').click();
  await uncovered.view.click();
  await page.keyboard.type('typed');
  await uncovered.view.locator('.xterm-rows').getByText('typed').waitFor();
});

test('a double click on the cross of a tab closes that one, and asks nothing', async (t) => {
  const { page } = await startDesktop(t);
  const { tab, tabs } = workspaceOf(page);
  const opened = [await ShownTerminal.open(page), await ShownTerminal.open(page)];
  const count = await tabs('terminal').count();
  await tab(opened[0].id).hover();
  await tab(opened[0].id).getByRole('button', { name: 'Close' }).dblclick();
  await tab(opened[0].id).waitFor({ state: 'detached' });
  await opened[1].run('echo still here');
  await opened[1].shows(/^still here$/m);
  assert.deepEqual(
    [await tabs('terminal').count(), await page.getByRole('alertdialog').count()],
    [count - 1, 0],
  );
});

test('quick clicks on the cross close tab after tab, however long the host looks for work in them', async (t) => {
  const { page } = await startDesktop(t);
  // So narrow that the strip is scrolled, and would move as it gets shorter.
  await page.setViewportSize({ width: 1000, height: 700 });
  const { tab } = workspaceOf(page);
  const opened = [];
  while (opened.length < 4) opened.push(await ShownTerminal.open(page));
  const [idle, typed, last, left] = opened;
  await typed.select();
  await page.keyboard.type('sudo rm');
  const answer = await page.evaluateHandle(() => {
    const { holdWork } = korvash.terminal;
    const { promise, resolve } = Promise.withResolvers<void>();
    korvash.terminal.holdWork = (ids) => promise.then(() => holdWork(ids));
    return resolve;
  });
  await tab(idle.id).hover();
  // Each press of the button takes as long as the pause behind it.
  await tab(idle.id).getByRole('button', { name: 'Close' }).click({ clickCount: 3, delay: 100 });
  await tab(last.id).waitFor({ state: 'detached' });
  await answer.evaluate((resolve) => resolve());
  const question = page.getByRole('alertdialog', { name: 'Close Terminal' });
  await question.getByRole('button', { name: 'Cancel' }).last().click();
  await tab(typed.id).waitFor();
  await page.waitForFunction((ids) => ids.every((id) => !appStore.getTerminalTab(id)), [idle.id, last.id]);
  await tab(left.id).waitFor();
});

test('a drafted command waits at the prompt; one whose lines would run asks first', async (t) => {
  const desktop = await startDesktop(t);
  const { page, model } = desktop;
  const terminal = await ShownTerminal.open(page);
  const popover = page.getByRole('dialog', { name: 'Command Draft' });
  const openFromMenu = async () => {
    await page.locator('.terminal-panel').getByRole('button', { name: 'Show more' }).click();
    await menuItem(page, 'Command Draft').click();
  };
  const submit = async (prompt: string) => {
    await popover.waitFor();
    await page.keyboard.type(prompt);
    await page.keyboard.press('Enter');
  };

  await page.keyboard.press('Control+o');
  await submit(' ');
  assert.ok(await popover.getByRole('button', { name: 'Generate' }).isDisabled());
  await popover.getByRole('combobox').click();
  await page.getByRole('option').click();
  assert.deepEqual(await seriousViolations(page), []);
  await page.keyboard.press('Escape');
  await popover.waitFor({ state: 'detached' });

  const thinking = new Pause();
  model.expect([thinking, { call: DRAFT, args: { command: 'echo a$((1+1))\necho b' } }]);
  await page.keyboard.press('Control+o');
  await submit('two lines');
  await page.getByText('Drafting Command').waitFor();
  await openFromMenu();
  assert.equal(await popover.count(), 0);
  thinking.release();
  await popover.waitFor();
  await terminal.shows(/[$#] echo a\$\(\(1\+1\)\)\necho b$/m);
  await terminal.view.click({ position: { x: 400, y: 10 } });
  await popover.waitFor({ state: 'detached' });
  await page.keyboard.press('Control+c');
  await terminal.run('clear; cat');
  await terminal.shows(/^\s*$/);

  for (const [command, answer] of [
    ['no\nway', 'Cancel'],
    ['first\nlast', 'Paste and Run'],
  ] as const) {
    model.expect([{ call: DRAFT, args: { command } }]);
    await openFromMenu();
    await submit('again');
    await page.getByRole('alertdialog').getByText(command).waitFor();
    await page.getByRole('alertdialog').getByText(answer, { exact: true }).click();
  }
  await terminal.shows(/^first\n(?=.*first)(?=.*last)/s);
  assert.doesNotMatch((await terminal.rows()).join(), /no|way/);
});

test('a tab that cannot start says why; one that gave up reconnecting retries on a click', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  // The host lists its tabs at moments of its own, and would take back the states that this test makes up.
  await page.addInitScript(() =>
    Object.defineProperty(globalThis, 'korvash', {
      configurable: true,
      set(bridge: typeof korvash) {
        bridge.terminal.onTabsUpdated = () => () => {};
        Object.defineProperty(globalThis, 'korvash', { value: bridge });
      },
    }),
  );
  await desktop.reload();
  const terminal = await ShownTerminal.open(page);
  const id = await page.evaluate(async () => {
    await Promise.all(appStore.terminalTabs.map(appStore.startTerminalRuntime));
    korvash.terminal.createTab = () => Promise.reject(new Error('No such shell.'));
    return appStore.createLocalTab();
  });
  const failed = new ShownTerminal(page, id);
  await failed.shows(/No such shell\./);
  await page.locator(`[data-layout-tab-id="${id}"]`).getByRole('img', { name: 'exited' }).waitFor();

  const retried = await page.evaluateHandle(async (id) => {
    const ids: string[] = [];
    const { terminals } = await korvash.terminal.list();
    korvash.terminal.reconnect = async (id) => ({ id: ids[ids.push(id) - 1]! });
    const gaveUp = {
      type: 'ssh',
      runtimeState: 'exited',
      reconnectState: { scheduled: false, attempt: 5, attempts: 5, nextDelayMs: 0, gaveUp: true },
    } as const;
    korvash.terminal.list = async () => ({
      terminals: terminals.map((tab) => (tab.id === id ? { ...tab, ...gaveUp } : tab)),
    });
    appStore.reconcileTerminalTabs(await korvash.terminal.list());
    return ids;
  }, terminal.id);
  await page.getByRole('img', { name: 'reconnect failed — click to retry' }).click();
  assert.deepEqual(await retried.jsonValue(), [terminal.id]);
});
