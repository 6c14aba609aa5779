import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { DesktopPlatform } from '@tovrel/shared/desktop/system.ts';
import { BRIDGE_PATH, type MenuEntry, type PageIdentity } from '@tovrel/shared/desktop/wire.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { Display, Rect, ShellWindow, WindowOptions } from '../DesktopShell.ts';
import type { ChromiumPage } from './ChromiumPage.ts';
import type { DevToolsPipe } from './DevToolsPipe.ts';
import { type ScreenInfo, toDisplay } from './displays.ts';
import { guardFrames } from './guardFrames.ts';
import { FIRST_KEYS_SCRIPT, OPENING_PATH, PAGE_ORIGIN } from './PageServer.ts';

const log = logger('Main');

const DRAW_ICON_SCRIPT = readFileSync(new URL('./drawIcon.js', import.meta.url), 'utf8');

/** How long a page is waited for that should read its last pushes, or whose last messages are on their way. */
const LAST_WORDS_MS = 2000;

interface BrowserBounds {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

interface PausedRequest {
  requestId: string;
  frameId: string;
  request: { url: string };
}

/** One application window of the browser. */
export class ChromiumWindow implements ShellWindow {
  readonly page: ChromiumPage;
  readonly targetId: string;
  readonly boundsChanged = new Listeners<[Rect]>();
  readonly closed = new Listeners();
  /** Tells of the address of a link in a PDF, or whatever else was to take the place of the page. */
  readonly linkFollowed = new Listeners<[url: string]>();
  readonly #pipe: DevToolsPipe;
  readonly #options: WindowOptions;
  readonly #subscriptions = new DisposableStack();
  #sessionId = '';
  #windowId = 0;
  #bounds: Rect | undefined;

  constructor(pipe: DevToolsPipe, targetId: string, page: ChromiumPage, options: WindowOptions) {
    this.#pipe = pipe;
    this.targetId = targetId;
    this.page = page;
    this.#options = options;
  }

  /** Takes the window from its empty opening page to its place and its real page; `isFurther` when there are others. */
  async open(isFurther = false): Promise<void> {
    const { targetId } = this;
    [{ sessionId: this.#sessionId }, { windowId: this.#windowId }] = await Promise.all([
      this.#pipe.call<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true }),
      this.#pipe.call<{ windowId: number }>('Browser.getWindowForTarget', { targetId }),
    ]);
    await Promise.all([this.#place(), this.#load(isFurther)]);
  }

  isDestroyed(): boolean {
    return this.#subscriptions.disposed;
  }

  /** For the shell, when the window's target is gone. */
  async end(): Promise<void> {
    this.#subscriptions.dispose();
    await Promise.race([this.page.disconnected, delay(LAST_WORDS_MS)]);
    this.page.destroy();
  }

  async isMaximized(): Promise<boolean> {
    return (await this.#getBounds()).windowState === 'maximized';
  }

  minimize(): Promise<void> {
    return this.#setBounds({ windowState: 'minimized' });
  }

  maximize(): Promise<void> {
    return this.#setBounds({ windowState: 'maximized' });
  }

  restore(): Promise<void> {
    return this.#setBounds({ windowState: 'normal' });
  }

  async focus(): Promise<void> {
    if ((await this.#getBounds()).windowState === 'minimized') await this.restore();
    await this.keepFocus();
  }

  /** Brings a window forward that is not minimised, without asking first. */
  async keepFocus(): Promise<void> {
    await this.#call('Page.bringToFront');
  }

  async close(): Promise<void> {
    await Promise.all([this.measure(), Promise.race([this.page.ask('caughtUp'), delay(LAST_WORDS_MS)])]);
    // Closing the target instead would skip "beforeunload". It fails when the window is gone before it has answered.
    await this.#call('Page.close').catch(() => {});
  }

  popupMenu(entries: MenuEntry[]): Promise<number | null> {
    return this.page.ask('menu', entries);
  }

  /** The browser tells of no move, so the bounds are asked for now and then. */
  async measure(): Promise<void> {
    // A window that is just going away has none.
    const measured = await this.#getBounds().catch(() => undefined);
    if (!measured || measured.windowState === 'minimized') return;
    const { minWidth, minHeight } = this.#options;
    const bounds = { x: measured.left, y: measured.top, width: measured.width, height: measured.height };
    if (isDeepStrictEqual(bounds, this.#bounds)) return;
    this.#bounds = bounds;
    this.boundsChanged.notify(bounds);
    if (measured.windowState === 'normal' && (bounds.width < minWidth || bounds.height < minHeight)) {
      const size = { width: Math.max(bounds.width, minWidth), height: Math.max(bounds.height, minHeight) };
      log.inBackground('Keeping a window at its smallest size', this.#setBounds(size));
    }
  }

  async displays(): Promise<Display[]> {
    const { screenInfos } = await this.#call<{ screenInfos: ScreenInfo[] }>('Emulation.getScreenInfos');
    return screenInfos.map(toDisplay);
  }

  /** The path of the file that an expression of the page names; empty for one that lies nowhere. */
  async locateFile(expression: string): Promise<string> {
    const { result } = await this.#call<{ result: { objectId?: string } }>('Runtime.evaluate', {
      expression,
    });
    const file = { objectId: result.objectId };
    try {
      return (await this.#call<{ path: string }>('DOM.getFileInfo', file)).path;
    } finally {
      await this.#call('Runtime.releaseObject', file);
    }
  }

  /** The program's icon, as an X desktop takes it. */
  async drawIcon(): Promise<number[]> {
    const { result } = await this.#call<{ result: { value: number[] } }>('Runtime.evaluate', {
      expression: DRAW_ICON_SCRIPT,
      awaitPromise: true,
      returnByValue: true,
    });
    return result.value;
  }

  async #place(): Promise<void> {
    let fault: unknown;
    const displays = await this.displays().catch((error: unknown) => {
      fault = error;
      return [];
    });
    // Fails for a window that is closed already, whose place is nobody's concern.
    const { windowState } = await this.#getBounds();
    if (fault) log.warn('Failed to validate saved window bounds:', fault);
    const { x: left, y: top, width, height } = this.#options.place(displays);
    // The browser may have opened it maximised, as it remembers it, and then takes no size.
    if (windowState !== 'normal') await this.restore();
    await this.#setBounds({ left, top, width, height }).catch((error: unknown) =>
      log.warn('Failed to place a window:', error),
    );
  }

  async #load(isFurther: boolean): Promise<void> {
    const { query, scheme } = this.#options;
    const platform = process.platform as DesktopPlatform;
    const identity: PageIdentity = { id: this.page.id, platform, scheme };
    const url = new URL(PAGE_ORIGIN);
    url.search = new URLSearchParams(query).toString();
    await this.#call('Page.enable');
    let [isPage, hasLoaded] = [false, false];
    const onDocument = ({ frame }: { frame: { url: string } }) => {
      isPage ||= !frame.url.startsWith(PAGE_ORIGIN + OPENING_PATH);
    };
    const onLoad = () => {
      if (!isPage) return;
      hasLoaded = true;
      this.page.markLoaded();
      // Else the browser would close a window without asking its page, as long as nobody has clicked or typed there.
      this.#call('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    };
    // An application window has no reload button. A page that dies while it loads would do so for ever.
    const onCrash = () => {
      log.warn("A window's page has crashed.");
      if (hasLoaded) log.inBackground('Loading a crashed page again', this.#call('Page.reload'));
      hasLoaded = false;
    };
    if (this.isDestroyed()) return;
    for (const event of ['Page.documentOpened', 'Page.frameNavigated'])
      this.#subscriptions.defer(this.#pipe.on(event, onDocument, this.#sessionId));
    // Before the page is asked for, since a busy host reads the answer and the end of the load in one piece.
    this.#subscriptions.defer(this.#pipe.on('Page.loadEventFired', onLoad, this.#sessionId));
    this.#subscriptions.defer(this.#pipe.on('Inspector.targetCrashed', onCrash, this.#sessionId));
    const written = new Promise((resolve) =>
      this.#subscriptions.defer(this.#pipe.on('Page.documentOpened', resolve, this.#sessionId)),
    );
    const script = {
      source: [
        `globalThis.korvashPage = ${JSON.stringify(identity)};`,
        FIRST_KEYS_SCRIPT,
        writePage(url, isFurther && this.page.id),
      ].join('\n'),
      // The opening document may be there, or still to come.
      runImmediately: true,
    };
    // In this order: the page finds its guards in place.
    await Promise.all([
      this.#keepPage(),
      guardFrames(this.#pipe, this.#sessionId, (url) => this.linkFollowed.notify(url)),
      this.#call('Page.addScriptToEvaluateOnNewDocument', script),
    ]);
    await Promise.race([written, this.page.loaded, this.page.destroyed.next()]);
  }

  /** Lets no other document into the window, and has its page ask before the user closes it. */
  async #keepPage(): Promise<void> {
    const listen = <Params>(event: string, listener: (params: Params) => void) =>
      this.#subscriptions.defer(this.#pipe.on(event, listener, this.#sessionId));
    const isOurs = (url: string) => url.startsWith(`${PAGE_ORIGIN}/`);
    // The page is asked alike whether it is to be closed or to be left, but before that the browser tells of a load.
    let destination: string | undefined;
    listen('Page.frameStartedNavigating', ({ frameId, url }: { frameId: string; url: string }) => {
      if (frameId === this.targetId) destination = url;
    });
    listen('Page.frameStoppedLoading', ({ frameId }: { frameId: string }) => {
      if (frameId === this.targetId) destination = undefined;
    });
    listen('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
      if (type !== 'beforeunload') return;
      // Always: a load that may go on also lets the window close, if its user has asked for that meanwhile.
      const answer = this.#call('Page.handleJavaScriptDialog', { accept: false });
      log.inBackground('Answering for a page', answer);
      // The browser's question could not name what is at stake.
      if (destination === undefined) this.page.send('windowing:closeAsked', undefined);
      else if (!isOurs(destination)) this.linkFollowed.notify(destination);
      // Each load asks once: the user may close the window while one comes to nothing.
      destination = undefined;
    });
    listen('Fetch.requestPaused', ({ requestId, frameId, request: { url } }: PausedRequest) => {
      const isOwn = frameId !== this.targetId || isOurs(url);
      const answer = isOwn
        ? this.#call('Fetch.continueRequest', { requestId })
        : this.#call('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      log.inBackground('Answering for a document', answer);
      if (!isOwn) this.linkFollowed.notify(url);
    });
    await this.#call('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
  }

  async #getBounds(): Promise<BrowserBounds> {
    const { bounds } = await this.#pipe.call<{ bounds: BrowserBounds }>('Browser.getWindowBounds', {
      windowId: this.#windowId,
    });
    return bounds;
  }

  async #setBounds(bounds: Partial<BrowserBounds>): Promise<void> {
    await this.#pipe.call('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
  }

  #call<Result>(method: string, params?: object): Promise<Result> {
    return this.#pipe.call<Result>(method, params, this.#sessionId);
  }
}

/**
 * Has the opening document become the page at an address. The browser drops what is typed until it has drawn a document,
 * and would do so again with a second one. `heir` is the id of a page that takes the keys from another window before.
 */
function writePage({ href }: URL, heir: number | false): string {
  const request = { method: 'POST', body: JSON.stringify({ channel: 'shell:takeKeys', args: [] }) };
  const takeKeys = `new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
      .then(() => fetch('${BRIDGE_PATH}?page=${heir}', ${JSON.stringify(request)}))`;
  return `if (location.pathname.startsWith('${OPENING_PATH}')) {
    const address = ${JSON.stringify(href)};
    const write = (page) => {
      history.replaceState(null, '', address);
      // This takes all listeners away.
      document.open();
      ${FIRST_KEYS_SCRIPT}
      document.write(page);
      // Else it is white until its first script has come.
      document.documentElement.style.background = korvashPage.scheme.background;
      document.close();
    };
    Promise.all([fetch('/').then((answer) => answer.text()), ${heir === false ? '' : takeKeys}])
      .then(([page]) => write(page), () => location.replace(address));
  }`;
}
