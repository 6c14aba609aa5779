/*
 * Draws the suggestions as a floating listbox, with the selection and the picker's status read
 * from MentionMenuState. Nothing here changes that state: a press on a row hands its entry to
 * onAccept. Two effects work on the element directly, one writing its position and size from the
 * anchor, the other scrolling the selected row into view.
 */
import { truncateMentionDisplayText } from '@tovrel/shared/chat/mentionText.ts';
import { observer } from 'mobx-react-lite';
import { useLayoutEffect, useRef } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Badge } from '../../shell/kit/Badge.tsx';
import { Layer } from '../../shell/kit/Layer.tsx';
import {
  resolveActiveMenuItemScrollTop,
  resolveFloatingMenuPlacement,
} from '../../shell/kit/resolveFloatingMenuPlacement.ts';
import { usePlacement } from '../../shell/kit/usePlacement.ts';
import { useGrowingList } from '../useGrowingList.ts';
import type { MentionMenuState } from './MentionMenuState.ts';
import type { MentionSuggestion } from './mentionSuggestions.ts';
import './mentions.css';

const MENTION_SUGGESTION_MAX_HEIGHT = 200;
const MENTION_SUGGESTION_GAP = 6;
const PASS_CHAT_SUGGESTION_TITLE_LIMIT = 30;

const TONES = {
  skill: 'agent',
  terminal: 'accent',
  'pass-chat-spec': 'warning',
  'pass-chat': 'success',
  file: 'neutral',
} as const;

interface MentionMenuProps {
  /** Its rows have this id with their index after it. */
  id: string;
  menu: MentionMenuState;
  findAnchor(): DOMRect | undefined;
  onAccept(entry: MentionSuggestion): void;
}

/** The suggestions beside the caret. The keyboard focus stays in the editor throughout. */
export const MentionMenu = observer(function MentionMenu({
  id,
  menu,
  findAnchor,
  onAccept,
}: MentionMenuProps) {
  const { entries, selectedIndex, pickerStatus } = menu;
  const texts = useTexts().chat.mentions;
  // Puts the translated name and hint on the entry that leads to the chats. For that entry
  // onAccept gets this copy; other entries pass through as they are.
  const toShown = (entry: MentionSuggestion) =>
    entry.type === 'pass-chat-spec' ? { ...entry, name: texts.passChat, preview: texts.passChatHint } : entry;
  const emptyTexts = { loading: texts.loading, failed: texts.failed, ready: texts.none };
  const ref = useRef<HTMLDivElement>(null);
  // The last rectangle found. It stands in when findAnchor returns undefined, so the menu stays
  // put instead of jumping.
  const anchor = useRef(new DOMRect());
  const list = useGrowingList(entries, selectedIndex);

  usePlacement((cause) => {
    const element = ref.current;
    // An event from the list itself, such as its own scrolling, does not move the anchor, so it
    // needs no new placement.
    if (!element || cause?.target === element) return;
    anchor.current = findAnchor() ?? anchor.current;
    // scrollHeight is the height of the whole content, so a maxHeight written by an earlier
    // placement does not shrink the height asked for now.
    const placement = resolveFloatingMenuPlacement({
      anchorRect: anchor.current,
      menuWidth: element.offsetWidth,
      menuHeight: element.scrollHeight,
      viewportWidth: innerWidth,
      viewportHeight: innerHeight,
      gap: MENTION_SUGGESTION_GAP,
      preferredMaxHeight: MENTION_SUGGESTION_MAX_HEIGHT,
    });
    for (const side of ['top', 'left', 'maxWidth', 'maxHeight'] as const)
      element.style[side] = `${placement[side]}px`;
  });
  // Rows are found by their position among the children, so nothing may be rendered before them.
  // With no entries the first child is the status paragraph, which the check on entries keeps from
  // being taken for a row.
  useLayoutEffect(() => {
    const element = ref.current!;
    const row = entries[selectedIndex] && (element.children[selectedIndex] as HTMLElement);
    if (!row) return;
    element.scrollTop = resolveActiveMenuItemScrollTop({
      itemTop: row.offsetTop,
      itemHeight: row.offsetHeight,
      viewportScrollTop: element.scrollTop,
      viewportHeight: element.clientHeight,
    });
  }, [entries, selectedIndex]);

  // Accepting happens on mouse down. The row's handler runs first, then the event bubbles to the
  // listbox, where preventDefault keeps the focus in the editor.
  return (
    <Layer>
      <div
        ref={ref}
        id={id}
        role="listbox"
        tabIndex={-1}
        aria-label={texts.title}
        className="kit-menu chat-mention-menu"
        onMouseDown={(event) => event.preventDefault()}
        onScroll={list.onScroll}
      >
        {entries.length === 0 && (
          <p data-tone={pickerStatus === 'failed' ? 'warning' : 'neutral'}>{emptyTexts[pickerStatus]}</p>
        )}
        {list.shown.map(toShown).map((entry, index) => (
          <div
            key={`${entry.type}:${entry.id ?? entry.name}`}
            id={`${id}${index}`}
            role="option"
            tabIndex={-1}
            className="kit-menu-item"
            aria-selected={index === selectedIndex}
            data-highlighted={index === selectedIndex || undefined}
            title={entry.preview ? `${entry.name}\n${entry.preview}` : entry.name}
            onMouseDown={() => onAccept(entry)}
          >
            <Badge tone={TONES[entry.type]}>{texts[entry.type]}</Badge>
            <span className="truncate">
              {entry.type === 'pass-chat'
                ? truncateMentionDisplayText(entry.name, PASS_CHAT_SUGGESTION_TITLE_LIMIT)
                : entry.name}
            </span>
          </div>
        ))}
      </div>
    </Layer>
  );
});
