import { setTimeout as delay } from 'node:timers/promises';
import { endProcess } from '@tovrel/backend/util/processes/endProcess.ts';
import type { PagePushChannel, PagePushes } from '@tovrel/shared/desktop/channels.ts';
import { encodeHostFrame } from '@tovrel/shared/desktop/hostFrames.ts';
import { isWebAddress } from '@tovrel/shared/desktop/pagePolicy.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type {
  DesktopShell,
  Display,
  RequestHandlers,
  SaveDialogOptions,
  ShellPage,
  ShellWindow,
  WindowOptions,
} from '../DesktopShell.ts';
import type { Instance } from '../system/claimInstance.ts';
import { openWithSystem } from '../system/openWithSystem.ts';
import { SystemSleepBlocker } from '../system/SystemSleepBlocker.ts';
import { watchPower } from '../system/watchPower.ts';
import { askSavePath } from './askSavePath.ts';
import type { Browser } from './Browser.ts';
import { ChromiumPage } from './ChromiumPage.ts';
import { ChromiumWindow } from './ChromiumWindow.ts';
import { changedMetrics } from './displays.ts';
import { keepIcons } from './keepIcons.ts';
import { offerIcon } from './offerIcon.ts';
import { type OpenedBrowser, openBrowser } from './openBrowser.ts';
import { OPENING_PATH, PAGE_ORIGIN, PageServer } from './PageServer.ts';
import type { PageSource } from './pageSources.ts';
import { WindowTargets } from './WindowTargets.ts';

const log = logger('Main');

/** How often windows and displays are measured; the browser tells of no change of either. */
const MEASURE_INTERVAL_MS = 5000;
/** Longer than a browser takes that ends in order. */
const CLOSE_LIMIT_MS = 5000;

interface Turn {
  to: ChromiumWindow;
}

type Handler = (page: ShellPage, ...args: never[]) => unknown;

export interface ChromiumShellOptions {
  /** Programs, best first. */
  browsers: readonly string[];
  userDataDir: string;
  instance: Instance;
  pages: PageSource;
}

/** Windows as application windows of an installed Chromium, which the first of them starts. */
export class ChromiumShell implements DesktopShell {
  readonly activated: Listeners;
  readonly allWindowsClosed = new Listeners();
  readonly quitting = new Listeners();
  readonly power = new Listeners<['resume' | 'unlock-screen']>();
  readonly displayMetricsChanged = new Listeners<[(keyof Display)[]]>();
  readonly powerSaveBlocker = new SystemSleepBlocker();
  readonly openExternal = openWithSystem;
  readonly openPath = openWithSystem;

  readonly #options: ChromiumShellOptions;
  readonly #server: PageServer;
  readonly #targets = new WindowTargets();
  /** By page id. A window that has closed stays until the last message of its page is handled. */
  readonly #windows = new Map<number, ChromiumWindow>();
  readonly #handlers = new Map<string, Handler>();
  #opened: Promise<OpenedBrowser> | undefined;
  #displays: Display[] = [];
  #lastPageId = 0;
  /** Where the user works, made anew whenever they turn to a window. */
  #turn: Turn | undefined;
  /** For each window: where the user worked when it was asked for. */
  readonly #askedDuring = new WeakMap<ChromiumWindow, Turn | undefined>();

  constructor(options: ChromiumShellOptions) {
    this.#options = options;
    this.activated = options.instance.knocked;
    this.#server = new PageServer(options.pages, {
      connect: (pageId, socket) => {
        const window = this.#windows.get(pageId);
        if (window) window.page.connect(socket);
        else socket.terminate();
      },
      answer: (pageId, channel, args) => this.#answer(this.#requireWindow(pageId).page, channel, args),
    });
    this.#targets.destroyed.add((targetId) => {
      const window = this.windows().find((open) => open.targetId === targetId);
      if (window) this.#end(window);
    });
    // A link in a PDF may ask for a window of its own. A Mac hands in more than these, which goes another way.
    if (process.platform !== 'darwin') this.#targets.handedIn.add(this.#openLink);
    this.#handlers
      .set('shell:openExternal', (_page, url: string) => isWebAddress(url) && this.openExternal(url))
      .set('shell:turnedTo', ({ id }, isPress: boolean) => {
        const to = this.#requireWindow(id);
        // One that was only left for a new window gets the focus back.
        if (isPress || this.#turn?.to !== to) this.#turn = { to };
      })
      .set('shell:takeKeys', ({ id }) => this.#takeKeys(this.#requireWindow(id)))
      .set('shell:measure', ({ id }) => this.#requireWindow(id).measure())
      .set('shell:locateFiles', ({ id }, count: number) => {
        const window = this.#requireWindow(id);
        return Promise.all(
          Array.from({ length: count }, (_, index) =>
            window.locateFile(`korvashFiles[${index}]`).catch(() => ''),
          ),
        );
      });
  }

  async whenReady(): Promise<void> {
    await this.#server.listen();
  }

  async quit(exitCode = 0): Promise<never> {
    // A browser that has failed to start was reported then, and one that hangs ends with this process.
    const closing = this.#opened?.then(({ browser }) => browser.close()).catch(() => {});
    await Promise.race([closing, delay(CLOSE_LIMIT_MS)]);
    this.quitting.notify();
    endProcess(exitCode);
  }

  async createWindow(options: WindowOptions): Promise<ShellWindow> {
    const id = ++this.#lastPageId;
    const turn = this.#turn;
    const query = new URLSearchParams({
      window: `${process.pid}-${id}`,
      background: options.scheme.background,
    });
    const url = `${PAGE_ORIGIN}${OPENING_PATH}${options.kind}?${query}`;
    offerIcon(options.kind);
    const isFurther = this.#opened !== undefined;
    this.#opened ??= this.#openFirst(url, options);
    const { browser, targetId: firstTargetId } = await this.#opened;
    const targetId = isFurther ? await this.#openFurther(browser, url) : firstTargetId;
    // The browser gives the focus to each new window, which drops all keys until it is drawn. Asked for just before that,
    // it is back at once.
    if (this.#turn) log.inBackground('Keeping the focus', this.#turn.to.keepFocus());
    const page = new ChromiumPage(id, {
      answer: (...request) => this.#answer(...request),
      offerDownload: (json) => this.#server.offerDownload(json),
    });
    const window = new ChromiumWindow(browser.pipe, targetId, page, options);
    this.#windows.set(id, window);
    this.#askedDuring.set(window, turn);
    window.linkFollowed.add(this.#openLink);
    await window.open(isFurther);
    if (!isFurther && browser.platform === 'x11')
      log.inBackground('Giving the windows their icon', this.#keepIcons(window));
    return window;
  }

  windows(): ChromiumWindow[] {
    return [...this.#windows.values()].filter((window) => !window.isDestroyed());
  }

  windowOf({ id }: ShellPage): ChromiumWindow | undefined {
    return this.windows().find(({ page }) => page.id === id);
  }

  handle(handlers: Partial<RequestHandlers>): void {
    for (const [channel, handler] of Object.entries(handlers)) {
      if (this.#handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
      this.#handlers.set(channel, handler);
    }
  }

  broadcast<Channel extends PagePushChannel>(
    channel: Channel,
    payload: PagePushes[Channel],
    pages?: readonly ShellPage[],
  ): void {
    const windows = this.windows().filter(({ page }) => pages?.includes(page) ?? true);
    if (windows.length === 0) return;
    const frame = encodeHostFrame({ type: 'push', channel, payload });
    for (const { page } of windows) page.write(frame);
  }

  showSaveDialog(options: SaveDialogOptions, page: ShellPage): Promise<string | null> {
    return askSavePath(options, (this.windowOf(page) ?? this.windows()[0])?.page);
  }

  readonly #openLink = (url: string): void => {
    if (isWebAddress(url)) log.inBackground('Opening a link', this.openExternal(url));
  };

  /** Unless the user has turned to another place since the window was asked for. */
  async #takeKeys(window: ChromiumWindow): Promise<void> {
    if (this.#askedDuring.get(window) !== this.#turn) return;
    await window.focus();
    this.#turn = { to: window };
  }

  async #openFurther(browser: Browser, url: string): Promise<string> {
    const [targetId] = await Promise.all([this.#targets.expect(url), browser.openWindow(url)]);
    return targetId;
  }

  async #openFirst(url: string, options: WindowOptions): Promise<OpenedBrowser> {
    const { browsers, userDataDir } = this.#options;
    const surroundings = { browsers, userDataDir, server: this.#server, targets: this.#targets };
    const opened = await openBrowser(surroundings, url, options);
    void opened.browser.exited.then(() => {
      for (const window of this.windows()) this.#end(window);
    });
    setInterval(
      () => log.inBackground('Measuring the windows', this.#measure()),
      MEASURE_INTERVAL_MS,
    ).unref();
    watchPower((event) => this.power.notify(event));
    return opened;
  }

  async #keepIcons(window: ChromiumWindow): Promise<void> {
    await window.page.loaded;
    await keepIcons(await window.drawIcon());
  }

  async #measure(): Promise<void> {
    const windows = this.windows();
    await Promise.all(windows.map((window) => window.measure()));
    // The window may be going away; the next turn asks another.
    const displays = await windows[0]?.displays().catch(() => undefined);
    if (!displays) return;
    const changed = changedMetrics(this.#displays, displays);
    this.#displays = displays;
    if (changed.length > 0) this.displayMetricsChanged.notify(changed);
  }

  #end(window: ChromiumWindow): void {
    if (this.#turn?.to === window) this.#turn = undefined;
    void window.end().then(() => {
      this.#windows.delete(window.page.id);
      window.closed.notify();
      if (this.#windows.size > 0) return;
      this.#options.instance.leave();
      this.allWindowsClosed.notify();
    });
  }

  #requireWindow(pageId: number): ChromiumWindow {
    const window = this.#windows.get(pageId);
    if (!window) throw new Error(`There is no window ${pageId}.`);
    return window;
  }

  #answer(page: ShellPage, channel: string, args: unknown[]): unknown {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for "${channel}".`);
    // JSON has made null of every argument that was left out.
    return handler(page, ...(args.map((argument) => argument ?? undefined) as never[]));
  }
}
