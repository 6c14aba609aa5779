import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Locator, Page } from 'playwright-core';

/** One tab's terminal in one window, as a test works and reads it. */
export class ShownTerminal {
  readonly page: Page;
  readonly id: string;
  readonly view: Locator;

  constructor(page: Page, id: string) {
    this.page = page;
    this.id = id;
    this.view = page.locator(`.terminal-view[data-terminal-id="${id}"]`);
  }

  /** A new tab, local or of a saved SSH connection, once its shell has a prompt. It has the focus. */
  static async open(page: Page, sshEntryId?: string): Promise<ShownTerminal> {
    // The first local tab is left alone: its greeting clears the screen at a moment of its own.
    await page.locator('.terminal-view').first().waitFor({ state: 'attached' });
    const id = await page.evaluate(
      (entryId) => (entryId ? appStore.createSshTab(entryId) : appStore.createLocalTab()),
      sshEntryId,
    );
    const terminal = new ShownTerminal(page, id!);
    await terminal.shows(/[$#%>] ?$/m);
    await terminal.focus();
    return terminal;
  }

  /** Clicks its tab. */
  async select(): Promise<void> {
    await this.page
      .locator(`[data-layout-tab-kind="terminal"][data-layout-tab-id="${this.id}"] .panel-tab__label`)
      .click();
  }

  /** The middle of the first cell of the row that begins with a text, in the window's pixels. */
  async pointAt(text: string): Promise<{ x: number; y: number }> {
    await this.shows(new RegExp(`^${RegExp.escape(text)}`, 'm'));
    const row = (await this.rows()).findIndex((line) => line.startsWith(text));
    const { cols, rows } = await this.size();
    const { x, y, width, height } = (await this.view.locator('.xterm-screen').boundingBox())!;
    return { x: x + width / cols / 2, y: y + (height / rows) * (row + 0.5) };
  }

  async focus(): Promise<void> {
    await this.view.locator('textarea').focus();
  }

  /** Types a line into the terminal, and Enter. */
  async run(line: string): Promise<void> {
    await this.focus();
    await this.page.keyboard.insertText(line);
    await this.page.keyboard.press('Enter');
  }

  /** The rows of the screen, without the scrollback. */
  rows(): Promise<string[]> {
    return this.page.evaluate((id) => {
      const term = terminalRuntimes.get(id)?.term;
      if (!term) return [];
      const buffer = term.buffer.active;
      const row = (index: number) => buffer.getLine(buffer.baseY + index)?.translateToString(true) ?? '';
      return Array.from({ length: term.rows }, (_, index) => row(index));
    }, this.id);
  }

  /** All that it has shown, with each wrapped line as one, up to the cursor's. */
  lines(): Promise<string[]> {
    return this.page.evaluate((id) => {
      const buffer = terminalRuntimes.get(id)!.term.buffer.active;
      const lines: string[] = [];
      for (let index = 0; index <= buffer.baseY + buffer.cursorY; index++) {
        const row = buffer.getLine(index)!;
        if (row.isWrapped) lines[lines.length - 1] += row.translateToString();
        else lines.push(row.translateToString());
      }
      return lines.map((line) => line.trimEnd());
    }, this.id);
  }

  size(): Promise<{ cols: number; rows: number }> {
    return this.page.evaluate((id) => {
      const { cols, rows } = terminalRuntimes.get(id)!.term;
      return { cols, rows };
    }, this.id);
  }

  async shows(pattern: RegExp): Promise<RegExpExecArray> {
    let screen = '';
    return waitFor(`${pattern} on the screen`, async () => {
      screen = (await this.rows()).join('\n');
      return pattern.exec(screen);
    }).catch((error: Error) => {
      throw new Error(`${error.message} It shows:\n${screen.trimEnd()}`);
    });
  }
}
