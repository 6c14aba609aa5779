import { observer } from 'mobx-react-lite';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import type { FilePanelModel } from './state/FilePanelModel.ts';

export const DeleteDialog = observer(function DeleteDialog({
  model: { store, actions },
}: {
  model: FilePanelModel;
}) {
  if (!actions.deletion) return null;
  const { roots, place, running, failure } = actions.deletion;
  const { filesystem: t, common } = store.i18n.t;
  return (
    <ConfirmDialog
      open
      danger
      title={common.confirmDeleteTitle}
      subject={place}
      message={
        <>
          {roots.length === 1 ? t.confirmDelete(roots[0].name) : t.confirmDeleteMany(roots.length)}
          {/* The status line says so too, but behind the backdrop. */}
          {failure && (
            <Notice tone="danger" className="filesystem-delete-failure">
              {failure}
            </Notice>
          )}
        </>
      }
      confirmText={common.delete}
      cancelText={common.cancel}
      loading={running}
      // A large tree on a slow line takes minutes, and nobody can type into a terminal behind the question.
      leaveText={t.deleteInBackground}
      onConfirm={actions.confirmDeletion}
      onCancel={actions.closeDeletion}
    />
  );
});

export const ConflictDialog = observer(function ConflictDialog({
  model: { store, transfers },
}: {
  model: FilePanelModel;
}) {
  if (!transfers.pendingPaste) return null;
  const { filesystem: t, common } = store.i18n.t;
  return (
    <ConfirmDialog
      open
      danger
      unasked
      title={t.pasteConflictTitle}
      subject={transfers.pendingPaste.target.place}
      message={t.pasteConflictMessage(
        transfers.pendingPaste.conflictNames.length,
        transfers.overwriteConflictPreview,
      )}
      confirmText={t.overwriteAndPaste}
      secondaryText={t.keepBothAndPaste}
      cancelText={common.cancel}
      onConfirm={() => transfers.confirmConflictAndPaste('overwrite')}
      onSecondary={() => transfers.confirmConflictAndPaste('rename')}
      onCancel={transfers.dropPendingPaste}
    />
  );
});
