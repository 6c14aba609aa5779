/*
 * Two confirmation dialogs take their open state from `actions`, and confirming or cancelling
 * calls back into it. The dialog for a queued prompt also needs that prompt to be in the session's
 * queue still, so it closes when the prompt leaves.
 */
import { observer } from 'mobx-react-lite';
import { useEffect } from 'react';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import type { ChatViewProps } from './ChatViewProps.ts';

/** The questions before a rollback, and before a queued prompt replaces what the composer holds. */
export const ChatConfirmations = observer(function ChatConfirmations({
  store,
  session,
  actions,
}: ChatViewProps) {
  const { rollback, queue } = store.i18n.t.chat;
  const target = actions.queueEditTarget;
  const prompts = store.chat.belongings.queueOf(session?.id ?? '').prompts;
  const isStillQueued = session && target && prompts.some(({ id }) => id === target.id);
  useEffect(() => {
    // Hiding the dialog would not be enough: the target would stay set in `actions`, and the
    // question would come back if a prompt with that id were in the queue again. With no target
    // there is nothing to cancel.
    if (target && !isStillQueued) actions.cancelQueueEdit();
  }, [actions, target, isStillQueued]);

  return (
    <>
      <ConfirmDialog
        open={actions.rollbackTarget !== null}
        danger
        loading={actions.isRollingBack}
        title={rollback.title}
        message={rollback.message}
        confirmText={rollback.confirm}
        cancelText={rollback.cancel}
        onConfirm={actions.handleRollbackConfirm}
        onCancel={actions.closeRollback}
      />
      {isStillQueued && (
        <ConfirmDialog
          open
          danger
          title={queue.editConfirmTitle}
          message={queue.editConfirmMessage}
          confirmText={queue.editConfirm}
          cancelText={queue.editCancel}
          onConfirm={() => actions.handleQueueEditConfirm(session.id, target)}
          onCancel={actions.cancelQueueEdit}
        />
      )}
    </>
  );
});
