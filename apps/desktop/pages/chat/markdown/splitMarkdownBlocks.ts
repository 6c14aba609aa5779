/** A piece of an answer that can be rendered by itself. */
export interface MarkdownBlock {
  /** Of a fenced block, the code alone. */
  text: string;
  /** Only a fenced block has one, which may be empty. */
  language?: string;
}

/** `start` is the offset of its first line in the whole text. */
type PlacedBlock = MarkdownBlock & { start: number };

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
export function splitMarkdownBlocks(source: string, isComplete: boolean, from = 0): PlacedBlock[] {
  const lines = source.slice(from).split('\n');
  const starts = [from];
  for (const [index, line] of lines.entries()) {
    starts.push(starts[index] + line.length + 1);
    if (line.endsWith('\r')) lines[index] = line.slice(0, -1);
  }
  const blocks: PlacedBlock[] = [];
  let start = from;
  let [text, hasList, afterBlank, openTags] = ['', false, false, 0];
  const cut = () => {
    if (text.trim()) blocks.push({ start, text: text.trimEnd() });
    [text, hasList] = ['', false];
  };

  for (let index = 0; index < lines.length; index++) {
    const line = lines[index];
    const fence = FENCE.exec(line);
    if (!text) start = starts[index];
    if (fence) {
      const [, indent, marks, language] = fence;
      const end = findFenceEnd(lines, index + 1, marks, indent.length + 3);
      if (indent || openTags > 0) text += `${lines.slice(index, end + 1).join('\n')}\n`;
      else {
        cut();
        blocks.push({ start: starts[index], language, text: lines.slice(index + 1, end).join('\n') });
      }
      [index, afterBlank] = [end, false];
      continue;
    }
    if (isComplete && DEFINITION.test(line)) return [{ start: 0, text: source }];
    const isItem = LIST_ITEM.test(line);
    const startsBlock = isItem && hasList ? text.length > LONG_BLOCK_LENGTH : afterBlank && /^\S/.test(line);
    if (startsBlock && openTags === 0) {
      cut();
      start = starts[index];
    }
    text += `${line}\n`;
    hasList ||= isItem;
    afterBlank = line.trim() === '';
    if (openTags > 0 || line.startsWith('<')) openTags = Math.max(0, openTags + countOpenedTags(line));
  }
  cut();
  return blocks;
}

/** A `splitMarkdownBlocks` for one text as it grows, which reads only its end and hands the earlier blocks out again. */
export function createMarkdownSplitter(): (source: string, isComplete: boolean) => readonly MarkdownBlock[] {
  let [known, blocks]: [string, PlacedBlock[]] = ['', []];
  return (source, isComplete) => {
    // The last block may yet turn out to belong to the one before it, as when "1" becomes "1. ".
    const kept = !isComplete && source.startsWith(known) ? blocks.slice(0, -2) : [];
    const from = kept.length > 0 ? blocks[kept.length].start : 0;
    [known, blocks] = [source, kept.concat(splitMarkdownBlocks(source, isComplete, from))];
    return blocks;
  };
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
