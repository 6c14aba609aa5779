/*
 * Draws a button whose menu makes new terminal tabs. The local entry goes through
 * `createLocalTab`; saved connections are read from the settings, type by type, and call the store
 * method that the table names for their type. Both report the new tab's id to `onTabCreated`,
 * while the last entry calls `openConnections` and reports nothing.
 */
import { savedConnectionTitle } from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import { Cable, Laptop, MonitorCog, Plus, Server } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Fragment } from 'react';
import { MenuItem, MenuSeparator } from '../../shell/kit/Menu.tsx';
import { MenuButton } from '../../shell/kit/MenuButton.tsx';
import type { AppStore } from '../../stores/AppStore.ts';

/**
 * The order here is the order of the groups in the menu. `as const` keeps the names literal, so
 * that the compiler can check `connections[type]` and `store[create]`.
 */
const SAVED_TYPES = [
  { type: 'ssh', icon: Server, create: 'createSshTab' },
  { type: 'winrm', icon: MonitorCog, create: 'createWinrmTab' },
  { type: 'serial', icon: Cable, create: 'createSerialTab' },
] as const;

const IN_BACKGROUND = { ensurePanel: false, attachToPanel: false, startRuntime: true };

interface TerminalAddButtonProps {
  store: AppStore;
  title: string;
  targetPanelId?: string | null;
  /** Whether a terminal panel is made when there is none. */
  ensurePanelOnCreate?: boolean;
  /** Saved connections start at once, and are put into no particular panel. */
  createSshInBackground?: boolean;
  onTabCreated?(tabId: string): void;
}

/** The menu of new terminal tabs: a local shell, or one of the saved connections. */
export const TerminalAddButton = observer(function TerminalAddButton({
  store,
  title,
  targetPanelId,
  ensurePanelOnCreate: ensurePanel = true,
  createSshInBackground,
  onTabCreated,
}: TerminalAddButtonProps) {
  const { t } = store.i18n;
  // A null id is not passed on, so `onTabCreated` runs only when there is a tab to name.
  const report = (tabId: string | null) => tabId && onTabCreated?.(tabId);
  // `startRuntime` is true only when no panel may be made and none is given. With the default
  // `ensurePanel` it is false.
  const openLocal = () =>
    report(
      store.createLocalTab(targetPanelId, { ensurePanel, startRuntime: !ensurePanel && !targetPanelId }),
    );
  // In the background case `targetPanelId` and `ensurePanel` are both set aside, but only for
  // saved connections; the local entry above still follows them.
  const [panelId, options] = createSshInBackground ? [null, IN_BACKGROUND] : [targetPanelId, { ensurePanel }];
  return (
    <MenuButton icon={Plus} label={title}>
      <MenuItem icon={Laptop} onSelect={openLocal}>
        {t.terminal.local}
      </MenuItem>
      {SAVED_TYPES.map(({ type, icon, create }) =>
        store.settings?.connections[type].map((entry, index) => (
          <Fragment key={entry.id}>
            {index === 0 && <MenuSeparator />}
            <MenuItem icon={icon} onSelect={() => report(store[create](entry.id, panelId, options))}>
              {savedConnectionTitle(entry)}
            </MenuItem>
          </Fragment>
        )),
      )}
      <MenuSeparator />
      <MenuItem icon={Server} onSelect={store.openConnections}>
        {t.connections.manage}
      </MenuItem>
    </MenuButton>
  );
});
