/** A piece of an answer that can be rendered by itself. */
export interface MarkdownBlock {
  /** Of a fenced block, the code alone. */
  text: string;
  /** Only a fenced block has one, which may be empty. */
  language?: string;
}

/** Beyond this many characters a list goes on as a new one, so that no block grows costly to parse. */
const LONG_BLOCK_LENGTH = 3000;

const FENCE = /^(\s*)(`{3,}(?=[^`]*$)|~{3,})\s*([\w-]*)/;
const LIST_ITEM = /^(?:[-+*]|\d{1,9}[.)])(?:\s|$)/;
const DEFINITION = /^ {0,3}\[[^\]\n]+\]:/;
const CONTAINER_TAG =
  /<(\/?)(?:details|div|table|blockquote|pre|ul|ol|dl|section|script|style)\b|<!--|(-->)/gi;

/**
 * Cuts a text where nothing reaches across the cut, so that a text that grows is parsed again only from its last
 * block on. `isComplete` texts with footnotes or link definitions stay whole, since these reach everywhere.
 */
export function splitMarkdownBlocks(source: string, isComplete: boolean): MarkdownBlock[] {
  const lines = source.split(/\r?\n/);
  const blocks: MarkdownBlock[] = [];
  let [text, hasList, afterBlank, openTags] = ['', false, false, 0];
  const cut = () => {
    if (text.trim()) blocks.push({ text: text.trimEnd() });
    [text, hasList] = ['', false];
  };

  for (let index = 0; index < lines.length; index++) {
    const line = lines[index];
    const fence = FENCE.exec(line);
    if (fence) {
      const [, indent, marks, language] = fence;
      const end = findFenceEnd(lines, index + 1, marks, indent.length + 3);
      if (indent || openTags > 0) text += `${lines.slice(index, end + 1).join('\n')}\n`;
      else {
        cut();
        blocks.push({ language, text: lines.slice(index + 1, end).join('\n') });
      }
      [index, afterBlank] = [end, false];
      continue;
    }
    if (isComplete && DEFINITION.test(line)) return [{ text: source }];
    const isItem = LIST_ITEM.test(line);
    const startsBlock = isItem && hasList ? text.length > LONG_BLOCK_LENGTH : afterBlank && /^\S/.test(line);
    if (startsBlock && openTags === 0) cut();
    text += `${line}\n`;
    hasList ||= isItem;
    afterBlank = line.trim() === '';
    if (openTags > 0 || line.startsWith('<')) openTags = Math.max(0, openTags + countOpenedTags(line));
  }
  cut();
  return blocks;
}

/** The number of lines, for a fence that is still open. */
function findFenceEnd(lines: readonly string[], start: number, marks: string, maxIndent: number): number {
  const closing = new RegExp(`^\\s{0,${maxIndent}}${marks}${marks[0]}*\\s*$`);
  let end = start;
  while (end < lines.length && !closing.test(lines[end])) end++;
  return end;
}

function countOpenedTags(line: string): number {
  return [...line.matchAll(CONTAINER_TAG)].reduce((sum, [, slash, end]) => sum + (slash || end ? -1 : 1), 0);
}
