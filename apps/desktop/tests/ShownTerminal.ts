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

  /** The terminal that the window shows, once its shell has a prompt, with the focus in it. */
  static async active(page: Page): Promise<ShownTerminal> {
    const id = await page.locator('.terminal-view:visible').first().getAttribute('data-terminal-id');
    const terminal = new ShownTerminal(page, id!);
    await terminal.shows(/[$#%>] ?$/m);
    await terminal.focus();
    return terminal;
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
