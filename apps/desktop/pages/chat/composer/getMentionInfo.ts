import { CURSOR_MARKER, isTag } from './editorContent.ts';

/** What stands before the caret: an "@" with its query, or a tag, whose name is the query. */
export interface MentionInfo {
  query: string;
  tag?: HTMLElement;
  /** What a picked entry replaces. */
  range: Range;
}

/** Inside a word, an "@" belongs to an address, such as that of a host. */
const MENTION_START = /(?<![^\s\p{Ps}<])@(?!\s)/gu;
const LEADING_MARKERS = new RegExp(`^${CURSOR_MARKER}*`);

/** The selection's range, when it lies in the editor. */
export function selectedRangeIn(editor: HTMLElement): Range | undefined {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && editor.contains(range.commonAncestorContainer) ? range.cloneRange() : undefined;
}

/** Where in the line its last mention begins; negative when there is none. `before` is a text that the line continues. */
export function findMentionStart(line: string, before = ''): number {
  const last = before.slice(-1);
  const start = [...(last + line).matchAll(MENTION_START)].at(-1);
  return start ? start.index - last.length : -1;
}

export function getMentionInfo(editor: HTMLElement): MentionInfo | undefined {
  const range = selectedRangeIn(editor);
  if (!range?.collapsed) return undefined;
  const { startContainer: node, startOffset: offset } = range;
  if (!(node instanceof Text)) return reselect(node.childNodes[offset - 1]);
  const prefix = node.data.slice(0, offset);
  if (prefix.replace(LEADING_MARKERS, '') === '') return reselect(node.previousSibling);
  const lineStart = prefix.lastIndexOf('\n') + 1;
  const before = lineStart === 0 && node.previousSibling instanceof Text ? node.previousSibling.data : '';
  const at = findMentionStart(prefix.slice(lineStart), before);
  if (at < 0) return undefined;
  range.setStart(node, lineStart + at);
  return { query: prefix.slice(lineStart + at + 1), range };
}

function reselect(tag: Node | null | undefined): MentionInfo | undefined {
  if (!isTag(tag)) return undefined;
  const range = new Range();
  range.selectNode(tag);
  const next = tag.nextSibling;
  if (next instanceof Text) range.setEnd(next, LEADING_MARKERS.exec(next.data)![0].length);
  return { query: tag.dataset.name ?? '', tag, range };
}

/** Where the menu stands. A caret at a tag or in an empty line has no box, so the editor's corner stands in. */
export function findMentionAnchor(editor: HTMLElement): DOMRect | undefined {
  const info = getMentionInfo(editor);
  if (!info) return undefined;
  const box = (info.tag ?? selectedRangeIn(editor)!).getBoundingClientRect();
  if (box.width || box.height) return box;
  const { left, top, height } = editor.getBoundingClientRect();
  return new DOMRect(left + 8, top, 1, height);
}
