import { observer } from 'mobx-react-lite';
import {
  HistoryMigrationOverlay,
  shouldShowHistoryMigrationOverlay,
} from './App/HistoryMigrationOverlay.tsx';
import { VersionDialog } from './App/VersionDialog.tsx';
import { ConnectionsView } from './connections/ConnectionsView.tsx';
import { DashboardView } from './dashboard/DashboardView.tsx';
import { LayoutWorkspace } from './layout/LayoutWorkspace.tsx';
import { SettingsView } from './settings/SettingsView.tsx';
import { CommandPalette } from './shell/CommandPalette.tsx';
import { currentPlatform } from './shell/state/platform.ts';
import { ToastStack } from './shell/ToastStack.tsx';
import { TopBar } from './shell/TopBar.tsx';
import type { AppStore } from './stores/AppStore.ts';
import './App/App.css';

/** A window. The overlays are hidden and never taken down, so that what was typed into one waits there. */
export const App = observer(function App({ store }: { store: AppStore }) {
  const { view, historyMigrationState } = store;
  const notice = shouldShowHistoryMigrationOverlay(historyMigrationState) ? historyMigrationState : null;
  const overlay = (name: typeof view) => ({
    className: 'app__overlay',
    hidden: view !== name,
    inert: notice !== null,
  });
  return (
    <div className={`app platform-${currentPlatform()}`}>
      <TopBar store={store} />
      <main className="app__body">
        <LayoutWorkspace store={store} isCovered={view !== 'main' || notice !== null} />
        <div {...overlay('settings')}>
          <SettingsView store={store} />
        </div>
        <div {...overlay('connections')}>
          <ConnectionsView store={store} />
        </div>
        <div {...overlay('dashboard')}>
          <DashboardView store={store} />
        </div>
        {notice && <HistoryMigrationOverlay state={notice} />}
      </main>
      <VersionDialog store={store} />
      <ToastStack />
      <CommandPalette store={store} />
    </div>
  );
});
