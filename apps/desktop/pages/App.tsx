/*
 * Lays out a whole window: the top bar, the workspace with its overlays, and the dialogs, toasts
 * and palette after them. The store's view decides which overlay shows, and a migration notice
 * lies over them while there is one. Being an observer, the component renders again when the store
 * values it has read change, and the texts reach its descendants through the context.
 */
import { observer } from 'mobx-react-lite';
import { CloseQuestion } from './App/CloseQuestion.tsx';
import {
  HistoryMigrationOverlay,
  shouldShowHistoryMigrationOverlay,
} from './App/HistoryMigrationOverlay.tsx';
import { Overlay } from './App/Overlay.tsx';
import { useOverlayViews } from './App/useOverlayViews.ts';
import { VersionDialog } from './App/VersionDialog.tsx';
import { LayoutWorkspace } from './layout/LayoutWorkspace.tsx';
import { CommandPalette } from './shell/CommandPalette.tsx';
import { Contained } from './shell/Contained.tsx';
import { TextsContext } from './shell/i18n/useTexts.ts';
import { currentPlatform } from './shell/state/platform.ts';
import { ToastStack } from './shell/ToastStack.tsx';
import { TopBar } from './shell/TopBar.tsx';
import type { AppStore } from './stores/AppStore.ts';
import './App/App.css';

/** A window. */
export const App = observer(function App({ store }: { store: AppStore }) {
  const { view, historyMigrationState } = store;
  // Holds the state itself or null, so the same value tells whether there is a notice and supplies
  // its content.
  const notice = shouldShowHistoryMigrationOverlay(historyMigrationState) ? historyMigrationState : null;
  // Undefined until the code of the views has loaded. An overlay opened before that is shown empty
  // and fills in afterwards.
  const views = useOverlayViews(store);
  // Shared by the three overlays, which stay mounted together and differ in the name they compare
  // with the current view. A notice makes them inert, so that nobody can click or type in a view
  // beneath it.
  const overlay = (name: typeof view) => ({ store, view: name, inert: notice !== null });
  return (
    <TextsContext value={store.i18n.t}>
      <div className={`app platform-${currentPlatform()}`}>
        <Contained store={store}>
          <TopBar store={store} />
        </Contained>
        <main className="app__body">
          <LayoutWorkspace store={store} isCovered={view !== 'main' || notice !== null} />
          <Overlay {...overlay('settings')}>{views && <views.SettingsView store={store} />}</Overlay>
          <Overlay {...overlay('connections')}>{views && <views.ConnectionsView store={store} />}</Overlay>
          <Overlay {...overlay('dashboard')}>{views && <views.DashboardView store={store} />}</Overlay>
          {notice && <HistoryMigrationOverlay state={notice} />}
        </main>
        <Contained store={store}>
          <CloseQuestion store={store} />
        </Contained>
        <Contained store={store}>
          <VersionDialog store={store} />
        </Contained>
        <Contained store={store}>
          <ToastStack />
        </Contained>
        <Contained store={store}>
          <CommandPalette store={store} />
        </Contained>
      </div>
    </TextsContext>
  );
});
