import type { SyntaxNode } from 'unbash';
import { findGivenValues } from './givenValues.ts';

const START_FILE =
  /(^|[\\/])(\.?bash(\.bash)?rc(\.d\/[^/]+)?|\.bash_(aliases|completion|log(in|out)|profile)|\.(c|k)shrc|\.inputrc|\.profile|etc\/profile|\.?z(log(in|out)|profile|sh(env|rc))|config\.fish|(Microsoft\.\w+_)?profile\.ps1|(conf|profile)\.d\/[^/]+\.(fish|sh))$/i;

/** Whether shells run the file by themselves when they start or end, so that writing there runs commands later. */
export function isStartFile(path: string): boolean {
  return START_FILE.test(path);
}

/** Tovrel's rules, settings and secrets, by the names that they have where nobody has chosen others. */
const OWN_FILE = /(^|[\\/])((Tovrel|\.kor(backend|vash)-data)[\\/][^\\/]+\.(json|key)|command-policy\.json)$/;

/** Whether who writes there decides what may run, now or in the next shell, as far as a path alone can tell. */
export function isDecisiveFile(path: string): boolean {
  return isStartFile(path) || OWN_FILE.test(path);
}

/** Whether a line of bash writes into such a file. */
export function writesDecisiveFile(nodes: readonly SyntaxNode[]): boolean {
  const targets = nodes.flatMap((node) =>
    node.type === 'Redirect' && node.operator !== '<' && node.target ? [node.target] : [],
  );
  const isVariable = targets.some(({ value }) => /(\$\w+|[})])$/.test(value));
  const names = isVariable ? findGivenValues(nodes).flatMap((text) => text.split(/[=()\s]+/)) : [];
  const isPattern = targets.some(({ parts }) => parts?.some(({ type }) => /Glob|Brace/.test(type)));
  return isPattern || [...targets.map(({ value }) => value), ...names].some(isDecisiveFile);
}
