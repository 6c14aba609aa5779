import { quotePosixWord } from './quotePosixWord.ts';

/** The text as one word of a POSIX shell, in which `$NAME` and `${NAME}` still expand, and nothing else. */
export function quoteExpandingWord(text: string): string {
  if (/^[\w./:@%+=,-]+$/.test(text)) return text;
  const pieces = text.split(/(\$[A-Za-z_]\w*|\$\{[A-Za-z_]\w*\})/);
  const quoted = pieces.map((piece, index) =>
    index % 2 === 1 ? `"${piece}"` : piece && quotePosixWord(piece),
  );
  return quoted.join('') || "''";
}
