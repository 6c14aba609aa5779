import type { Node, Parser } from 'web-tree-sitter';
import { getBashParser } from './bashParser.ts';
import type { CommandPolicyEntry, ShortForm } from './CommandPolicyEntry.ts';
import { unquoteWord } from './unquoteWord.ts';
import { wrappedCommand } from './wrappedCommand.ts';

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

/** `sudo env sudo env ...` is no command that anybody runs; the limit keeps it from costing anything. */
const MAX_WRAPPERS = 8;

/** Takes every command of the line that the shell would run, in pipelines, compounds and substitutions too. */
export async function parseCommandEntries(
  command: string,
  shortForm: ShortForm,
): Promise<CommandPolicyEntry[]> {
  const parser = await getBashParser();
  return findCommands(parser, command)
    .filter((tokens) => tokens.length > 0)
    .map((tokens) => toEntry(tokens, shortForm));
}

/** The tokens of each command as they are written, in the order of the text. */
function findCommands(parser: Parser, source: string): string[][] {
  const tree = parser.parse(source);
  if (!tree) throw new Error('Failed to parse command');
  try {
    const commands: string[][] = [];
    const misplaced = new Map<number, Node[]>();
    for (const node of tree.rootNode.descendantsOfType([
      ...COMMAND_KINDS,
      ...['redirected_statement', 'heredoc_redirect', 'expansion'],
    ])) {
      if (COMMAND_KINDS.includes(node.type)) {
        commands.push(readTokens([...node.children, ...(misplaced.get(node.id) ?? [])], node.type, source));
      } else if (node.type === 'redirected_statement') {
        const body = redirectedCommand(node);
        if (body) misplaced.set(body.id, argumentsAmongRedirects(node));
      } else {
        for (const line of backquotedLines(node)) commands.push(...findCommands(parser, line));
      }
    }
    return commands;
  } finally {
    // The tree lies in the parser's own memory, which the garbage collector frees too late for a burst of commands.
    tree.delete();
  }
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

function redirectedCommand(statement: Node): Node | null {
  let body = statement.childForFieldName('body');
  while (body?.type === 'negated_command') body = body.lastNamedChild;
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

/** Command lines in backquotes where the grammar sees only text: in an unquoted here-document and in `${...}`. */
function backquotedLines(node: Node): string[] {
  const isQuoted = node.type === 'heredoc_redirect' && /['"\\]/.test(node.firstNamedChild?.text ?? '');
  const text =
    node.type === 'expansion' ? node : node.namedChildren.find(({ type }) => type === 'heredoc_body');
  if (isQuoted || !text) return [];
  return [...text.text.matchAll(/\\.|`((?:[^`\\]|\\.)*)`/gs)].flatMap(([, line]) =>
    line === undefined ? [] : [line.replace(/\\([`$\\])/g, '$1')],
  );
}

function toEntry(tokens: string[], shortForm: ShortForm): CommandPolicyEntry {
  const patterns = toPatterns(tokens, shortForm);
  const runs = new Set<string>();
  let words: string[] | undefined = tokens.map(unquoteWord);
  for (let depth = 0; words && depth <= MAX_WRAPPERS; depth++) {
    for (const pattern of toPatterns(words, shortForm)) runs.add(pattern);
    words = wrappedCommand(words);
  }
  for (const pattern of patterns) runs.delete(pattern);
  return runs.size > 0 ? { patterns, runs: [...runs] } : { patterns };
}

function toPatterns(tokens: readonly string[], shortForm: ShortForm): string[] {
  const full = tokens.join(' ');
  const short = shortForm(tokens);
  return short === undefined || short === full ? [full] : [full, short];
}
