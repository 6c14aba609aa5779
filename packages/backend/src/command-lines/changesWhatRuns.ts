import type { SyntaxNode } from 'unbash';
import { isDecisiveFile } from './decisiveFiles.ts';
import { givenValues } from './givenValues.ts';
import { unquote } from './unquote.ts';

/** Whether the line changes what other lines run, or runs itself otherwise than it is read here. */
export function changesWhatRuns(nodes: readonly SyntaxNode[]): boolean {
  return nodes.some(isFault) || writesDecisiveFile(nodes);
}

/**
 * At a fault the shell gives up a typed line, and reads the next one as if it stood alone. A text without its end takes what
 * is typed next, too.
 */
function isFault(node: SyntaxNode): boolean {
  if (node.type === 'HereDoc') return !node.closing;
  return 'errors' in node && (node.errors?.length ?? 0) > 0;
}

function writesDecisiveFile(nodes: readonly SyntaxNode[]): boolean {
  const targets = nodes.flatMap((node) =>
    node.type === 'Redirect' && node.operator !== '<' && node.target ? [node.target] : [],
  );
  const isVariable = targets.some(({ value }) => /(\$\w+|[})])$/.test(value));
  const given = nodes.flatMap((node) => (node.type === 'Assignment' ? [unquote(node)] : givenValues(node)));
  const names = isVariable ? given.flatMap((text) => text.split(/[=()\s]+/)) : [];
  const isPattern = targets.some(({ parts }) => parts?.some(({ type }) => /Glob|Brace/.test(type)));
  return isPattern || [...targets.map(({ value }) => value), ...names].some(isDecisiveFile);
}
