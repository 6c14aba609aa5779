/*
 * Puts one chat panel together: it looks up the session of the active tab, creates the panel's
 * `ChatActions`, and hands both to the header, transcript, composer and dialogs. Find and user
 * navigation each work out a target message, which the transcript receives as props. The list ref
 * links navigation with the transcript, and `actions.composer` links the context menu with the
 * input field. Without a session only the header and an empty state with a button for a new chat
 * remain.
 */
import { MessageSquare } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useMemo, useRef } from 'react';
import type { PanelRendererProps } from '../layout/frame/PanelRendererProps.ts';
import { Button } from '../shell/kit/Button.tsx';
import { EmptyState } from '../shell/kit/EmptyState.tsx';
import { PromptTextModal } from '../shell/kit/PromptTextModal.tsx';
import { PanelFindBar } from '../shell/PanelFindBar.tsx';
import { ChatActions } from './ChatActions.ts';
import { ChatConfirmations } from './ChatConfirmations.tsx';
import { ChatInputArea } from './ChatInputArea.tsx';
import { ChatHeader } from './header/ChatHeader.tsx';
import { ChatNavigation } from './header/ChatNavigation.tsx';
import { useChatContextMenu } from './header/useChatContextMenu.ts';
import { useUserNavigation } from './header/useUserNavigation.ts';
import { SeamlessOverlay } from './SeamlessOverlay.tsx';
import { ChatMessageList } from './transcript/ChatMessageList.tsx';
import { SpokenAnswer } from './transcript/SpokenAnswer.tsx';
import type { ChatMessageListHandle } from './transcript/TranscriptViewport.ts';
import { useChatFind } from './useChatFind.ts';
import './ChatPanel.css';

/** The chats of one layout panel: their tabs, the transcript of the active one, and the panel's one composer. */
export const ChatPanel = observer(function ChatPanel(panel: PanelRendererProps) {
  const { store, panelId, activeTabId, onSelectTab } = panel;
  const session = store.chat.getSessionById(activeTabId);
  const list = useRef<ChatMessageListHandle>(null);
  // The views below share this one instance, and the dialogs read from it what is being asked. A
  // new store, panel id or `onSelectTab` function creates another instance, so the parent should
  // pass a stable callback; one made anew on each render would replace the actions every time.
  const actions = useMemo(() => new ChatActions(store, panelId, onSelectTab), [store, panelId, onSelectTab]);
  // This hook and the two after it stand above the early return because React needs the same hooks
  // in the same order on each render. They therefore have to cope with a missing session.
  const find = useChatFind(session, store.i18n.t);
  const navigation = useUserNavigation(session, list);
  const contextMenu = useChatContextMenu(store, panelId, session, actions.composer);

  // Such as in a saved layout whose chat stands in another window.
  if (!session) {
    const { chat, layout } = store.i18n.t;
    return (
      <div className="chat-panel" tabIndex={-1}>
        <ChatHeader {...panel} actions={actions} />
        <EmptyState
          icon={MessageSquare}
          action={
            <Button size="sm" onClick={actions.openNewSession}>
              {chat.newSession}
            </Button>
          }
        >
          {layout.emptyChatTabs}
        </EmptyState>
      </div>
    );
  }
  // The find handler listens in the capture phase, so it sees a key before the composer or any
  // other child does. A `tabIndex` of -1 lets the panel take focus by click or script without
  // becoming a stop for the Tab key. `SpokenAnswer` is keyed by session and so starts afresh with
  // each chat.
  return (
    <div className="chat-panel" tabIndex={-1} onKeyDownCapture={find.onKeyDownCapture}>
      <ChatHeader {...panel} actions={actions} />
      <div role="none" className="chat-panel__body" onContextMenu={contextMenu.onContextMenu}>
        {find.isOpen && <PanelFindBar {...find.bar} />}
        <ChatNavigation navigation={navigation} list={list} />
        <ChatMessageList
          store={store}
          session={session}
          actions={actions}
          listRef={list}
          searchQuery={find.query}
          searchTargetMessageId={find.targetId}
          searchMatchedMessageIds={find.matchedIds}
          userNavTargetMessageId={navigation.targetId}
          userNavTargetVersion={navigation.version}
        />
        <SpokenAnswer key={session.id} session={session} />
        {store.chatDisplayMode === 'seamless' && (
          <SeamlessOverlay store={store} session={session} actions={actions} />
        )}
        <ChatInputArea store={store} session={session} actions={actions} />
      </div>
      <ChatConfirmations store={store} session={session} actions={actions} />
      <PromptTextModal state={contextMenu.renamePrompt} onClose={contextMenu.closeRenamePrompt} />
    </div>
  );
});
