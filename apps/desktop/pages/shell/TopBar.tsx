/*
 * Draws the window's title bar with the buttons that switch views, which a detached window goes
 * without, and adds window buttons on frameless Linux. The bar keeps no state: it reads the
 * current view from the store to show a button as pressed, and each click calls back into the
 * store. Window buttons go past the store, straight to the korvash global.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { LayoutDashboard, Minus, Settings, SlidersHorizontal, Square, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import type { I18nStore } from './i18n/I18nStore.ts';
import { IconButton } from './kit/IconButton.tsx';
import { ToolbarSeparator } from './kit/Toolbar.tsx';
import { currentPlatform } from './state/platform.ts';
import './TopBar.css';

const log = logger('TopBar');

/** What the top bar needs of the window's root store. */
export interface TopBarStore {
  readonly i18n: I18nStore;
  /**
   * Compared with 'connections', 'dashboard' and 'settings'; with any other value no button is
   * pressed.
   */
  readonly view: string;
  readonly isDetachedWindow: boolean;
  openConnections(): void;
  openDashboard(): void;
  toggleSettings(): void;
  /**
   * Called when the button of the open connections or dashboard view is clicked again. Settings
   * has its own toggle.
   */
  closeOverlay(): void;
}

export const TopBar = observer(function TopBar({ store }: { store: TopBarStore }) {
  const { t } = store.i18n;
  // Inside the system's frame the bar needs neither window buttons nor room for the native ones.
  const framelessOn = globalThis.korvash?.system.frameless ? currentPlatform() : undefined;
  // Without a frameless korvash window framelessOn is undefined, and React then leaves the
  // attribute out.
  return (
    <header className="top-bar" data-frameless={framelessOn}>
      <h1 className="top-bar__title">Tovrel</h1>
      {!store.isDetachedWindow && (
        <>
          <IconButton
            icon={SlidersHorizontal}
            label={t.connections.title}
            pressed={store.view === 'connections'}
            onClick={() => (store.view === 'connections' ? store.closeOverlay() : store.openConnections())}
          />
          <IconButton
            icon={LayoutDashboard}
            label={t.common.dashboard}
            pressed={store.view === 'dashboard'}
            onClick={() => (store.view === 'dashboard' ? store.closeOverlay() : store.openDashboard())}
          />
          <IconButton
            icon={Settings}
            label={t.settings.title}
            pressed={store.view === 'settings'}
            onClick={() => store.toggleSettings()}
          />
          {framelessOn === 'linux' && <ToolbarSeparator />}
        </>
      )}
      {framelessOn === 'linux' && <WindowButtons />}
    </header>
  );
});

function WindowButtons() {
  // Returns a handler, so nothing is requested during rendering. The global is read without a
  // check here because these buttons are mounted only when framelessOn is 'linux', which needs
  // korvash to exist.
  const request = (control: 'minimize' | 'maximize' | 'close') => () =>
    log.inBackground(control, korvash.windowControls[control]());
  return (
    <div className="top-bar__window-buttons">
      <IconButton icon={Minus} label="Minimize" onClick={request('minimize')} />
      <IconButton icon={Square} label="Maximize" onClick={request('maximize')} />
      <IconButton icon={X} label="Close" onClick={request('close')} />
    </div>
  );
}
