import type { Node } from 'web-tree-sitter';
import { unquoteWord } from './unquoteWord.ts';

/** What stands before a here-document and says where it ends: `<<` or `<<-`, and the delimiter as it is written. */
type Opening = [operator: string, word: string];

const OPENING = /(?<!<)(<<-?)[ \t]*((?:\\|(['"]?))[\w.-]+\3)/g;

/**
 * Whether the grammar ends the document at another line than the shell. It takes an indented delimiter for the end, and
 * overlooks one inside a substitution: what follows is then a command to one of them and text to the other.
 */
export function isMisread(redirect: Node, source: string): boolean {
  const child = (kind: string) => redirect.children.find(({ type }) => type === kind);
  const [start, end] = ['heredoc_start', 'heredoc_end'].map(child);
  if (!start || !end) return true;
  const from = start.endIndex + source.slice(start.endIndex).search(/(?<!\\)\n/) + 1;
  const seenLines = source.slice(from, end.endIndex).split('\n').length;
  return countLines([child('<<-') ? '<<-' : '<<', start.text], source.slice(from).split('\n')) !== seenLines;
}

/** The line as it would be written without its here-documents. */
export function withoutHereDocuments(source: string): string {
  const lines = source.split('\n');
  const kept: string[] = [];
  for (let next = 0; next < lines.length; ) {
    const line = lines[next++].replace(OPENING, (_opening, operator, word) => {
      next += countLines([operator, word], lines.slice(next)) ?? lines.length;
      return '';
    });
    kept.push(line);
  }
  return kept.join('\n');
}

/** How many of the lines the shell takes for the document, its delimiter included; nothing when that never comes. */
function countLines([operator, word]: Opening, lines: readonly string[]): number | undefined {
  const delimiter = unquoteWord(word);
  let begun = '';
  for (const [index, line] of lines.entries()) {
    const text = begun + line;
    const isContinued = delimiter === word && line.replaceAll(/\\./gs, '').endsWith('\\');
    begun = isContinued ? text.slice(0, -1) : '';
    if (!isContinued && (operator === '<<-' ? text.replace(/^\t+/, '') : text) === delimiter)
      return index + 1;
  }
  return undefined;
}
