import type { Page } from 'playwright-core';
import type { LayoutTree } from '../../pages/layout/tree/LayoutTree.ts';

/** One file panel, as a user sees and works it. */
export function filePanelOf(page: Page, panelId = 'filesystem') {
  const root = page.locator(`.panel-leaf[data-layout-panel-id="${panelId}"] .filesystem-panel`);
  const button = (name: string) => root.getByRole('button', { name, exact: true });
  const row = (name: string) =>
    root.getByRole('option').filter({ has: page.getByText(new RegExp(`^${RegExp.escape(name)}$`)) });
  const pathInput = root.getByPlaceholder('Path (press Enter to open)');
  const idle = () => button('Refresh').and(page.locator(':enabled')).waitFor();
  return {
    root,
    button,
    row,
    idle,
    pathInput,
    list: root.locator('.filesystem-list'),
    says: (text: string | RegExp) => root.locator('.kit-status-line').getByText(text).waitFor(),
    selected: () =>
      root.locator('[role="option"][aria-selected="true"] .filesystem-row__name').allTextContents(),

    async open(directory: string): Promise<void> {
      await pathInput.and(page.locator(':not([value=""])')).waitFor();
      await pathInput.fill(directory);
      await pathInput.press('Enter');
      await idle();
    },

    async choose(name: string, item: string): Promise<void> {
      await row(name).click({ button: 'right' });
      await page.getByRole('menuitem', { name: item, exact: true }).click();
    },

    /** Types into the bar that asks for a name through an input method, whose candidate Enter confirms. */
    async composeName(typed: string, candidate: string): Promise<void> {
      await root.locator('.filesystem-inline-action input:focus').waitFor();
      const input = await page.context().newCDPSession(page);
      await input.send('Input.imeSetComposition', { text: typed, selectionStart: 0, selectionEnd: 0 });
      await input.send('Input.dispatchKeyEvent', {
        type: 'rawKeyDown',
        key: 'Enter',
        windowsVirtualKeyCode: 229,
      });
      await input.send('Input.insertText', { text: candidate });
      // An Enter that follows at once would count as the input method's too. The page's own timers keep their order.
      await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)));
    },

    /** Answers the bar that asks for a name. */
    async enterName(name: string): Promise<void> {
      const input = root.locator('.filesystem-inline-action input:focus');
      await input.fill(name);
      await input.press('Enter');
    },
  };
}

/** Shows a layout; every tab is started, though no terminal panel shows it. */
export function showLayout(page: Page, tree: LayoutTree): Promise<void> {
  return page.evaluate(async (tree) => {
    await Promise.all(appStore.terminalTabs.map(appStore.startTerminalRuntime));
    appStore.layout.applyTree(tree);
  }, tree);
}
