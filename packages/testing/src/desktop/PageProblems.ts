import type { ConsoleMessage, Page } from 'playwright-core';

/** What must not happen in any page: an uncaught error, an unhandled rejection, a refusal by the security policy. */
export class PageProblems {
  readonly #found = new Set<string>();
  /** Warnings and errors in the console, where a page tells of failures that it has contained. */
  readonly #logged: string[] = [];
  readonly #expected: RegExp[] = [];

  /** Also takes in what has happened before the test knew the page. */
  async watch(page: Page): Promise<void> {
    const onError = (error: Error) => this.#found.add(error.stack || error.message);
    const onMessage = (message: Pick<ConsoleMessage, 'text' | 'type'>) => {
      if (/Content Security Policy/i.test(message.text())) this.#found.add(message.text());
      else if (/warning|error/.test(message.type())) this.#logged.push(message.text());
    };
    page
      .on('pageerror', onError)
      .on('console', onMessage)
      .on('crash', () => this.#found.add('A page has crashed.'));
    if (page.isClosed()) return;
    const [errors, messages] = await Promise.all([page.pageErrors(), page.consoleMessages()]);
    errors.forEach(onError);
    messages.forEach(onMessage);
  }

  add(problem: string): void {
    this.#found.add(problem);
  }

  expect(pattern: RegExp): void {
    this.#expected.push(pattern);
  }

  /** Fails with those that nobody has expected. */
  check(): void {
    const unexpected = [...this.#found].filter(
      (problem) => !this.#expected.some((pattern) => pattern.test(problem)),
    );
    if (unexpected.length > 0) throw new Error(`The desktop met:\n${unexpected.join('\n')}`);
  }

  /** For a test that has failed, such as by waiting for what an error has kept away: its runner shows no second failure. */
  print(): void {
    const reports = [...this.#found, ...this.#logged];
    if (reports.length > 0) console.error(`The desktop met:\n${reports.join('\n')}`);
  }
}
