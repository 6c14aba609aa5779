/*
 * Draws the connection manager: a navigation of sections, the list of the chosen section beside
 * its editor, and three confirmation dialogs. One `ManagerState` is shared by the view, the list
 * and the editor. Clicks call its methods, and the observers redraw from the fields those methods
 * change. `editingId` decides between the editor and the hint to select something, while
 * `deleteConfirm`, `next` and `asksToReplace` each open a dialog of their own, whose two buttons
 * lead back into the same state.
 */
import { MousePointerClick, Plus } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Activity, useState } from 'react';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { IconButton } from '../shell/kit/IconButton.tsx';
import { NavItem, NavLayout } from '../shell/kit/NavLayout.tsx';
import { Section } from '../shell/kit/Section.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import { EntryEditor } from './EntryEditor.tsx';
import { EntryList } from './EntryList.tsx';
import { ManagerState } from './ManagerState.ts';
import { PuttyImportButton } from './PuttyImportButton.tsx';
import { CONNECTION_MANAGER_SECTIONS, connectionNavLabel } from './sectionTable.ts';
import './connections.css';

/** The manager of saved connections and of the automation catalogue. Closed, it keeps its state and follows nothing. */
export const ConnectionsView = observer(function ConnectionsView({ store }: { store: AppStore }) {
  // The initializer runs at mount only, so the draft and any open question outlive each render.
  // The state is held outside the `Activity` below, which hides its children and stops their
  // effects without discarding them. A different `store` passed later would not reach this object.
  const [state] = useState(() => new ManagerState(store));
  const { t } = store.i18n;
  // The navigation compares this with the entries of `CONNECTION_MANAGER_SECTIONS` by identity, so
  // it has to be the very object from that table; a copy would leave no item selected. Its id is
  // also the key of the body, so another section mounts a new list and editor. Within a section
  // `draftNumber` does the same for the editor alone.
  const { definition } = state;
  return (
    <Activity mode={store.view === 'connections' ? 'visible' : 'hidden'}>
      <NavLayout
        label={t.connections.title}
        backLabel={t.common.back}
        onBack={store.closeOverlay}
        nav={CONNECTION_MANAGER_SECTIONS.map((section) => (
          <NavItem
            key={section.id}
            icon={section.icon}
            label={connectionNavLabel(section, t)}
            selected={section === definition}
            onClick={() => state.selectSection(section.id)}
          />
        ))}
      >
        <div key={definition.id} className="connections">
          <Section
            title={connectionNavLabel(definition, t)}
            description={definition.note?.(t)}
            actions={
              <>
                {definition.importsPutty && <PuttyImportButton store={store} />}
                <IconButton
                  variant="secondary"
                  icon={Plus}
                  label={t.common.add}
                  onClick={state.startNewEntry}
                />
              </>
            }
          />
          <div className="connections__body" data-editing={state.editingId !== null}>
            <EntryList store={store} state={state} />
            {state.editingId === null ? (
              <EmptyState icon={MousePointerClick}>{t.common.selectOrCreate}</EmptyState>
            ) : (
              <EntryEditor key={state.draftNumber} store={store} state={state} />
            )}
          </div>
        </div>
      </NavLayout>
      <ConfirmDialog
        danger
        open={state.deleteConfirm !== null}
        loading={state.isDeleting}
        title={t.common.confirmDeleteTitle}
        subject={state.doomedName}
        message={
          <>
            {t.common.confirmDeleteConfig}
            {state.deleteWarning && <p>{state.deleteWarning}</p>}
          </>
        }
        confirmText={t.common.delete}
        cancelText={t.common.cancel}
        onConfirm={state.confirmDelete}
        onCancel={state.cancelDelete}
      />
      <ConfirmDialog
        danger
        open={state.next !== null}
        title={t.connections.discardTitle}
        message={t.connections.discardMessage(state.draft?.name ?? '')}
        confirmText={t.connections.discard}
        cancelText={t.common.cancel}
        onConfirm={state.discardDraft}
        onCancel={state.keepDraft}
      />
      <ConfirmDialog
        danger
        open={state.asksToReplace}
        title={t.connections.replaceTitle}
        subject={state.draft?.name}
        message={t.connections.replaceMessage}
        confirmText={t.fileEditor.replace}
        cancelText={t.common.cancel}
        onConfirm={state.replaceStored}
        onCancel={state.keepStored}
      />
    </Activity>
  );
});
