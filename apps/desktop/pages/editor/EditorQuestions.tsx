/*
 * Asks the editor's two questions: whether to discard unsaved changes, and whether to replace
 * foreign text. Both components read the question from the fileEditor store and hand the answer
 * back to it, keeping no answer themselves. The first is a dialog, the second a notice within the
 * panel.
 */
import { observer } from 'mobx-react-lite';
import { Button } from '../shell/kit/Button.tsx';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import { Notice } from '../shell/kit/Notice.tsx';
import { useQuestion } from '../shell/kit/useQuestion.ts';
import type { AppStore } from '../stores/AppStore.ts';

export const DiscardQuestion = observer(function DiscardQuestion({ store }: { store: AppStore }) {
  // Confirming and cancelling both go to answerDiscard, so the store hears of either outcome.
  const { fileEditor } = store;
  const { common, fileEditor: t } = store.i18n.t;
  return (
    <ConfirmDialog
      open={fileEditor.asksToDiscard}
      danger
      title={t.discardTitle}
      subject={fileEditor.filePath ?? ''}
      message={t.discardMessage}
      confirmText={t.discard}
      cancelText={common.cancel}
      onConfirm={() => fileEditor.answerDiscard(true)}
      onCancel={() => fileEditor.answerDiscard(false)}
    />
  );
});

/** Stands under the text and leaves the keys there: who has pressed Ctrl+S types on. */
export const ReplaceQuestion = observer(function ReplaceQuestion({ store }: { store: AppStore }) {
  const { foreignText } = store.fileEditor;
  // Replacing is a component of its own so that its hook starts when there is a question and ends
  // with it.
  return foreignText && <Replacing store={store} question={foreignText.question} />;
});

function Replacing({ store: { fileEditor, i18n }, question }: { store: AppStore; question: string }) {
  // Until isReady, both buttons are deaf. The capture handler around them also sees a click before
  // the buttons do.
  const { isReady, place, refuseEarlyClick } = useQuestion('unasked', question);
  return (
    <div className="file-editor__question">
      <Notice
        boxed
        tone="warning"
        action={
          <div ref={place} role="none" className="file-editor__answers" onClickCapture={refuseEarlyClick}>
            <Button size="sm" deaf={!isReady} onClick={fileEditor.keepForeignText}>
              {i18n.t.common.cancel}
            </Button>
            <Button
              size="sm"
              variant="danger"
              deaf={!isReady}
              onClick={() => void fileEditor.replaceForeignText()}
            >
              {i18n.t.fileEditor.replace}
            </Button>
          </div>
        }
      >
        {question}
      </Notice>
    </div>
  );
}
