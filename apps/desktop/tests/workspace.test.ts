/*
 * Exercises the workspace of tabs and panels in a running desktop app, by pointer, by keyboard and
 * across windows, restarts and a crash. Most tests open three terminals, act through the workspace
 * driver and then compare which tab ids stand in which panel, written as one inner list per panel.
 * Where the screen does not tell enough, they read or set the page's `appStore` and `korvash`
 * directly. State changes arrive with a delay, so a check that follows an action usually waits for
 * its result. A page object is bound to one window, so tests with several windows build a driver
 * for each.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { type TestContext, test } from 'node:test';
import { promisify } from 'node:util';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { HOST_MAIN } from '@tovrel/testing/desktop/HostProcess.ts';
import { type DesktopOptions, startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Locator, Page } from 'playwright-core';
import { managerOf } from './drivers/connectionsDriver.ts';
import { column, row, treeOf } from './drivers/layoutSketch.ts';
import { leaveClosingToHost, pointIn, workspaceOf } from './drivers/workspaceDriver.ts';

/**
 * The fixed window size matters to the tests that measure in pixels. The returned object merges
 * the driver's helpers with the ids of the three terminals in the order they were opened.
 */
async function openWorkspace(t: TestContext, options?: DesktopOptions, size = { width: 1400, height: 800 }) {
  const desktop = await startDesktop(t, options);
  await desktop.page.setViewportSize(size);
  const workspace = workspaceOf(desktop.page);
  return { desktop, ...workspace, terminalIds: await workspace.openTerminals(3) };
}

/**
 * Wraps a sketched layout in the shape of the settings, so that the app starts with it instead of
 * being dragged into it.
 */
const storing = (root: Parameters<typeof treeOf>[0]) => ({ layout: { v2: { ...treeOf(root) } } });
const widthOf = async (element: Locator) => (await element.boundingBox())!.width;
/** The button of a question that has stood long enough to take a key. */
const answerable = (page: Page, name: string) =>
  page.getByRole('alertdialog').getByRole('button', { name, exact: true, disabled: false });
const choose = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true }).click();

test('with the pointer, tabs are reordered, split off and thrown away, and panels swapped and resized', async (t) => {
  const { page, panels, tab, drag, zone, button, showing, stashedDrags, terminalIds } =
    await openWorkspace(t);
  const [a, b, c] = terminalIds;
  const chat = panels('chat');
  // A handle stays bound to this very node. If the swap below rebuilt the chat's view, the node
  // would be out of the document and `isConnected` false, even though an equal header were on
  // screen.
  const chatHeader = await chat.locator('.panel-header').elementHandle();

  // A drop at a tenth of the tab's width counts as before it, so `[a, b, c]` becomes `[c, a, b]`.
  await drag(tab(c), tab(a), 0.1);
  await showing('terminal', [[c, a, b]]);
  // The drop on the middle of the chat must leave the terminal tab free to be dragged again; the
  // one near the lower edge, 0.95 down, gives it a panel of its own.
  await drag(tab(a), chat, 0.5, 0.5);
  await drag(tab(a), chat, 0.5, 0.95);
  await showing('terminal', [[a], [c, b]]);
  await tab(b).click({ button: 'right' });
  await choose(page, 'Split Down');
  await showing('terminal', [[a], [c], [b]]);

  // Panels are found by a tab they hold, since their positions change. The chat and the panel of
  // `b` trade places, which moves `b` from last to first in the order of terminal panels.
  await drag(
    chat.locator('.panel-header__grip'),
    panels('terminal').filter({ has: page.locator(`[data-layout-tab-id="${b}"]`) }),
  );
  await showing('terminal', [[b], [a], [c]]);
  assert.equal(
    await chatHeader!.evaluate((header) => header.isConnected),
    true,
    'the view was never mounted anew',
  );

  await drag(tab(b), zone('trash'));
  await page
    .getByRole('alertdialog', { name: 'Close Terminal' })
    .getByRole('button', { name: 'Close', exact: true })
    .click();
  await showing('terminal', [[a], [c]]);

  const divider = page.locator('.split-divider[aria-orientation="vertical"]');
  const { x, y } = await pointIn(divider, 0.5, 0.25);
  const before = await widthOf(chat);
  // The divider is gripped 3 px to the right of the measured point and ends 97 px to the left of
  // it, so the chat gains exactly 100 px. The detour to 1399, the last column of the window, must
  // not spoil that sum although the width stops at 292 on the way.
  await page.mouse.move(x + 3, y);
  await page.mouse.down();
  await page.mouse.move(1399, y, { steps: 3 });
  await waitFor('the least width', async () => (await widthOf(chat)) === 292);
  await page.mouse.move(x - 97, y, { steps: 3 });
  await page.mouse.up();
  await waitFor('the dragged width', async () => (await widthOf(chat)) === before + 100);
  await divider.press('End');
  await waitFor('the least width, by the keyboard', async () => (await widthOf(chat)) === 292);

  // Throwing the panel away must keep its session: the button then brings back a panel for the one
  // that exists, and the count stays at 1.
  await drag(chat.locator('.panel-header__grip'), zone('trash'));
  await chat.waitFor({ state: 'detached' });
  await button('Chat · New Chat Session').click();
  await chat.waitFor();
  assert.equal(
    await page.evaluate(() => appStore.chat.sessions.length),
    1,
    'the chat got its panel back, and no twin',
  );
  assert.deepEqual(await stashedDrags(), []);
});

test('a narrow panel stacks its tabs into a menu, in which they are chosen, reordered and closed', async (t) => {
  // A share of 19 out of 100 leaves the terminal panel too narrow for three tabs side by side, so
  // they collapse into one button with a count.
  const { page, tabs, button, drag, terminalIds } = await openWorkspace(t, {
    settings: storing(row(['A', 'chat'], [19, 81])),
  });
  const [a, b, c] = terminalIds;
  const menuRow = (id: string) => page.locator(`.panel-tab-row[data-layout-tab-id="${id}"]`);
  const order = () => page.evaluate(() => appStore.layout.getPanelTabIds('A').join());
  // Measured while the first tab is shown and compared after another is chosen, so the compact tab
  // must not change its width with its content.
  const width = await widthOf(tabs('terminal'));

  await button('3 stacked tabs').click();
  await menuRow(c).locator('[aria-checked="true"]:focus').waitFor();
  // A drop at 0.2 of the row's height falls in its upper part and puts `c` before `a`.
  await drag(menuRow(c), menuRow(a), 0.5, 0.2);
  await waitFor('the new order', async () => (await order()) === [c, a, b].join());
  await menuRow(a).getByRole('menuitemradio').focus();
  // Enter is pressed anew at every look, because a press too soon after the drag may do nothing.
  // The row was focused once beforehand, and the loop ends when `a` is the tab shown.
  await waitFor('a click to count again after the drag', async () => {
    await page.keyboard.press('Enter');
    return (await tabs('terminal').getAttribute('data-layout-tab-id')) === a;
  });
  assert.equal(await widthOf(tabs('terminal')), width);

  await button('3 stacked tabs').click();
  await menuRow(b).getByRole('menuitem', { name: 'Close' }).press('Enter');
  await answerable(page, 'Close').press('Enter');
  await button('2 stacked tabs').waitFor();
  // Once the row is gone, the focus must land on the menu's own button and not get lost with the
  // closed row.
  await page.locator('.korvash-compact-tab-menu:focus').waitFor();
});

test('a tab closes at once while its shell is idle, and asks while something runs in it', async (t) => {
  const { page, tab, terminalIds } = await openWorkspace(t);
  const [a, b] = terminalIds as [string, string];
  const holdsWork = (id: string) => page.evaluate((id) => korvash.terminal.holdWork([id]), id);
  const type = (id: string, keys: string) =>
    page.evaluate(([id, keys]) => korvash.terminal.write(id!, keys!), [id, keys]);
  // Both shells have to be idle first, or closing `a` would raise a question too. Ctrl-C is sent
  // again at each look, which also drops anything left on the line, until the shell reports no
  // work.
  for (const id of [a, b])
    await waitFor('an empty line', async () => {
      await type(id, '\x03');
      return !(await holdsWork(id));
    });
  await type(b, 'sleep 100\n');
  // Both tabs are asked to close before either result is checked: `a` has to vanish by itself,
  // while `b` waits for an answer.
  for (const id of [a, b]) await tab(id).getByRole('button', { name: 'Close' }).click();
  await tab(a).waitFor({ state: 'detached' });
  const question = page.getByRole('alertdialog', { name: 'Close Terminal' });
  // Escape counts as a no, so the question goes and `b` with its running command stays.
  await answerable(page, 'Close').press('Escape');
  await question.waitFor({ state: 'detached' });
  assert.equal(await tab(b).count(), 1);
});

test('when a tab is closed by keyboard, the one that is shown then takes the keys', async (t) => {
  const { page, tab, terminalIds } = await openWorkspace(t);
  const [, b, c] = terminalIds;
  await tab(c).getByRole('button', { name: 'Close' }).press('Enter');
  await answerable(page, 'Close').press('Enter');
  await tab(c).waitFor({ state: 'detached' });
  // Closing `c`, the last tab, shows its neighbour `b`. The wait asks that the focused textarea be
  // in the document, not that it be visible.
  await page.locator(`.terminal-view[data-terminal-id="${b}"] textarea:focus`).waitFor({ state: 'attached' });
});

test('the shown one of many tabs stays in sight when the names of the others come in', async (t) => {
  const { page } = await startDesktop(t);
  // Of twelve sessions the last one is made active, the place where growing names to its left
  // would push it out of sight first.
  const shownId = await page.evaluate(() => {
    const { chat, layout } = appStore;
    const ids = Array.from({ length: 12 }, () => chat.createSession('a'));
    layout.setPanelActiveTab(layout.getPrimaryPanelId('chat')!, ids.at(-1)!);
    return ids.at(-1)!;
  });
  const strip = workspaceOf(page).panels('chat').locator('.panel-tabs');
  const shown = workspaceOf(page).tab(shownId, 'chat');
  await shown.waitFor();
  await page.evaluate(() => {
    for (const { id } of appStore.chat.sessions) appStore.chat.applyTitle(id, 'Which disk is the fullest?');
  });
  // The first condition proves that the strip really overflows, to more than twice its visible
  // width; without it the test could pass before the long names are drawn. One pixel on either
  // side allows for rounding.
  await page.waitForFunction(
    ([strip, shown]) => {
      const [around, tab] = [strip!.getBoundingClientRect(), shown!.getBoundingClientRect()];
      return (
        strip!.scrollWidth > 2 * around.width && tab.right <= around.right + 1 && tab.left >= around.left - 1
      );
    },
    [await strip.elementHandle(), await shown.elementHandle()] as const,
  );
});

test('the tab list brings a tab forward, and gives one without a panel its own', async (t) => {
  const { page, panels, tab, button, showing, terminalIds } = await openWorkspace(t);
  const [a, b, c] = terminalIds;
  await button('Tab List · Open Tab List').click();
  const listed = (id: string) => panels('listPanel').locator(`[data-layout-tab-id="${id}"] > button`);
  await listed(b).click();
  await tab(b).locator('[aria-current="true"]').waitFor();
  // A double click keeps `a` in its panel but moves it to the end, from `[a, b, c]` to `[b, c,
  // a]`.
  await listed(a).dblclick();
  await showing('terminal', [[b, c, a]]);

  // Closing the panel ends no terminal: the list still offers all three, and a click on one brings
  // the panel back with its tabs in their former order.
  await panels('terminal').getByRole('button', { name: 'Panel Menu' }).press('Enter');
  await choose(page, 'Close Panel');
  await showing('terminal', []);
  await listed(a).click();
  await showing('terminal', [[b, c, a]]);
});

test('after a restart the layout and its slots are as they were left', async (t) => {
  const { desktop, page, tab, button, terminalIds } = await openWorkspace(t);
  // Waits for the dialog to go before looking for the numbered button, so that the next save
  // starts from an uncovered page.
  const saveSlot = async (number: number) => {
    await button('Save Current Layout').click();
    await button('Save').click();
    await page.getByRole('alertdialog').waitFor({ state: 'detached' });
    await button(`Saved Layout ${number}`).waitFor();
  };
  // All three slots are taken before the layout changes, so slot 1 keeps the three terminals in
  // one panel and no monitor.
  await saveSlot(1);
  await saveSlot(2);
  await saveSlot(3);
  await button('Saved Layout 2').click({ button: 'right' });
  await choose(page, 'Delete');
  await button('Delete').click();
  await tab(terminalIds[0]).click({ button: 'right' });
  await choose(page, 'Split Up');
  await button('Monitor · Open Resource Monitor').click();

  // Goes through `desktop.page` at each call, because the restart brings a new page and the `page`
  // taken at the start belongs to the old one.
  const state = () =>
    desktop.page.evaluate(() => {
      const { tree, persistence } = appStore.layout;
      const slots = persistence.savedLayoutSlots.map(({ id, snapshot }) => [id, snapshot.v2.root]);
      const terminals = appStore.layout.getPanelIdsByKind('terminal').map(appStore.layout.getPanelTabIds);
      return { root: tree.root, terminals, slots, active: persistence.activeSavedLayoutId };
    });
  // The last change has no time for its ordinary write.
  await page.evaluate(() => {
    appStore.layout.persistence.holdWrites();
    appStore.layout.setSplitSizes(appStore.layout.tree.root.id, [25, 75]);
  });
  const left = await state();
  await desktop.restart();
  const found = await state();
  // The second remaining slot is left out of this comparison, since it may change on the way: slot
  // 3, saved last, is expected to have taken over the final layout, while slot 1 must be
  // untouched.
  assert.deepEqual({ ...found, slots: found.slots[0] }, { ...left, slots: left.slots[0] });
  assert.deepEqual(found.slots[1], ['layout-slot-3', left.root]);

  const again = workspaceOf(desktop.page);
  await again.button('Saved Layout 1').click();
  await again.showing('terminal', [terminalIds]);
  await again.showing('monitor', []);
});

test('a tab goes to a new window, stays there through a reload of either, and comes home with a new one when that closes', async (t) => {
  const { desktop, tab, drag, zone, showing, terminalIds } = await openWorkspace(t);
  const [a, b, c] = terminalIds;
  // The action is passed as a function so that the new window can be awaited around it; the drop
  // on the zone is what opens it.
  const other = workspaceOf(await desktop.openWindow(() => drag(tab(b), zone('detach'))));
  await other.showing('terminal', [[b]]);
  await showing('terminal', [[a, c]]);
  await desktop.reload(other.page);
  await other.showing('terminal', [[b]]);
  await showing('terminal', [[a, c]]);
  await desktop.reload();
  await showing('terminal', [[a, c]]);

  const opened = await other.page.evaluate(() => appStore.createLocalTab());
  // The main window has to know the new terminal before its panels are checked. Otherwise the
  // check could pass merely because the news had not arrived yet.
  await desktop.page.waitForFunction((id) => appStore.getTerminalTab(id), opened);
  await other.showing('terminal', [[b, opened]]);
  await showing('terminal', [[a, c]]);
  // With `void` the call returns at once instead of waiting for a promise from a page that is
  // about to disappear.
  await other.page.evaluate(() => void korvash.windowControls.close());
  // Homecoming tabs are added behind those that stayed, in the order they had in the other window.
  await showing('terminal', [[a, c, b, opened]]);
});

test('a window with unsaved text asks before it closes, and keeps its tabs when the user stays', async (t) => {
  const { desktop, tab, drag, zone, showing, terminalIds } = await openWorkspace(t);
  const [a, b, c] = terminalIds;
  const other = workspaceOf(await desktop.openWindow(() => drag(tab(b), zone('detach'))));
  // The browser asks only in a page that the user has touched.
  await other.tab(b).click();
  await other.page.evaluate(
    (terminalId) =>
      appStore.fileEditor.restoreSnapshot({ terminalId, filePath: '/motd', mode: 'text', dirty: true }),
    b,
  );
  leaveClosingToHost(other.page);
  const question = other.page.getByRole('alertdialog', { name: 'Close Window' });
  // Cancel comes first. The second round finds the main window still at `[a, c]`, which shows that
  // the refusal moved nothing, and the tab comes home after the agreed close.
  for (const answer of ['Cancel', 'Close']) {
    await other.page.evaluate(() => void korvash.windowControls.close());
    await question.getByText('/motd').waitFor();
    await showing('terminal', [[a, c]]);
    await question.getByRole('button', { name: answer }).last().click();
  }
  await showing('terminal', [[a, c, b]]);
});

test('the main window names the commands that would end with it and the forms that are not saved, and closes when the user agrees', async (t) => {
  const { desktop, page, tab, terminalIds } = await openWorkspace(t);
  leaveClosingToHost(page);
  await tab(terminalIds[1]).click();
  // `\x15` is Ctrl-U and empties the input line, so that the command is reported exactly as `sleep
  // 888`.
  await page.evaluate((id) => korvash.terminal.write(id, '\x15sleep 888\r'), terminalIds[1]);
  // The question lists what runs at the moment of closing, so the command must be registered
  // before the window is asked to close.
  await page.waitForFunction(() => korvash.terminal.listRunningCommands().then(({ length }) => length > 0));
  const connections = managerOf(page);
  await connections.open();
  await connections.section('Playbooks');
  await connections.button('Add').click();
  await connections.fill({ Name: 'nightly' });
  // This second form is opened but not filled in, to show that an untouched form is not reported
  // as unsaved.
  await connections.section('Groups');
  await connections.button('Add').click();
  await page.evaluate(() => appStore.openSettings());
  for (const section of ['Cloud', 'AI Cost'])
    await page.getByRole('button', { name: section, exact: true }).click();
  await page.getByRole('button', { name: 'Add budget' }).click();
  await page.getByRole('button', { name: 'Alerts', exact: true }).click();
  const question = page.getByRole('alertdialog', { name: 'Close Window' });
  await page.evaluate(() => void korvash.windowControls.close());
  await question.getByText('Local (1): sleep 888').waitFor();
  // The `$` makes the list end with the playbook, so the untouched group form must not appear, and
  // neither may the other settings sections that were visited.
  await question.getByText(/lost with the window:\nSettings: AI Cost\nPlaybooks: nightly$/).waitFor();
  await question.getByRole('button', { name: 'Cancel' }).last().click();
  await page.evaluate(() => void korvash.windowControls.close());
  await question.getByRole('button', { name: 'Close' }).last().click();
  // Agreeing has to end the whole host process, not just the window.
  await desktop.host.exited;
});

test('a second start brings the main window back to a window that has stayed for its unsaved text', async (t) => {
  const { desktop, page, tab, drag, zone, terminalIds } = await openWorkspace(t);
  const [a, b, c] = terminalIds;
  const other = workspaceOf(await desktop.openWindow(() => drag(tab(b), zone('detach'))));
  await other.tab(b).click();
  await other.page.evaluate(
    (terminalId) =>
      appStore.fileEditor.restoreSnapshot({ terminalId, filePath: '/motd', mode: 'text', dirty: true }),
    b,
  );
  leaveClosingToHost(other.page);
  // The other window is asked as well and refuses, so the host lives on without its main window.
  // That is the situation the second start has to meet.
  await page.evaluate(() => void korvash.windowControls.close());
  await other.page.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).last().click();

  // Launches the same program with the same environment as the running one, so both share one
  // home.
  const startAgain = () =>
    promisify(execFile)(process.execPath, [HOST_MAIN], { env: desktop.home.environment });
  const main = workspaceOf(await desktop.openWindow(startAgain));
  await main.showing('terminal', [[a, c]]);
  // With the editor emptied there is nothing left to ask about, so this window closes without a
  // dialog and hands `b` back.
  await other.page.evaluate(() => {
    appStore.fileEditor.clear();
    void korvash.windowControls.close();
  });
  await main.showing('terminal', [[a, c, b]]);
  await waitFor('one window', () => desktop.pages.length === 1);
});

test('a page that has crashed comes back with its tabs', async (t) => {
  const { desktop, page, terminalIds } = await openWorkspace(t);
  // The renderer is looked up while the page still lives. Afterwards the tabs are checked in the
  // page that `killPage` returns.
  const loaded = await desktop.killPage(page, await desktop.rendererOf(page));
  await workspaceOf(loaded).showing('terminal', [terminalIds]);
});

test('an overlay and the palette take the keyboard from the workspace, and the toast of an import yields to a drag', async (t) => {
  const { page, panels, tab, drag, zone, terminalIds } = await openWorkspace(t);
  const editor = page.locator('.rich-input-editor');
  await editor.click();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('Open Settings');
  await page.keyboard.press('Enter');
  // Everything inside an `inert` element is out of reach for focus and clicks, so one such
  // ancestor is enough to keep keys away from the chat.
  assert.equal(await panels('chat').evaluate((panel) => panel.closest('[inert]') !== null), true);
  await page.getByRole('button', { name: 'Back', exact: true }).press('Enter');
  await editor.and(page.locator(':focus')).waitFor();

  const sessions =
    '[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions\\db]\r\n"HostName"="db.example"\r\n"Protocol"="ssh"\r\n';
  const buffer = Buffer.from(`\ufeffWindows Registry Editor Version 5.00\r\n\r\n${sessions}`, 'utf16le');
  // The same file is imported twice: the first round adds `db`, and the second must recognise it
  // and add nothing.
  for (const outcome of ['Imported 1 SSH connection(s).', 'No new SSH sessions found.']) {
    // The listener is set up before the click that opens the chooser, as an event that fires
    // earlier would be missed.
    const chooser = page.waitForEvent('filechooser');
    await page.locator('.split-divider').press('Control+k');
    await page.getByText('Import PuTTY sessions…').click();
    await (await chooser).setFiles({ name: 'putty.reg', mimeType: 'text/plain', buffer });
    await page.getByText(outcome).waitFor();
  }
  // Follows the last toast directly. The dialog proves that the drop reached the zone even if the
  // toast was still up.
  await drag(tab(terminalIds[0]), zone('trash'));
  await page.getByRole('alertdialog', { name: 'Close Terminal' }).waitFor();
});

test('axe finds nothing serious in either theme, and the smallest window holds the workspace in Chinese', async (t) => {
  const settings = storing(
    row(['listPanel', 'chat', column(['A', 'monitor']), 'filesystem'], [20, 30, 33, 17]),
  );
  const { desktop, page, tab, button, terminalIds } = await openWorkspace(t, { settings });
  await page.evaluate(async () => {
    appStore.chat.createSession('Why does web-01 answer 502 since the deploy?');
    for (const _ of [1, 2, 3]) await appStore.layout.persistence.saveCurrentLayoutSlot();
  });
  // Each theme is examined three times: with no menu, with a tab's context menu and with the menu
  // of stacked tabs. Escape closes each menu before the next step.
  for (const theme of ['tovrel-dark', 'tovrel-light']) {
    await page.evaluate((id) => appStore.setThemeId(id), theme);
    await desktop.screenshot(`workspace-${theme}`);
    assert.deepEqual(await seriousViolations(page), []);
    for (const open of [
      () => tab(terminalIds[0]).click({ button: 'right' }),
      () => button('3 stacked tabs').click(),
    ]) {
      await open();
      await page.getByRole('menu').waitFor();
      assert.deepEqual(await seriousViolations(page), []);
      await page.keyboard.press('Escape');
    }
  }

  await page.setViewportSize({ width: 520, height: 340 });
  // The store must have taken in the new size first, or the changes below would be worked out for
  // the large window.
  await page.waitForFunction(() => appStore.layout.viewport.width < 520);
  await page.evaluate(async () => {
    for (const panelId of ['listPanel', 'monitor', 'filesystem']) appStore.layout.removePanel(panelId);
    // One part in a hundred asks for about 5 px of the 520, far less than a panel's buttons need,
    // so the layout is tried at its limit.
    appStore.layout.setSplitSizes(appStore.layout.tree.root.id, [1, 99]);
    await appStore.setLanguage('zh-CN');
  });
  await desktop.screenshot('workspace-smallest');
  const misplaced = await page.evaluate(() => {
    const buttons = [...document.querySelectorAll(':is(.top-bar, .rail, .panel-header) button')];
    // Probes four points, each 5 px inside the middle of a side. A button from 100 to 130 is
    // probed at 105 and 125. `elementFromPoint` gives whatever lies on top, or null outside the
    // window, and `contains(null)` is false, so covered and cut-off buttons are both caught.
    const isCoveredOrCut = (button: Element) => {
      const { left, top, right, bottom, width, height } = button.getBoundingClientRect();
      const [x, y] = [left + width / 2, top + height / 2];
      const edges = [
        [left + 5, y],
        [right - 5, y],
        [x, top + 5],
        [x, bottom - 5],
      ];
      return edges.some(([x, y]) => !button.contains(document.elementFromPoint(x, y)));
    };
    // A narrow terminal panel gives its buttons' room to the tab's name.
    const shown = buttons.filter((button) => button.checkVisibility());
    // Returns the markup instead of a count, so that a failure shows which buttons are affected.
    return shown.filter(isCoveredOrCut).map(({ outerHTML }) => outerHTML);
  });
  assert.deepEqual(misplaced, []);
});
