import { forEachChild, type ParsedScript, type SyntaxNode } from 'unbash';
import { findFeeds } from './findFeeds.ts';
import { findNodes } from './findNodes.ts';
import { findTexts } from './findTexts.ts';
import { fileName, findWrittenFiles } from './findWrittenFiles.ts';
import { decidesWhatRuns, findGivenValues, findVariable, givenValues, IS_RUN } from './givenValues.ts';
import { isHarmless } from './isHarmless.ts';
import { findProgram } from './programs.ts';
import { unquote } from './unquote.ts';

export interface LineCommand {
  /** The words as they are written, by each name of the command. */
  written: string[][];
  /** Whether `time` stands before it, which is no command to the shell, but to a rule. */
  isTimed?: boolean;
  /** The words as the shell takes them. */
  meant: string[];
  /** What the command can read of the texts that stand in the line. */
  input: () => string[];
  /** What a shell that it starts may get from other commands, as `a | sh` and `a | bash`. */
  feeds?: () => string[];
  /** What the line writes into the file. */
  readFile?: (file: string) => string[];
  /** Whether it needs no rule: it changes nothing, or is a function of the line, whose commands are found there. */
  isHarmless?: boolean;
}

/** What no rule but `*` can name. */
export const NAMELESS: LineCommand = { written: [['']], meant: [''], input: () => [] };

/** Only gives a value. */
export const HARMLESS: LineCommand = { ...NAMELESS, isHarmless: true };

/**
 * Stands in a line that is not understood whole, or whose texts may run by means that only somebody uses who wants that.
 */
export const HIDDEN_COMMAND: LineCommand = { ...NAMELESS };

/** Stands in a line that may run more than is written there. */
export const ANY_COMMAND: LineCommand = { ...NAMELESS, meant: ['`'] };

const STARTS_LINE = /(?<=(^|[^\\]\n) *)/y;

/** Finds every command that bash would run, in compounds and substitutions too. */
export function findCommands(script: ParsedScript, line: string): LineCommand[] {
  const commands: LineCommand[] = [];
  const functions = new Set<string>();
  const given = Map.groupBy(findGivenValues(findNodes(script)), (text) => text.split(/\W/, 1)[0]!);
  let timed: SyntaxNode | undefined;
  const found = new Map<SyntaxNode, string[]>();
  const textsOf = (node: SyntaxNode) => found.getOrInsertComputed(node, findTexts);
  let writers: ReturnType<typeof findWrittenFiles> | undefined;
  const files = new Map<string, string[]>();
  const readFile = (path: string) =>
    files.getOrInsertComputed(fileName(path), (name) => {
      writers ??= findWrittenFiles(script);
      return [...new Set([...(writers.get(name) ?? [])].flatMap(textsOf))];
    });
  const visit = (node: SyntaxNode, input: () => string[], parent?: SyntaxNode): void => {
    const inputOf = (part: SyntaxNode) => () => [...input(), ...findSources(node, part).flatMap(textsOf)];
    for (const text of givenValues(node).filter(decidesWhatRuns)) {
      const [name, value] = [text.replace(/=.*/s, '='), text.replace(/^[^=]*=/, '')];
      const meant = IS_RUN.test(text) ? ['eval', value] : [name];
      commands.push({ written: [[text]], meant, input });
    }
    if (node.type === 'Pipeline' && node.prefixes.some(({ type }) => type === 'Time'))
      timed = node.commands[0];
    if (node.type === 'Command' && node.name) {
      const words = [node.name, ...node.args];
      const texts = words.map(({ text }) => text);
      const [name = '', ...meant] = words.map(unquote);
      for (const start of findVariable(texts[0]!, given) ?? [[name]]) {
        commands.push({
          written: node === timed ? [texts, ['time', ...texts]] : [texts],
          isTimed: node === timed,
          meant: [...start, ...meant],
          input: inputOf(node),
          feeds: () => findFeeds(node, parent, line),
          readFile,
          isHarmless: isHarmless([name, ...meant]) || functions.has(texts[0]!),
        });
      }
    }
    forEachChild(node, (child) => visit(child, inputOf(child), node));
  };
  for (const { command, background, pos } of script.commands) {
    visit(command, () => []);
    // Only one that begins its line is sure to be defined: a fault may end the line before it.
    STARTS_LINE.lastIndex = pos;
    const isSure = !background && STARTS_LINE.test(line);
    if (command.type === 'Function' && isSure && !findProgram([command.name.text]).starts)
      functions.add(command.name.text);
  }
  return commands;
}

/** Whose texts a part of the node can read. */
function findSources(node: SyntaxNode, part: SyntaxNode): readonly SyntaxNode[] {
  if (node.type === 'Pipeline') return node.commands.filter(({ pos }) => pos < part.pos);
  if (node.type === 'Redirected') return part === node.command ? node.redirects : [node.command];
  return node.type === 'Command' ? [node] : [];
}
