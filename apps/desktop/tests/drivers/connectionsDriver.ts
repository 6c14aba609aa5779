import type { Locator, Page } from 'playwright-core';

/** The connection manager of a window, as its user works it. */
export function managerOf(page: Page) {
  const view = page.locator('.connections');
  const editor = view.locator('.connections-editor');
  const button = (name: string, within = view) => within.getByRole('button', { name, exact: true });
  const field = (label: string | RegExp, within = editor) =>
    within.getByLabel(label, { exact: true }).and(page.locator('input, textarea'));
  const row = (name: string) =>
    view.locator('.kit-row').filter({ has: page.getByText(name, { exact: true }) });
  return {
    view,
    editor,
    button,
    field,
    row,
    open: () => page.getByRole('button', { name: 'Connections', exact: true }).click(),
    section: (name: string) => button(name, page.getByRole('navigation', { name: 'Connections' })).click(),
    step: (position: number) => editor.getByRole('group', { name: `Step ${position}` }),
    async fill(texts: Record<string, string>, within?: Locator) {
      for (const [label, text] of Object.entries(texts)) await field(label, within).fill(text);
    },
    async choose(label: string, option: string, within = editor) {
      await within.getByRole('combobox', { name: label, exact: true }).click();
      await page.getByRole('option', { name: option, exact: true }).click();
    },
    async save() {
      await button('Save').click();
      await editor.waitFor({ state: 'detached' });
    },
  };
}
