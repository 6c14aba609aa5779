import { useMemo, useState } from 'react';
import type { TranslationTable } from '../shell/i18n/translations.ts';
import { cycleSearchIndex, type SearchDirection } from '../shell/textFind.ts';
import { findResultLabel, usePanelFind } from '../shell/usePanelFind.ts';
import type { UiChatSession } from '../stores/chat/UiChatSession.ts';
import { findInChat, searchedTextsOf } from './findInChat.ts';

/** The find of a chat panel, for an observer to call. */
export function useChatFind(session: UiChatSession | null, t: TranslationTable) {
  const find = usePanelFind();
  const query = find.query.trim();
  const texts = useMemo(() => searchedTextsOf(session), [session]);
  // Read as the bar opens, so that the first letter does not wait for it.
  if (find.isOpen) texts.get();
  const search = useMemo(() => findInChat(texts, query), [texts, query]);
  const results = search.get();
  const matchedIds = useMemo(() => new Set(results), [results]);
  // A new query or session begins at its first result. Of a long chat earlier ones may still come, which move nothing.
  const [target, setTarget] = useState<{ search: typeof search; id?: string }>({ search });
  const place = target.search === search && target.id ? results.indexOf(target.id) : -1;
  const index = place === -1 && results.length > 0 ? 0 : place;
  if (index !== place) setTarget({ search, id: results[index] });
  const move = (direction: SearchDirection) =>
    setTarget({ search, id: results[cycleSearchIndex(index, results.length, direction)] });

  return {
    isOpen: find.isOpen,
    onKeyDownCapture: find.onKeyDownCapture,
    query,
    targetId: results[index] ?? null,
    matchedIds,
    bar: {
      inputRef: find.inputRef,
      value: find.query,
      placeholder: t.chat.searchPlaceholder,
      resultLabel: findResultLabel(t, query, index, results.length),
      disableNavigation: results.length === 0,
      onChange: find.setQuery,
      onPrevious: () => move('previous'),
      onNext: () => move('next'),
      onClose: find.close,
    },
  };
}
