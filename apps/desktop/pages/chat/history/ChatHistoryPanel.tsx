/*
 * Shows the stored chats in a modal and ties its controls to one ChatHistory. An effect starts the
 * load; after that the header, the search field and the rows call the history's methods, and the
 * observer draws again what these change. Opening a chat goes through the app store instead. One
 * dialog confirms both kinds of deletion, and is open for as long as the history has a pending
 * one.
 */
import { History, Search, Trash2, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Checkbox } from '../../shell/kit/Checkbox.tsx';
import { ConfirmDialog } from '../../shell/kit/ConfirmDialog.tsx';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Modal } from '../../shell/kit/Modal.tsx';
import { SearchField } from '../../shell/kit/SearchField.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import { log, succeeds } from '../chatLog.ts';
import { useGrowingList } from '../useGrowingList.ts';
import { ChatHistory } from './ChatHistory.ts';
import { ChatHistoryRow, SHOWN_TITLE_LENGTH } from './ChatHistoryRow.tsx';
import './history.css';

/** The stored chats, over the whole window: to open, rename and delete. */
export const ChatHistoryPanel = observer(function ChatHistoryPanel({
  store,
  panelId,
  onClose,
}: {
  store: AppStore;
  /** Where a chat opens that is not open yet. */
  panelId: string;
  /**
   * Called by the close button, Escape and the backdrop, and after a chat has opened.
   */
  onClose(): void;
}) {
  const { common, chat } = store.i18n.t;
  const texts = chat.history;
  // Made once per mount: a new one on each render would lose the search, the selection and the
  // loaded entries. Opening the panel again therefore starts afresh.
  const [history] = useState(() => new ChatHistory(store.chat));
  const { entries, visibleEntries, selectedIds, deletion } = history;
  // Gets the entries already filtered, so a search reaches chats that have not been scrolled to
  // yet.
  const list = useGrowingList(visibleEntries);
  // `history` keeps its identity, so drawing again does not load again. Should the effect run
  // twice, the version lets only the newest answer in.
  useEffect(() => log.inBackground('Loading the chat history', history.loadHistory()), [history]);

  const open = async (id: string) => {
    // After a failure the panel stays open, so that another chat can be chosen.
    if (await succeeds('Failed to load session:', () => store.openChatSessionFromHistory(id, { panelId })))
      onClose();
  };
  // Names the chat in the dialog. A bulk deletion, or an id that is not in the list, leaves the
  // dialog without a subject.
  const doomed = deletion?.kind === 'single' && entries.find(({ id }) => id === deletion.ids[0]);
  // Used only while there are no entries at all; a search that matches none of them has its own
  // text below.
  const emptyText = history.isLoading ? texts.loading : texts.empty;

  // The search field depends on `entries`, not on `visibleEntries`: otherwise it would vanish with
  // the first term that matches nothing, and the term could not be corrected.
  return (
    <Modal className="chat-history" aria-label={texts.title} onEscape={onClose} onBackdropClick={onClose}>
      <div className="chat-history__header">
        <History />
        <h2 className="truncate">{texts.title}</h2>
        {entries.length > 0 && history.isSelecting && (
          <>
            <Checkbox checked={history.areAllVisibleSelected} onChange={history.toggleSelectAll}>
              {texts.selectAll}
            </Checkbox>
            <Button
              size="sm"
              icon={Trash2}
              data-tone="danger"
              disabled={selectedIds.size === 0}
              onClick={() => history.setDeletion({ kind: 'bulk', ids: [...selectedIds] })}
            >
              {`${texts.deleteSelected} (${selectedIds.size})`}
            </Button>
          </>
        )}
        {entries.length > 0 && (
          <Button
            size="sm"
            variant="ghost"
            aria-pressed={history.isSelecting}
            onClick={history.toggleSelecting}
          >
            {texts.selectMode}
          </Button>
        )}
        <IconButton icon={X} label={common.close} onClick={onClose} />
      </div>
      {entries.length > 0 && (
        <SearchField
          autoFocus
          value={history.searchText}
          placeholder={texts.searchPlaceholder}
          clearLabel={texts.clearSearch}
          onChange={history.setSearchText}
        />
      )}
      {entries.length === 0 && <EmptyState icon={History}>{emptyText}</EmptyState>}
      {entries.length > 0 && visibleEntries.length === 0 && (
        <EmptyState icon={Search}>{texts.searchNoResults}</EmptyState>
      )}
      {visibleEntries.length > 0 && (
        <ul className="chat-history__list" onScroll={list.onScroll}>
          {list.shown.map((entry) => (
            <ChatHistoryRow
              key={entry.id}
              t={store.i18n.t}
              history={history}
              entry={entry}
              isAtWork={store.chat.isAtWork(entry.id)}
              onOpen={open}
            />
          ))}
        </ul>
      )}
      <ConfirmDialog
        open={deletion !== null}
        danger
        loading={history.isDeleting}
        title={texts.confirmDeleteTitle}
        subject={doomed ? doomed.title.slice(0, SHOWN_TITLE_LENGTH) : undefined}
        message={deletion?.kind === 'bulk' ? texts.confirmDeleteMessage : texts.confirmDeleteSingle}
        confirmText={common.delete}
        cancelText={common.cancel}
        onConfirm={history.confirmDeletion}
        onCancel={() => history.setDeletion(null)}
      />
    </Modal>
  );
});
