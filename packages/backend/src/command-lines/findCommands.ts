import { type CommandArgument, forEachChild, type Redirection, type SyntaxNode, type WordPart } from 'unbash';

export interface LineCommand {
  /** The words as they are written; a second time with `time`, which is no command to the shell, but to a rule. */
  written: string[][];
  /** The words as the shell takes them, without quotes and backslashes, and with `$` for what only it can tell. */
  meant: string[];
  /** The texts that the command can read from its standard input. */
  input: string[];
}

/** What no rule but `*` can name. */
export const NAMELESS: LineCommand = { written: [['']], meant: [''], input: [] };

/** What it gives is unknown, so that a word of nothing else has no text for the rules. */
const EXPANSION = /^((Simple|Parameter|Command|Arithmetic)Expansion|ProcessSubstitution)$/;

/** Stands in `meant` for what a command prints. */
export const PRINTED = '$()';

/**
 * Variables by which shells and programs find what they run. Those in small letters are zsh's own, and all others in small
 * letters belong to whoever sets them.
 */
const DECIDES_WHAT_RUNS =
  /^(BASH|DYLD|GIT|LD|PERL|PROMPT|PS\d|PYTHON|RUBY)|(BROWSER|COMMAND|DOTDIR|EDITOR|HOME|OPEN|OPTIONS|OPTS?|PAGER|PATH|RSH|SHELL|VISUAL)$|^(ENV|IFS|(cd|f|module_)?path|commands|functions|prompt|\w*aliases|\w+_functions)$/;

/** Finds every command that bash would run, in compounds and substitutions too. */
export function findCommands(line: SyntaxNode): LineCommand[] {
  const commands: LineCommand[] = [];
  const piped = new Map<SyntaxNode, string[]>();
  let timed: SyntaxNode | undefined;
  const visit = (node: SyntaxNode): void => {
    if (node.type === 'Pipeline') {
      if (node.prefixes.some(({ type }) => type === 'Time')) timed = node.commands[0];
      let texts: string[] = [];
      for (const command of node.commands) {
        piped.set(command, texts);
        texts = [...texts, ...findTexts(command)];
      }
    } else if (node.type === 'Command') {
      if (node.name) {
        const words = [node.name, ...node.args];
        const texts = [node.name, ...node.args.filter(hasText)].map(({ text }) => text);
        const written = node === timed ? [texts, ['time', ...texts]] : [texts];
        const input = [...(piped.get(node) ?? []), ...node.redirects.flatMap(readText)];
        commands.push({ written, meant: words.map(unquote), input });
      }
      if (node.prefix.some((part) => part.type === 'Assignment' && DECIDES_WHAT_RUNS.test(part.name))) {
        commands.push(NAMELESS);
      }
    }
    forEachChild(node, visit);
  };
  visit(line);
  return commands;
}

/** What a command hands on to the next one of its pipeline, as far as it stands in the line. */
function findTexts(node: SyntaxNode): string[] {
  if (node.type !== 'Command') return [];
  const [name, ...words] = [node.name, ...node.args].map((word) => (word ? unquote(word) : ''));
  return [...node.redirects.flatMap(readText), ...(/^(echo|printf)$/.test(name!) ? [words.join(' ')] : [])];
}

function readText(redirection: Redirection): string[] {
  if (redirection.type === 'HereDoc') return [redirection.body.text];
  return redirection.type === 'HereString' && redirection.target ? [unquote(redirection.target)] : [];
}

function hasText(word: CommandArgument): boolean {
  return word.type !== 'Word' || word.parts?.length !== 1 || !EXPANSION.test(word.parts[0]!.type);
}

function unquote(word: CommandArgument): string {
  if (word.type === 'Word') return word.parts ? word.parts.map(unquotePart).join('') : word.value;
  const { text, pos, value } = word;
  return value.type === 'Word' ? text.slice(0, value.pos - pos) + unquote(value) : text;
}

function unquotePart(part: WordPart): string {
  if (part.type === 'DoubleQuoted' || part.type === 'LocaleString')
    return part.parts.map(unquotePart).join('');
  if (part.type === 'CommandExpansion') return PRINTED;
  if (EXPANSION.test(part.type)) return '$';
  return 'value' in part ? part.value : part.text;
}
