import type { SyntaxNode } from 'unbash';
import { givenValues } from './givenValues.ts';
import { findProgram } from './programs.ts';
import { runsUnseen } from './runsUnseen.ts';

/** Tests of numbers and variables. */
const COMPUTES = /^-([vRt]|eq|ne|l[te]|g[te])$/;

/** Into no process, and nowhere where the next command reads it. */
const INTO_FILE = /^>>?(?![>(|&]|\W*dev\W[fs])/;

/** Whether a text of the line may run that stands nowhere as a command. Only who wants that writes such a line. */
export function hidesCommands(nodes: readonly SyntaxNode[]): boolean {
  // Where a value is taken for a number, a name or a list, the shell runs the substitutions in its brackets. Any text
  // of the line can become such a value, but for what only goes into a file.
  const filed = new Set(nodes.flatMap(findFiledTexts));
  const text = nodes.map((node) => (filed.has(node) ? '' : ownText(node))).join('');
  const holdsCode = /`|\$[({]/.test(text) && /\[|(^|[^$])\(/.test(text);
  return nodes.some(runsUnseen) || (holdsCode && nodes.some(takesValue));
}

/** The here-documents of `cat > FILE` and the like. */
function findFiledTexts(node: SyntaxNode): SyntaxNode[] {
  if (node.type !== 'Command' || !node.name) return [];
  if (![node.name, ...node.args].some(({ text }) => findProgram([text]).traits.has('copies'))) return [];
  const isFiled = node.redirects.some(
    (part) =>
      part.type === 'Redirect' && !part.descriptor && INTO_FILE.test(part.operator + part.target?.text),
  );
  if (!isFiled) return [];
  const bodies = node.redirects.flatMap((part) => (part.type === 'HereDoc' ? [part.body] : []));
  return bodies.flatMap((body) => [body, ...(body.parts ?? [])]);
}

function takesValue(node: SyntaxNode): boolean {
  if (/^(Arithmetic(Expansion|Command|For)|ArrayValue|FileDescriptorVariable|Slice)$/.test(node.type))
    return true;
  // The variable may have been declared as a number.
  if (('index' in node && node.index) || givenValues(node).some((text) => /[$`]/.test(text))) return true;
  const word = node.type === 'Word' ? node.value : 'operator' in node ? node.operator : '';
  return COMPUTES.test(word) || findProgram([word]).traits.has('computes');
}

/** The text that the node itself holds, as the shell takes it. */
function ownText(node: SyntaxNode): string {
  if ('parts' in node && node.parts) return node.type === 'Glob' ? '[' : '';
  if (node.type === 'HereDocBody') return node.text;
  return 'value' in node && typeof node.value === 'string' && node.value !== '[' ? node.value : '';
}
