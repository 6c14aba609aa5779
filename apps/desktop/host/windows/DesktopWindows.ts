import { logger } from '@tovrel/shared/util/logger.ts';
import type { DesktopShell, Display, Rect, ShellWindow } from '../shell/DesktopShell.ts';
import type { WindowStores } from '../storage/openWindowStores.ts';
import { getPlatformWindowOptions } from './getPlatformWindowOptions.ts';
import { MINIMUM_SIZES, placeDetachedWindow, placeMainWindow } from './placeWindow.ts';

const log = logger('Main');

export interface DetachedWindowOptions {
  role: 'detached';
  /** The key under which the opening window has put what the new one takes over. */
  detachedStateToken: string;
  sourceClientId?: string;
}

/** The main window and the detached ones, which close with it. */
export class DesktopWindows {
  readonly #shell: DesktopShell;
  readonly #stores: WindowStores;
  #main: ShellWindow | undefined;
  #isMainClosed = false;
  #detachedCount = 0;

  constructor(shell: DesktopShell, stores: WindowStores) {
    this.#shell = shell;
    this.#stores = stores;
  }

  /** Without options, the main window. */
  async createWindow(options?: DetachedWindowOptions): Promise<ShellWindow> {
    const role = options?.role ?? 'main';
    const place = (displays: readonly Display[]) => {
      const { window: bounds } = this.#stores.settingsService.getSettings().layout;
      return options
        ? placeDetachedWindow(displays, this.#detachedCount++, bounds)
        : placeMainWindow(displays, bounds);
    };
    const window = await this.#shell.createWindow({
      kind: role,
      query: options ? queryOf(options) : {},
      lastBounds: options ? undefined : this.#stores.settingsService.getSettings().layout.window,
      place,
      ...MINIMUM_SIZES[role],
      ...this.#look(),
    });
    if (role === 'main') this.#adoptMain(window);
    else if (this.#isMainClosed) await window.close();
    return window;
  }

  /** Brings the main window forward, or back: a detached window whose user stayed for unsaved text outlives it. */
  async activate(): Promise<void> {
    if (!this.#isMainClosed) return this.#main?.focus();
    // Without a window the host is on its way out.
    if (this.#shell.windows().length === 0) return;
    this.#isMainClosed = false;
    try {
      await this.createWindow();
    } finally {
      this.#isMainClosed = !this.#main;
    }
  }

  /** Resolves when the last window has closed. */
  async closeAll(): Promise<void> {
    if (this.#shell.windows().length === 0) return;
    this.#shell.broadcast('windowing:hostEnding', undefined);
    await Promise.all([this.#shell.allWindowsClosed.next(), this.#main?.close()]);
  }

  /** Gives the window buttons that are drawn over the pages the colours of the current theme. */
  updateWindowsThemeIfNeeded(): void {
    const { chrome, scheme } = this.#look();
    if (!chrome.overlay) return;
    for (const window of this.#shell.windows()) window.setChromeColors?.(chrome.overlay, scheme.background);
  }

  #look() {
    const { uiSettingsStore, themeConfigStore } = this.#stores;
    return getPlatformWindowOptions(
      uiSettingsStore.getSettings().themeId,
      themeConfigStore.getCustomThemes(),
    );
  }

  #adoptMain(window: ShellWindow): void {
    this.#main = window;
    window.boundsChanged.add((bounds) => this.#saveBounds(bounds));
    window.closed.add(() => {
      this.#main = undefined;
      this.#isMainClosed = true;
      this.#shell.broadcast('windowing:mainWindowClosing', undefined);
      for (const other of this.#shell.windows()) log.inBackground('Closing a detached window', other.close());
    });
  }

  #saveBounds(window: Rect): void {
    log.attempt('Saving the window bounds', undefined, () =>
      this.#stores.settingsService.setSettings({ layout: { window } }),
    );
  }
}

function queryOf({ detachedStateToken, sourceClientId }: DetachedWindowOptions): Record<string, string> {
  const values = {
    windowRole: 'detached',
    detachedStateToken: detachedStateToken.trim(),
    sourceClientId: sourceClientId?.trim() ?? '',
  };
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value !== ''));
}
