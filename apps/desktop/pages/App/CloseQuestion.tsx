/*
 * Asks for confirmation before a window closes, and shows nothing while the closing state holds no
 * question. The answer goes back to that same state, which either closes the window or stays.
 */
import { observer } from 'mobx-react-lite';
import { ConfirmDialog } from '../shell/kit/ConfirmDialog.tsx';
import type { AppStore } from '../stores/AppStore.ts';

/** Names what would be lost with the window, once and together. */
export const CloseQuestion = observer(function CloseQuestion({
  store: { closing, i18n },
}: {
  store: AppStore;
}) {
  const { question } = closing;
  if (!question) return null;
  const { common, layout: texts } = i18n.t;
  const { commands, agents, transfers, unsaved } = question;
  // An empty list gives false and is filtered out before joining. Two commands and one unsaved
  // text thus make two paragraphs, of three lines and two.
  const paragraphs = [
    commands.length > 0 && [texts.commandsEndWithWindow, ...commands].join('\n'),
    agents.length > 0 && [texts.agentsEndWithWindow, ...agents].join('\n'),
    transfers.length > 0 && [texts.transfersEndWithWindow, ...transfers].join('\n'),
    unsaved.length > 0 && [texts.textLostWithWindow, ...unsaved].join('\n'),
  ];
  return (
    <ConfirmDialog
      open
      danger
      title={texts.closeWindowTitle}
      message={paragraphs.filter(Boolean).join('\n\n')}
      confirmText={common.close}
      cancelText={common.cancel}
      onConfirm={closing.close}
      onCancel={closing.stay}
    />
  );
});
