import { type KeyboardEvent, useRef, useState } from 'react';
import type { TranslationTable } from './i18n/translations.ts';
import { isFindShortcutEvent } from './textFind.ts';

/** What every panel with a find bar keeps: whether it is open, the query, and the shortcut that opens it. */
export function usePanelFind() {
  const inputRef = useRef<HTMLInputElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [query, setQuery] = useState('');

  const open = () => {
    setOpen(true);
    inputRef.current?.focus();
    inputRef.current?.select();
  };
  const close = () => {
    setOpen(false);
    setQuery('');
  };
  /** For the panel's root, where it sees the shortcut before a terminal or a field does. */
  const onKeyDownCapture = (event: KeyboardEvent) => {
    if (!isFindShortcutEvent(event)) return;
    event.preventDefault();
    event.stopPropagation();
    open();
  };
  return { inputRef, isOpen, query, setQuery, open, close, onKeyDownCapture };
}

/** The find bar's count, for the match at `index` of `total`. */
export function findResultLabel(t: TranslationTable, query: string, index: number, total: number): string {
  if (!query.trim()) return '';
  return total > 0 ? t.common.findResults(Math.max(0, index + 1), total) : t.common.findNoResults;
}
