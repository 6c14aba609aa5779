import { observer } from 'mobx-react-lite';
import {
  type CSSProperties,
  type KeyboardEvent,
  type Ref,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { claimKeys, TAKES_KEYS } from '../shell/kit/settleKeys.ts';
import { meantKey } from '../shell/meantKey.ts';
import { PanelFindBar } from '../shell/PanelFindBar.tsx';
import {
  cycleSearchIndex,
  findTextMatches,
  type SearchDirection,
  type TextMatch,
} from '../shell/textFind.ts';
import { findResultLabel, type usePanelFind } from '../shell/usePanelFind.ts';
import type { AppStore } from '../stores/AppStore.ts';
import { applyEdit, prevailingLineEnd, toEditorText } from './lineEnds.ts';
import { indentInTextarea, lineOf, revealTextareaMatch } from './textareaEdits.ts';
import { useTextareaMenu } from './useTextareaMenu.ts';

interface TextEditorProps {
  store: AppStore;
  panelId: string;
  find: ReturnType<typeof usePanelFind>;
}

/** The text of the open file, and the find in it. */
export const TextEditor = observer(function TextEditor({ store, panelId, find }: TextEditorProps) {
  const { fileEditor } = store;
  const { t } = store.i18n;
  const area = useRef<HTMLTextAreaElement>(null);
  const marks = useRef<HTMLDivElement>(null);
  const mark = useRef<HTMLElement>(null);
  const { content } = fileEditor;
  const text = useMemo(() => toEditorText(content), [content]);
  // Settled as the file opens: an edit may take away every line, and an undo bring them back.
  const [lineEnd] = useState(() => prevailingLineEnd(content));

  // The text area owns its value: React would copy all of it into the element's children at every key.
  useLayoutEffect(() => {
    if (!area.current || area.current.value === text) return;
    const { value: before, scrollTop } = area.current;
    area.current.value = text;
    revealTextareaMatch(area.current, text, fileEditor.caret, fileEditor.caret);
    // Whoever reads on while somebody else writes the file stays where they are.
    if (before) area.current.scrollTop = scrollTop;
  }, [text, fileEditor]);
  useEffect(() => claimKeys(area.current!), []);
  const edit = ({ value, selectionEnd }: HTMLTextAreaElement) => {
    // The browser tells of the caret later, and the text may be on its way to another window.
    fileEditor.caret = selectionEnd;
    fileEditor.updateContent(applyEdit(fileEditor.content, value, selectionEnd, lineEnd));
  };
  const openMenu = useTextareaMenu(`file-editor:${panelId}`, area);
  const saveOnShortcut = (event: KeyboardEvent) => {
    if (!(event.ctrlKey || event.metaKey) || event.altKey || meantKey(event) !== 's') return;
    event.preventDefault();
    void fileEditor.save();
  };

  const hasEscaped = useRef(false);
  const indentOnTab = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.key === 'Shift') return;
    const isForText = event.key === 'Tab' && !hasEscaped.current && !event.ctrlKey && !event.altKey;
    hasEscaped.current = event.key === 'Escape';
    if (!isForText) return;
    event.preventDefault();
    indentInTextarea(event.currentTarget, event.shiftKey);
  };

  const query = find.query.trim();
  const matches = useMemo(() => findTextMatches(text, query), [text, query]);
  /** A new record for each query and each step. Only that selects a match: after an edit, the next key would replace it. */
  const [position, setPosition] = useState({ query, index: 0 });
  if (position.query !== query) setPosition({ query, index: 0 });
  const index = position.index < matches.length ? position.index : 0;
  const match = matches.at(index);
  const step = (direction: SearchDirection) =>
    match && setPosition({ query, index: cycleSearchIndex(index, matches.length, direction) });

  const followScroll = ({ scrollLeft, scrollTop }: HTMLElement) =>
    marks.current?.style.setProperty('translate', `${-scrollLeft}px ${-scrollTop}px`);
  const reveal = useEffectEvent((_position: unknown) => {
    if (!match || !area.current || !mark.current) return;
    revealTextareaMatch(area.current, text, match.start, match.end);
    revealSideways(area.current, mark.current);
    followScroll(area.current);
  });
  useLayoutEffect(() => reveal(position), [position]);

  return (
    <div role="none" className="file-editor__text" onKeyDown={saveOnShortcut}>
      <div ref={marks} className="file-editor__marks" aria-hidden>
        {match && <MatchMark ref={mark} text={text} match={match} />}
      </div>
      <textarea
        ref={area}
        {...TAKES_KEYS}
        aria-label={fileEditor.filePath ?? undefined}
        wrap="off"
        spellCheck={false}
        // Else the browser writes the whole text into its profile on disk, again each second while it changes.
        autoComplete="off"
        onInput={(event) => edit(event.currentTarget)}
        onSelect={(event) => {
          fileEditor.caret = event.currentTarget.selectionEnd;
        }}
        onKeyDown={indentOnTab}
        onScroll={(event) => followScroll(event.currentTarget)}
        onContextMenu={openMenu}
      />
      {find.isOpen && (
        <PanelFindBar
          inputRef={find.inputRef}
          value={find.query}
          placeholder={t.fileEditor.searchPlaceholder}
          resultLabel={findResultLabel(t, query, index, matches.length)}
          disableNavigation={!match}
          onChange={find.setQuery}
          onPrevious={() => step('previous')}
          onNext={() => step('next')}
          onClose={find.close}
        />
      )}
    </div>
  );
});

/** A text area shows its selection only while it has the focus, so the match is marked on an unseen copy of its line. */
function MatchMark({
  ref,
  text,
  match: { start, end },
}: {
  ref: Ref<HTMLElement>;
  text: string;
  match: TextMatch;
}) {
  return (
    <div style={{ '--line': lineOf(text, start) } as CSSProperties}>
      {text.slice(text.lastIndexOf('\n', start) + 1, start)}
      <mark ref={ref}>{text.slice(start, end)}</mark>
    </div>
  );
}

function revealSideways(area: HTMLElement, { offsetLeft, offsetWidth }: HTMLElement): void {
  const { scrollLeft, clientWidth } = area;
  const isInView = offsetLeft >= scrollLeft && offsetLeft + offsetWidth <= scrollLeft + clientWidth;
  if (!isInView) area.scrollLeft = offsetLeft - clientWidth / 2;
}
