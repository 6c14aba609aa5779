import { type CommandArgument, forEachChild, type SyntaxNode } from 'unbash';

export interface LineCommand {
  /** The words as they are written; a second time with `time`, which is no command to the shell, but to a rule. */
  written: string[][];
  /** The words as the shell takes them, without quotes and backslashes. */
  meant: string[];
}

/** An assignment or a test that stands as a statement of its own. */
export const NAMELESS: LineCommand = { written: [['']], meant: [''] };

/** What it gives is unknown, so that a word of nothing else has no text for the rules. */
const EXPANSION = /^((Simple|Parameter|Command|Arithmetic)Expansion|ProcessSubstitution)$/;

/** Finds every command that bash would run, in compounds and substitutions too. */
export function findCommands(line: SyntaxNode): LineCommand[] {
  const commands: LineCommand[] = [];
  let timed: SyntaxNode | undefined;
  const visit = (node: SyntaxNode): void => {
    if (node.type === 'Pipeline' && node.prefixes.some(({ type }) => type === 'Time')) {
      timed = node.commands[0];
    } else if (node.type === 'Command' && node.name) {
      const words = [node.name, ...node.args.filter(hasText)];
      const texts = words.map(({ text }) => text);
      const written = node === timed ? [texts, ['time', ...texts]] : [texts];
      commands.push({ written, meant: words.map(unquote) });
    } else if (node.type === 'TestCommand' || (node.type === 'Command' && node.prefix.some(isAssignment))) {
      commands.push(NAMELESS);
    }
    forEachChild(node, visit);
  };
  visit(line);
  return commands;
}

const isAssignment = ({ type }: SyntaxNode) => type === 'Assignment';

function hasText(word: CommandArgument): boolean {
  return word.type !== 'Word' || word.parts?.length !== 1 || !EXPANSION.test(word.parts[0]!.type);
}

function unquote(word: CommandArgument): string {
  if (word.type === 'Word') return word.value;
  const { text, pos, value } = word;
  return value.type === 'Word' ? text.slice(0, value.pos - pos) + value.value : text;
}
