/*
 * Connects a chat panel to a context menu shown through the korvash bridge. A right-click sends a
 * request with the panel's id and what is possible; the chosen action comes back later as an event
 * and is carried out here. Renaming only fills the prompt's state, which the caller draws and
 * closes.
 */
import { normalizeSessionTitleText } from '@tovrel/shared/chat/mentionText.ts';
import type { ContextMenuAction } from '@tovrel/shared/desktop/windows.ts';
import { type MouseEvent, type RefObject, useEffect, useEffectEvent, useState } from 'react';
import type { PromptTextModalState } from '../../shell/kit/PromptTextModal.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import type { UiChatSession } from '../../stores/chat/UiChatSession.ts';
import { log } from '../chatLog.ts';
import type { Composer } from '../composer/Composer.ts';

const selectedText = () => getSelection()?.toString() ?? '';

/** Copy, paste and rename on a right-click. */
export function useChatContextMenu(
  store: AppStore,
  panelId: string,
  session: UiChatSession | null,
  composer: RefObject<Composer | null>,
) {
  const id = `chat-panel-${panelId}`;
  const [renamePrompt, setRenamePrompt] = useState<PromptTextModalState | null>(null);

  // An effect event sees the current session and texts without the subscription being renewed. The
  // selection is also read again now, so copying does nothing if it has gone since the menu
  // opened.
  const perform = useEffectEvent(async (action: ContextMenuAction['action']) => {
    if (action === 'copy' && selectedText()) await navigator.clipboard.writeText(selectedText());
    if (action === 'paste') composer.current?.insertText(await navigator.clipboard.readText());
    if (action !== 'rename' || !session) return;
    setRenamePrompt({
      label: store.i18n.t.chat.history.renameSession,
      title: normalizeSessionTitleText(session.title),
      // An empty or missing title renames nothing. The session is the one for which the prompt was
      // opened, even if another has become active.
      onDone: (title) =>
        title && log.inBackground('Renaming', store.chat.renameChatSession(session.id, title)),
    });
  });
  useEffect(
    () =>
      korvash.ui.onContextMenuAction((answer) => {
        // Answers meant for other panels arrive here too, and the id sorts them out.
        if (answer.id === id) log.inBackground(`The menu's ${answer.action}`, perform(answer.action));
      }),
    [id],
  );

  const onContextMenu = (event: MouseEvent) => {
    event.preventDefault();
    const request = {
      id,
      canCopy: selectedText().trim() !== '',
      canPaste: true,
      canRename: session !== null,
    };
    log.inBackground('Showing the menu', korvash.ui.showContextMenu(request));
  };
  return { onContextMenu, renamePrompt, closeRenamePrompt: () => setRenamePrompt(null) };
}
