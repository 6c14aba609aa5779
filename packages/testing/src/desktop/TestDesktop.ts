import { join } from 'node:path';
import { type Browser, type BrowserContext, chromium, type Locator, type Page } from 'playwright-core';
import { GatewayClient } from '../GatewayClient.ts';
import type { ScriptedModel } from '../model/scriptedModel.ts';
import { type DesktopHome, REPOSITORY } from './DesktopHome.ts';
import { HostProcess, type HostProcessOptions } from './HostProcess.ts';
import { PageProblems } from './PageProblems.ts';
import type { VirtualDisplay } from './VirtualDisplay.ts';
import { PATIENCE_MS, waitFor } from './waitFor.ts';

const PAGE_ADDRESS = /^http:\/\/tovrel\.localhost\/(\?|$)/;

/** The host has started or has failed to, and the root store has read what it shows. */
const WHEN_READY = `korvash.historyMigration.waitUntilSettled().then(async ({ ready }) => {
  if (ready) await appStore.bootstrap();
})`;

interface Surroundings {
  home: DesktopHome;
  model: ScriptedModel;
  display: VirtualDisplay | undefined;
}

/** A running desktop as a test sees it. */
export class TestDesktop {
  readonly home: DesktopHome;
  readonly model: ScriptedModel;
  /** The main window; another one after a restart. */
  page!: Page;
  host!: HostProcess;
  readonly #display: VirtualDisplay | undefined;
  readonly #options: HostProcessOptions;
  readonly #problems = new PageProblems();
  #browser: Browser | undefined;

  constructor({ home, model, display }: Surroundings, options: HostProcessOptions) {
    this.home = home;
    this.model = model;
    this.#display = display;
    this.#options = options;
  }

  get display(): VirtualDisplay {
    if (!this.#display) throw new Error('This desktop is headless; start it with { display: true }.');
    return this.#display;
  }

  /** The open windows, oldest first. */
  get pages(): Page[] {
    return this.#context.pages().filter((page) => PAGE_ADDRESS.test(page.url()));
  }

  get #context(): BrowserContext {
    return this.#browser!.contexts()[0]!;
  }

  /** Starts a host on this home; the one before must have ended. */
  async start(options = this.#options): Promise<void> {
    this.host = new HostProcess(this.home, options);
    await this.#attach();
  }

  /** The process that draws a window. Only a trace tells. */
  async rendererOf(page: Page): Promise<number> {
    const browser = page.context().browser()!;
    await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline'] });
    const { traceEvents } = JSON.parse(String(await browser.stopTracing()));
    const start = traceEvents.find(({ name }: { name: string }) => name === 'TracingStartedInBrowser');
    return start.args.data.frames[0].processId;
  }

  /**
   * Kills the process that draws a window, and answers the page that the host has loaded in its place. Other windows'
   * pages are to be taken from `pages` anew.
   */
  async killPage(page: Page, rendererPid: number): Promise<Page> {
    const url = page.url();
    // The host loads no page again that dies while it loads.
    await page.waitForLoadState();
    this.#problems.expect(/^A page has crashed/);
    const session = await page.context().newCDPSession(page);
    const reloaded = new Promise((resolve) => session.once('Inspector.targetReloadedAfterCrash', resolve));
    process.kill(rendererPid, 'SIGKILL');
    // Playwright has no use of a page that has once crashed but by a new connection, and one that comes before the
    // reload never sees the page.
    await reloaded;
    // Each connection is told of every frame that any page receives.
    await this.#browser!.close();
    await this.#attach();
    return this.#adoptWindow((open) => open.url() === url);
  }

  /** Answers the host's exit code. SIGTERM is the ordinary end, in which the windows save their state. */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    const code = await this.host.stop(signal);
    await waitFor('the end of the browser', () => !this.#browser?.isConnected());
    for (const failure of this.host.output.match(/Unexpected failure:.*(\n\s.*)*/g) ?? [])
      this.#problems.add(failure);
    return code;
  }

  async restart(signal?: NodeJS.Signals): Promise<void> {
    await this.stop(signal);
    await this.start();
  }

  async reload(page = this.page): Promise<void> {
    // As the page itself would, which then loses nothing and asks nothing.
    await Promise.all([page.waitForEvent('load'), page.evaluate(() => location.reload())]);
    await this.#whenReady(page);
  }

  /** Answers the window that `open` brings about, when it is ready; without `open`, a detached one with nothing in it. */
  async openWindow(
    open: () => unknown = () => this.page.evaluate(`korvash.windowing.openDetached('empty', 'test')`),
  ): Promise<Page> {
    const known = this.pages;
    await open();
    return this.#adoptWindow((page) => !known.includes(page));
  }

  /** A remote client of the host's gateway. */
  async connect(): Promise<GatewayClient> {
    return GatewayClient.connect(`ws://127.0.0.1:${this.gatewayPort}/`);
  }

  /** The port that the gateway has opened last. */
  get gatewayPort(): number {
    return Number([...this.host.output.matchAll(/Active ws:\S+:(\d+)/g)].at(-1)?.[1]);
  }

  /** Saves a picture of a window, or of something in it, as screenshots/NAME.png and answers its path. */
  async screenshot(name: string, subject: Page | Locator = this.page): Promise<string> {
    const path = join(REPOSITORY, 'screenshots', `${name}.png`);
    await subject.screenshot({ path, animations: 'disabled' });
    return path;
  }

  /** Page errors and policy refusals that match do not fail the test. */
  expectProblem(pattern: RegExp): void {
    this.#problems.expect(pattern);
  }

  /** Fails when a page, the host or the model has met what it must not; of a test that has failed it prints that. */
  async close(hasFailed = false): Promise<void> {
    await using cleanUp = new AsyncDisposableStack();
    cleanUp.defer(() => this.model.close());
    cleanUp.defer(() => this.home.remove());
    cleanUp.defer(() => this.#display?.close());
    if (this.host) await this.stop('SIGKILL');
    if (hasFailed) this.#problems.print();
    else this.#problems.check();
  }

  /** Takes hold of the open windows. */
  async #attach(): Promise<void> {
    this.#browser = await chromium.connectOverCDP(await this.host.browserAddress(), { timeout: PATIENCE_MS });
    this.#context.setDefaultTimeout(PATIENCE_MS / 2);
    this.page = await this.#adoptWindow((page) => !page.url().includes('windowRole=detached'));
  }

  async #adoptWindow(isWanted: (page: Page) => boolean): Promise<Page> {
    const page = await this.host.waitFor('a window had opened', () => this.pages.find(isWanted));
    await this.#problems.watch(page);
    await this.#whenReady(page);
    return page;
  }

  async #whenReady(page: Page): Promise<void> {
    // On a busy machine, pages from their sources are thousands of requests.
    await page.waitForFunction(() => 'appStore' in globalThis, undefined, { timeout: 2 * PATIENCE_MS });
    await page.evaluate(WHEN_READY);
  }
}
