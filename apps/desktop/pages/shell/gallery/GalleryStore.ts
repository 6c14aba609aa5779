/*
 * Supplies the state and calls that the top bar and the command palette expect of a root store,
 * with no application behind them. Opening a view only changes a string, picking a terminal only
 * shows a toast, and creating a tab just returns the id. The theme is the exception, as it is
 * really applied to the page.
 */
import { resolveTheme, type TerminalScheme, Tovrel_DARK } from '@tovrel/shared/themes/themes.ts';
import { makeAutoObservable } from 'mobx';
import { I18nStore } from '../i18n/I18nStore.ts';
import type { PaletteStore } from '../paletteItems.ts';
import { toastStore } from '../state/toastStore.ts';
import type { TopBarStore } from '../TopBar.tsx';
import { applyAppThemeFromTerminalScheme } from '../themes/applyAppThemeFromTerminalScheme.ts';

/** Stands for a user's own scheme, whose surfaces are derived and not picked. */
const HARBOUR: TerminalScheme = {
  ...Tovrel_DARK,
  name: 'Harbour',
  background: '#10222b',
  foreground: '#e4ecdf',
};

/** Shows as a toast that a control has called back. */
export function report(title: string): void {
  toastStore.push({ title });
}

/** The gallery's choices, which its address can make too (`?theme=tovrel-light&locale=zh-CN`), in a root store's place. */
export class GalleryStore implements TopBarStore, PaletteStore {
  readonly i18n = new I18nStore();
  readonly isDetachedWindow = false;
  readonly settings = null;
  readonly terminalTabs = [
    { id: 'local-1', title: 'Local' },
    { id: 'ssh-1', title: 'web-01' },
  ];
  view = 'settings';
  themeId = '';

  constructor(query: URLSearchParams) {
    // Comes before the two setters below, so that their changes are already tracked. The arrow
    // functions are assigned before the constructor's body runs, so they are covered too.
    makeAutoObservable(this);
    this.setTheme(query.get('theme') ?? '');
    this.i18n.setLocale(query.get('locale') ?? 'en');
  }

  setTheme(id: string): void {
    const theme = resolveTheme(id, [HARBOUR]);
    // Keeps the id of the theme that was resolved, not the one asked for, so the picker marks what
    // is in use.
    this.themeId = theme.id;
    applyAppThemeFromTerminalScheme(theme.terminal);
  }

  openConnections = () => {
    this.view = 'connections';
  };
  openDashboard = () => {
    this.view = 'dashboard';
  };
  openSettings = () => {
    this.view = 'settings';
  };
  closeOverlay = () => {
    // No button in the top bar stands for 'main', so none is pressed.
    this.view = 'main';
  };
  toggleSettings = () => {
    this.view = this.view === 'settings' ? 'main' : 'settings';
  };
  createSshTab = (id: string) => id;
  /**
   * Fields are set in order, so createSshTab has to stay above the two that reuse it.
   */
  createWinrmTab = this.createSshTab;
  createSerialTab = this.createSshTab;
  pickTerminal = report;
  setSessionLoggingEnabled = (enabled: boolean) => report(`Session logging: ${enabled}`);
}
