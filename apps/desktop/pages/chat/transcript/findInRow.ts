import { findTextMatches } from '../../shell/textFind.ts';

/** Every place of the text in what a row shows of its message, in their order. */
export function findInRow(row: Element, text: string): Range[] {
  const content = row.querySelector('.selectable');
  if (!content) return [];
  const matches = findTextMatches(content.textContent, text);
  const ranges: Range[] = [];
  const nodes = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  let node = nodes.nextNode() as Text | null;
  let offset = 0;
  const placeOf = (position: number): [Text, number] => {
    while (node && offset + node.length < position) {
      offset += node.length;
      node = nodes.nextNode() as Text | null;
    }
    return [node!, position - offset];
  };
  for (const { start, end } of matches) {
    const range = new Range();
    // From the first letter itself, since the end of a text before it may lie in another line.
    range.setStart(...placeOf(start + 1));
    range.setStart(range.startContainer, range.startOffset - 1);
    range.setEnd(...placeOf(end));
    ranges.push(range);
  }
  return ranges;
}

const marked = new Highlight();

/** Marks every place of the text in a row, and answers what takes the marks away. */
export function markInRow(row: Element, text: string): () => void {
  CSS.highlights.set('chat-find', marked);
  const ranges = findInRow(row, text);
  for (const range of ranges) marked.add(range);
  return () => {
    for (const range of ranges) marked.delete(range);
  };
}
