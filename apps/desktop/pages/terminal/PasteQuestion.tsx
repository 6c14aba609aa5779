import { observer } from 'mobx-react-lite';
import { CodeBlock } from '../shell/kit/CodeBlock.tsx';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import type { AppStore } from '../stores/AppStore.ts';
import type { PasteGate } from './runtime/PasteGate.ts';

/** Of a longer text nobody reads the rest, and drawing it would hold up the window. */
const SHOWN_LENGTH = 50_000;

/** Shows the lines that a terminal would run as they are pasted, and asks for them. */
export const PasteQuestion = observer(function PasteQuestion({
  store,
  gate,
}: {
  store: AppStore;
  gate: PasteGate;
}) {
  const { terminal, common } = store.i18n.t;
  const { question } = gate;
  if (!question) return null;
  const { text, isUnasked } = question;
  const rest = text.slice(SHOWN_LENGTH);
  return (
    <ConfirmDialog
      key={gate.answered}
      danger
      open
      unasked={isUnasked}
      title={terminal.pasteLines}
      subject={gate.tabIds.map((id) => store.getTerminalTab(id)?.title).join(', ')}
      message={
        <div className="paste-question">
          {terminal.pasteRunsLines}
          <CodeBlock>{text.slice(0, SHOWN_LENGTH)}</CodeBlock>
          {rest && terminal.pasteRest(rest.length)}
        </div>
      }
      confirmText={terminal.pasteAndRun}
      cancelText={common.cancel}
      onConfirm={() => gate.answer(true)}
      onCancel={() => gate.answer(false)}
    />
  );
});
