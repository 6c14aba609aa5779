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
  // A step counts only in the search where it was made: a new query or session begins at its first result.
  const [step, setStep] = useState({ search, index: 0 });
  const wanted = step.search === search && step.index < results.length ? step.index : 0;
  const index = results.length > 0 ? wanted : -1;
  const move = (direction: SearchDirection) => {
    if (index >= 0) setStep({ search, index: cycleSearchIndex(index, results.length, direction) });
  };

  return {
    isOpen: find.isOpen,
    onKeyDownCapture: find.onKeyDownCapture,
    query,
    index,
    targetId: results.at(index) ?? null,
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
