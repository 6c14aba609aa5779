import type { CommandArgument, WordPart } from 'unbash';

/** Stands for what a command prints. */
export const PRINTED = '$()';

/** The word as the shell takes it, without quotes and backslashes, and with `$` for what only it can tell. */
export function unquote(word: CommandArgument): string {
  if (word.type === 'Word') return word.parts ? word.parts.map(unquotePart).join('') : word.value;
  const { text, pos, value } = word;
  return value.type === 'Word' ? text.slice(0, value.pos - pos) + unquote(value) : text;
}

function unquotePart(part: WordPart): string {
  if (part.type === 'DoubleQuoted' || part.type === 'LocaleString')
    return part.parts.map(unquotePart).join('');
  if (part.type === 'CommandExpansion') return PRINTED;
  // The name by which a program opens it.
  if (part.type === 'ProcessSubstitution') return '/dev/fd/63';
  if (part.type.endsWith('Expansion') && part.type !== 'BraceExpansion') return '$';
  return 'value' in part ? part.value : part.text;
}
