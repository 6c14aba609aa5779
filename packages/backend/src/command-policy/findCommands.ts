import type { Node, Parser } from 'web-tree-sitter';
import { isDoubtful } from './doubts.ts';
import { withoutHereDocuments } from './hereDocuments.ts';

/** `export`, `unset` and their like have node kinds of their own, yet they are commands to whoever writes a rule. */
const COMMAND_KINDS = ['command', 'declaration_command', 'unset_command'];

const TOKEN_KINDS: ReadonlySet<string> = new Set([
  'command_name',
  'word',
  'number',
  'string',
  'raw_string',
  'ansi_c_string',
  'translated_string',
  'brace_expression',
  'concatenation',
]);

const DECLARATION_TOKEN_KINDS: ReadonlySet<string> = new Set([
  ...TOKEN_KINDS,
  ...['declare', 'typeset', 'export', 'readonly', 'local', 'unset', 'unsetenv'],
  ...['variable_name', 'variable_assignment'],
]);

/** Keywords that the grammar takes for commands, so that it misreads a compound behind them. */
const KEYWORDS = /^(?:(?:time|-p|--|!|coproc(?:[ \t]+\w+(?=[ \t]+[{(]))?)[ \t]+)+/;

/** Lines within lines that are read; nobody writes more, and each level costs a reading of its own. */
const MAX_DEPTH = 8;

export interface FoundCommands {
  /** The tokens of each. */
  commands: string[][];
  /** The same when `time` and `coproc` are passed over; none without them. */
  behindKeywords: string[][];
  /** An assignment, a test or something unreadable stands as a statement of its own: no rule can name it. */
  hasNamelessStatement: boolean;
  /** The shell may run more than was found. */
  isUncertain: boolean;
  /** Lines on which the grammar fails, so that it may take a command in them for an argument. */
  misreadLines: string[];
}

/**
 * The tokens of every command that the shell would run, as they are written and in the order of the text: also of
 * those that the grammar loses or takes for text.
 */
export function findCommands(parser: Parser, line: string, depth = 0): FoundCommands {
  const found: FoundCommands = {
    commands: [],
    behindKeywords: [],
    hasNamelessStatement: false,
    isUncertain: depth > MAX_DEPTH,
    misreadLines: [],
  };
  if (found.isUncertain) return found;
  const readInner = (inner: string, into: string[][]) => {
    const within = findCommands(parser, inner, depth + 1);
    into.push(...within.commands);
    found.behindKeywords.push(...within.behindKeywords);
    found.hasNamelessStatement ||= within.hasNamelessStatement;
    found.isUncertain ||= within.isUncertain;
    found.misreadLines.push(...within.misreadLines);
  };
  // The grammar passes over a substitution that begins an indented line of a here-document.
  const source = line.includes('<<') ? line.replace(/\n[ \t]+(?=\$)/g, '\n') : line;
  const tree = parser.parse(source);
  if (!tree) throw new Error('Failed to parse command');
  try {
    const { commands } = found;
    found.isUncertain = isDoubtful(tree.rootNode, source);
    found.hasNamelessStatement = hasNamelessStatement(tree.rootNode) || tree.rootNode.hasError;
    const misplaced = new Map<number, Node[]>();
    for (const node of tree.rootNode.descendantsOfType([
      ...COMMAND_KINDS,
      ...['redirected_statement', 'heredoc_redirect', 'expansion', 'command_substitution', 'regex'],
    ])) {
      if (COMMAND_KINDS.includes(node.type)) {
        commands.push(readTokens([...node.children, ...(misplaced.get(node.id) ?? [])], node.type, source));
      } else if (node.type === 'redirected_statement') {
        const body = redirectedCommand(node);
        const words = argumentsAmongRedirects(node);
        if (body) misplaced.set(body.id, [...words, ...(misplaced.get(body.id) ?? [])]);
        else commands.push(readTokens(words, 'command', source));
      } else {
        for (const hidden of hiddenLines(node)) readInner(hidden, commands);
      }
    }
    if (tree.rootNode.hasError) {
      // It also loses the commands after `cat <<END;` on the same line, but not without the document.
      const bare = withoutHereDocuments(source);
      if (bare !== source) readInner(bare, commands);
      else found.misreadLines.push(source);
    }
    const plain = withoutKeywords(tree.rootNode, source);
    if (plain !== source) readInner(plain, found.behindKeywords);
    return found;
  } finally {
    // The tree lies in the parser's own memory, which the garbage collector frees too late for a burst of commands.
    tree.delete();
  }
}

function hasNamelessStatement(root: Node): boolean {
  return root
    .descendantsOfType(['variable_assignment', 'test_command'])
    .some(({ type, parent }) => type === 'test_command' || !COMMAND_KINDS.includes(parent?.type ?? ''));
}

function withoutKeywords(root: Node, source: string): string {
  return root
    .descendantsOfType('command_name')
    .filter(({ text }) => text === 'time' || text === 'coproc')
    .reduceRight(
      (text, { startIndex }) => text.slice(0, startIndex) + text.slice(startIndex).replace(KEYWORDS, ''),
      source,
    );
}

function readTokens(nodes: readonly Node[], kind: string, source: string): string[] {
  const kinds = kind === 'command' ? TOKEN_KINDS : DECLARATION_TOKEN_KINDS;
  const tokens: string[] = [];
  let end = -1;
  for (const node of nodes) {
    if (!kinds.has(node.type)) continue;
    const text = source.slice(node.startIndex, node.endIndex);
    // The grammar ends a word at a continued line; the shell reads on.
    if (end >= 0 && /^(\\\n)+$/.test(source.slice(end, node.startIndex))) tokens.push(tokens.pop() + text);
    else tokens.push(text);
    end = node.endIndex;
  }
  return tokens;
}

/** Nothing where redirections come first: the words among them are then the command. */
function redirectedCommand(statement: Node): Node | null {
  let body = statement.childForFieldName('body');
  while (body?.type === 'negated_command' || body?.type === 'redirected_statement') {
    body = body.type === 'negated_command' ? body.lastNamedChild : body.childForFieldName('body');
  }
  return body;
}

/** The grammar counts every word after `> file` to the redirection; the shell takes only the first as its target. */
function argumentsAmongRedirects(statement: Node): Node[] {
  return statement.childrenForFieldName('redirect').flatMap((redirect) => {
    if (redirect.type === 'heredoc_redirect') {
      return [...redirect.childrenForFieldName('argument'), ...argumentsAmongRedirects(redirect)];
    }
    const closesDescriptor = redirect.children.some(({ type }) => type === '>&-' || type === '<&-');
    return redirect.childrenForFieldName('destination').slice(closesDescriptor ? 0 : 1);
  });
}

/**
 * Command lines where the grammar sees only text, or another line: in backquotes, whose backslashes the shell takes off
 * before it reads them, and in the pattern of `${name#pattern}`.
 */
function hiddenLines(node: Node): string[] {
  if (node.type === 'regex') return node.text.includes('$(') ? [`pattern=${node.text}`] : [];
  if (node.type === 'command_substitution' && !/^\s*`.*\\/s.test(node.text)) return [];
  const isDocument = node.type === 'heredoc_redirect';
  const isQuoted = isDocument && /['"\\]/.test(node.firstNamedChild?.text ?? '');
  const text = isDocument ? node.namedChildren.find(({ type }) => type === 'heredoc_body') : node;
  if (isQuoted || !text) return [];
  return [...text.text.matchAll(/\\.|`((?:[^`\\]|\\.)*)`/gs)].flatMap(([, line]) =>
    line === undefined ? [] : unescapeBackquoted(line),
  );
}

/** Within double quotes the backslash before a double quote goes too, so that there are two ways to read one. */
function unescapeBackquoted(line: string): string[] {
  return [...new Set([/\\([`$\\])/g, /\\([`$\\"])/g].map((escaped) => line.replace(escaped, '$1')))];
}
