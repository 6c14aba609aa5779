/*
 * Connects the MobX chat state to a TranscriptViewport, which decides what rows are mounted. A
 * computed turns the session into content, a layout effect hands that to the viewport, and the
 * viewport's mounted items come back through useSyncExternalStore to be rendered as rows. Rows
 * report their elements to the viewport. Find and user navigation both go through its reveal,
 * after the content has been shown.
 */
import { MessageSquare } from 'lucide-react';
import { computed, untracked } from 'mobx';
import { observer } from 'mobx-react-lite';
import {
  type ReactNode,
  type Ref,
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
} from 'react';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import type { UiChatSession } from '../../stores/chat/UiChatSession.ts';
import { useBannerUiState } from '../banners/useBannerUiState.ts';
import type { ChatViewProps } from '../ChatViewProps.ts';
import { buildChatRenderItems } from './chatRenderItems.ts';
import { MessageRow } from './MessageRow.tsx';
import { findRowOfText, splitLongAnswers } from './splitLongAnswers.ts';
import {
  type ChatMessageListHandle,
  type TranscriptContent,
  TranscriptViewport,
} from './TranscriptViewport.ts';
import './transcript.css';

interface ChatMessageListProps extends ChatViewProps {
  listRef: Ref<ChatMessageListHandle>;
  searchQuery: string;
  searchTargetMessageId: string | null;
  searchMatchedMessageIds: ReadonlySet<string>;
  userNavTargetMessageId: string | null;
  /** A change scrolls to the target again. */
  userNavTargetVersion: number;
}

/** The transcript, of which only the rows near the view exist. */
export const ChatMessageList = observer(function ChatMessageList(props: ChatMessageListProps) {
  const { store, session, actions, searchQuery, searchTargetMessageId, userNavTargetMessageId } = props;
  // Made once by the initializer, so the same viewport serves while the component is mounted, even
  // when the session changes.
  const [viewport] = useState(() => new TranscriptViewport());
  // The computed keeps its content object until something it tracks changes. A render for another
  // reason gets the same object, so the effect that shows it does not run again.
  const content = useMemo(
    () => computed(() => readContent(store, session, viewport)),
    [store, session, viewport],
  ).get();
  // A long answer can be split over several rows, so the find needs the row with the text and not
  // just the message.
  const searchTargetRowId = useMemo(
    () => findRowOfText(content.items, searchTargetMessageId, searchQuery),
    [content.items, searchTargetMessageId, searchQuery],
  );
  const mounted = useSyncExternalStore(viewport.subscribe, viewport.getMountedItems);
  const banners = useBannerUiState(session);

  useImperativeHandle(props.listRef, () => viewport, [viewport]);
  // Layout effects run in the order written: the content is shown before the reveals below look
  // for their rows in it.
  useLayoutEffect(() => viewport.show(content), [viewport, content]);
  // Has no dependency list on purpose: it runs after every render, when the mounted rows may have
  // changed.
  useLayoutEffect(() => viewport.update());
  useReveal(viewport, searchTargetRowId, 0, searchQuery);
  useReveal(viewport, userNavTargetMessageId, props.userNavTargetVersion);

  return (
    <section
      ref={viewport.attach}
      className="chat-transcript"
      aria-label={store.i18n.t.chat.transcript}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
      tabIndex={0}
    >
      <div className="chat-transcript__rows">
        {session &&
          mounted.map((item) => (
            <ObservedChatRow key={item.id} itemId={item.id} viewport={viewport}>
              <MessageRow
                store={store}
                session={session}
                actions={actions}
                item={item}
                bannerUiState={banners.entryOf(item.id)}
                onBannerUiStateChange={banners.change}
                foundText={props.searchMatchedMessageIds.has(item.messageId) ? searchQuery : undefined}
                isActiveSearchMatch={item.id === searchTargetRowId}
                isUserNavTarget={item.id === userNavTargetMessageId}
              />
            </ObservedChatRow>
          ))}
      </div>
      {session && !session.isRead && (
        <EmptyState icon={MessageSquare} className="chat-transcript__loading">
          {store.i18n.t.chat.loading}
        </EmptyState>
      )}
      {session?.isRead && session.messagesCount === 0 && (
        <EmptyState icon={MessageSquare}>{store.i18n.t.chat.placeholder}</EmptyState>
      )}
    </section>
  );
});

/** Follows the list's version instead of every message, so streamed text rebuilds nothing. */
function readContent(
  store: AppStore,
  session: UiChatSession | null,
  viewport: TranscriptViewport,
): TranscriptContent {
  // These three reads are the tracked ones. Whatever is read inside untracked below does not cause
  // a rebuild, so a change to the list has to raise renderListVersion to be seen.
  const displayMode = store.chatDisplayMode;
  const isThinking = session?.isThinking ?? false;
  void session?.renderListVersion;
  return untracked(() => {
    const last = session?.messagesById.get(session.messageIds.at(-1) ?? '');
    // True for a message that is on screen as one unsplit row. The splitter gets this to take into
    // account what is already drawn.
    const isDrawnWhole = (id: string) =>
      viewport.getMountedItems().some((item) => item.id === id && !item.answerPart);
    // The little that is held of an unread chat would jump as soon as the rest is there.
    const items = session?.isRead
      ? splitLongAnswers(buildChatRenderItems(session, isThinking, displayMode), session, isDrawnWhole)
      : [];
    const userTailId = last?.role === 'user' ? last.id : undefined;
    // The last message must be a question and also own the last row. If the display mode leaves it
    // without a row, or the chat is unread, there is no questionId.
    const isQuestion = last?.type === 'ask' && items.at(-1)?.messageId === last.id;
    const questionId = isQuestion ? last.id : undefined;
    return { sessionId: session?.id, displayMode, items, isThinking, userTailId, questionId };
  });
}

/**
 * Reveals again when the id, the version or the text changes. A higher version repeats the jump to
 * the same id; the find passes a constant 0 and relies on the row and the text. A null id does
 * nothing.
 */
function useReveal(viewport: TranscriptViewport, id: string | null, version: number, text?: string) {
  useLayoutEffect(() => {
    if (id && version >= 0) viewport.reveal(id, text);
  }, [viewport, id, version, text]);
}

function ObservedChatRow(props: { itemId: string; viewport: TranscriptViewport; children: ReactNode }) {
  const { itemId, viewport } = props;
  // Kept stable because React detaches and attaches a ref again whenever its function changes,
  // which would happen at every render.
  const observe = useCallback((row: HTMLDivElement) => viewport.observeRow(itemId, row), [viewport, itemId]);
  return (
    <div ref={observe} className="chat-transcript__slot">
      {props.children}
    </div>
  );
}
