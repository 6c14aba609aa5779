/*
 * Draws one stored chat as a row that opens it, selects it or edits its title, as the shared
 * ChatHistory says. The row reads that state and keeps none of its own; only the editor holds a
 * draft, until it is confirmed or dropped. The delete button merely sets the pending deletion,
 * which the panel's dialog then confirms or cancels.
 */
import type { ChatHistoryEntry } from '@tovrel/shared/chat/chatSessions.ts';
import { Check, Clock, PenLine, Trash2, X } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { type MouseEvent, useState } from 'react';
import type { TranslationTable } from '../../shell/i18n/translations.ts';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { Input } from '../../shell/kit/Input.tsx';
import { StatusDot } from '../../shell/kit/StatusDot.tsx';
import type { ChatHistory } from './ChatHistory.ts';
import { formatDate } from './formatDate.ts';

/** More than its two lines hold. A chat that began with a pasted log has all of it as its title. */
export const SHOWN_TITLE_LENGTH = 400;

interface EntryProps {
  t: TranslationTable;
  history: ChatHistory;
  entry: ChatHistoryEntry;
}

export const ChatHistoryRow = observer(function ChatHistoryRow({
  t,
  history,
  entry,
  isAtWork,
  onOpen,
}: EntryProps & { isAtWork: boolean; onOpen(id: string): void }) {
  const { id } = entry;
  const texts = t.chat.history;
  // `editingId` holds a single id, so one row at most shows the editor, and starting on another
  // row closes this one.
  const isEditing = history.editingId === id;
  const isSelected = history.selectedIds.has(id);
  const handleItemClick = (event: MouseEvent) => {
    // The event itself serves as the keys, since it carries `shiftKey`, `ctrlKey` and `metaKey`.
    // Outside selection, a click opens nothing while a title is being edited: opening closes the
    // panel, and the draft would be lost.
    if (history.isSelecting) history.select(id, event);
    else if (!history.editingId) onOpen(id);
  };
  // `undefined` removes the attribute, where `false` would be written out as "false" and still
  // match a style for its presence. A chat that waits for the user shows that even when it is also
  // at work.
  return (
    <li className="chat-history__row" data-selected={isSelected || undefined}>
      {isEditing ? (
        <TitleEditor t={t} history={history} entry={entry} />
      ) : (
        <button
          type="button"
          className="chat-history__entry"
          aria-pressed={history.isSelecting ? isSelected : undefined}
          onClick={handleItemClick}
        >
          <span className="chat-history__title">{entry.title.slice(0, SHOWN_TITLE_LENGTH)}</span>
          <span className="chat-history__meta">
            {entry.waitsForUser ? (
              <StatusDot tone="warning" label={t.layout.listPanelChatWaits} />
            ) : isAtWork ? (
              <StatusDot tone="accent" label={t.layout.listPanelChatRunning} />
            ) : (
              <Clock />
            )}
            {formatDate(entry.updatedAt, texts)}
            <span>{`${entry.messagesCount} ${texts.messages}`}</span>
          </span>
        </button>
      )}
      {!history.isSelecting && !isEditing && (
        <IconButton icon={PenLine} label={texts.renameSession} onClick={() => history.setEditing(id)} />
      )}
      <IconButton
        icon={Trash2}
        label={texts.deleteSession}
        onClick={() => history.setDeletion({ kind: 'single', ids: [id] })}
      />
    </li>
  );
});

function TitleEditor({ t, history, entry }: EntryProps) {
  // Starts from the whole title, not the shortened one of the row, so saving does not cut a long
  // title. The editor is mounted anew for each edit, which drops an earlier draft.
  const [text, setText] = useState(entry.title);
  // Blank text closes the editor without renaming.
  const confirm = () => history.handleConfirmRename(entry.id, text);
  const cancel = () => history.setEditing(null);
  return (
    <div className="chat-history__editor">
      <Input
        compact
        autoFocus
        aria-label={t.chat.history.renameSession}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onFocus={(event) => event.target.select()}
        onKeyDown={(event) => {
          if (event.key === 'Enter') void confirm();
          // During composition, Escape belongs to the input method and must not close the editor.
          if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
          // The next one closes the whole history.
          event.preventDefault();
          cancel();
        }}
      />
      <IconButton icon={Check} label={t.common.save} onClick={confirm} />
      <IconButton icon={X} label={t.common.cancel} onClick={cancel} />
    </div>
  );
}
