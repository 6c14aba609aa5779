/*
 * Wraps the kit's dialog with the common texts for a deletion, leaving the deletion itself to the
 * caller.
 */
import { observer } from 'mobx-react-lite';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import type { AppStore } from '../stores/AppStore.ts';

interface DeleteConfirmationProps {
  store: AppStore;
  subject?: string;
  message: string;
  /**
   * Its result is not awaited, so the caller has to deal with a failure that comes later.
   */
  onDelete(): void;
  onClose(): void;
}

/** Asks before something is deleted, and closes without waiting for the deletion. */
export const DeleteConfirmation = observer(function DeleteConfirmation(props: DeleteConfirmationProps) {
  const { common } = props.store.i18n.t;
  return (
    <ConfirmDialog
      open
      danger
      title={common.confirmDeleteTitle}
      subject={props.subject}
      message={props.message}
      confirmText={common.delete}
      cancelText={common.cancel}
      onCancel={props.onClose}
      onConfirm={() => {
        // Runs before the closing; if it throws at once, the dialog stays open.
        props.onDelete();
        props.onClose();
      }}
    />
  );
});
