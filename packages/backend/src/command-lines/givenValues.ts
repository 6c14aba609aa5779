import type { SyntaxNode } from 'unbash';
import { findProgram } from './programs.ts';
import { unquote } from './unquote.ts';

/**
 * By these, shells and programs find what they run. Those in small letters are zsh's own, and all others in small letters
 * belong to whoever sets them.
 */
const DECIDES =
  /^((BASH|DYLD|GIT|LD|PERL|PROMPT|PS\d|PYTHON|RUBY)\w*|\w*(BROWSER|COMMAND|DOTDIR|EDITOR|HOME|OPEN|OPTIONS|OPTS?|PAGER|PATH|RSH|SHELL|VISUAL)|ENV|IFS|(cd|f|module_)?path|commands|functions|prompt|\w*aliases|\w+_functions)[+=[]/;

/** The shell runs the values of these, or runs them in the place of a command. */
export const IS_RUN = /^(PROMPT_COMMAND|PS[0-4]|BASH_ENV|BASH_ALIASES|BASH_CMDS)[+=[]/;

/**
 * No program, one that only prints, or a switch. But files can have such names too, a prompt may run one, and no `PATH` is
 * the current directory.
 */
const IS_HARMLESS =
  /^(?!PATH=|path=|\w*(BASE|CONFIG|DIR|ENV|FILE|HOME|LIB|LOAD|PATH|PROMPT|STARTUP|TREE)\w*=.)\w+=(cat|\d*)$/;

/** Nobody lets one variable stand for more commands. */
const MAX_VALUES = 50;

const PLAIN_VALUE = /^\w+=([\w ,./:@=-]+)$/;

/** Whether others find by this value what they run; `given` is `NAME=VALUE`. */
export function decidesWhatRuns(given: string): boolean {
  return DECIDES.test(given) && !IS_HARMLESS.test(given);
}

/** What the very node gives to variables: `NAME=VALUE`, with `$` for a value that only the shell knows. */
export function givenValues(node: SyntaxNode): string[] {
  if (node.type === 'For' || node.type === 'Select') {
    return (node.wordlist?.map(unquote) ?? ['$']).map((value) => `${node.name.value}=${value}`);
  }
  if (node.type === 'FileDescriptorVariable') return [`${node.name}=$`];
  if (node.type === 'ParameterExpansion' && node.operation?.operator.endsWith('='))
    return [`${node.parameter}=$`];
  if (node.type !== 'Command') return [];
  const words = node.name ? [node.name, ...node.args].map(unquote) : [];
  const given = node.prefix.flatMap((part) => (part.type === 'Assignment' ? [unquote(part)] : []));
  const start = words.findIndex((word) => findProgram([word]).starts !== 'COMMAND');
  const { traits } = findProgram(words.slice(start));
  if (traits.has('sets') || (traits.has('sets-v') && words[start + 1] === '-v')) {
    return [...given.filter((text) => !text.startsWith('IFS=')), ...words.map((name) => `${name}=$`)];
  }
  // A rule for `export` also names what is exported, but nobody means a text that runs by that.
  return [...given, ...words.filter((text) => IS_RUN.test(text))];
}

/** The same for all nodes, also what `local` and its like give. */
export function findGivenValues(nodes: readonly SyntaxNode[]): string[] {
  return [
    ...new Set(nodes.flatMap((node) => (node.type === 'Assignment' ? unquote(node) : givenValues(node)))),
  ];
}

/** Each value that the line gives to the variable that the word is, word by word, and `$` where only the shell knows. */
export function findVariable(word: string, given: ReadonlyMap<string, string[]>): string[][] | undefined {
  const name = /^"?\$\{?(\w+)\}?"?$/.exec(word)?.[1];
  const values = name ? given.get(name) : undefined;
  return values && values.length > MAX_VALUES
    ? [['$']]
    : values?.map((text) => (PLAIN_VALUE.exec(text)?.[1] ?? '$').split(' '));
}
