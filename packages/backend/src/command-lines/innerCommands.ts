import { PRINTED } from './findCommands.ts';
import { LINE_OPTIONS, RUNNER_BY_NAME, type Runner } from './runners.ts';

/** What a command goes on to run: other commands, word by word, and lines for a shell. */
export interface InnerCommands {
  commands: string[][];
  lines: string[];
}

/** `command -v NAME` only tells where NAME is. */
const LOOK_UP = /^-p*[vV]/;

/** Also an option of a Windows program, and the title that `start` takes. */
const OPTION_OR_VARIABLE = /^(-.*|\/[A-Za-z]|[A-Za-z_]\w*\+?=.*|)$/s;

/** The program's own name, of the path by which it is called; Windows and macOS run it in any letter case. */
export function commandName([first = '']: readonly string[]): string {
  return first
    .slice(first.lastIndexOf('/') + 1)
    .toLowerCase()
    .replace(/\.exe$/, '');
}

export function findInnerCommands(words: readonly string[]): InnerCommands {
  const name = commandName(words);
  const runner = name === 'command' && LOOK_UP.test(words[1] ?? '') ? undefined : RUNNER_BY_NAME.get(name);
  const run = runner ? findRun(words, runner) : [];
  const commands = runner?.isLine ? [] : run;
  const lines = runner?.isLine ? run.map((rest) => rest.join(' ')) : [];
  for (const { names, option, decode = String } of LINE_OPTIONS) {
    if (!names.test(name)) continue;
    for (const [index, word] of words.entries()) {
      const line = option.exec(word)?.[1];
      if (line !== undefined) lines.push(decode(line || (words[index + 1] ?? '')));
    }
  }
  return { commands, lines };
}

function findRun(words: readonly string[], runner: Runner): string[][] {
  const { behind, until } = runner;
  const starts = behind ? [...words.keys()].filter((index) => behind.test(words[index]!)) : [0];
  const run = starts.flatMap((start) => {
    const behindStart = words.slice(start + 1);
    const end = until ? behindStart.findIndex((word) => until.test(word)) : -1;
    const rest = end < 0 ? behindStart : behindStart.slice(0, end);
    const areExpansionsWords = rest.some(isExpansion) ? [true, false] : [true];
    return areExpansionsWords.map((areWords) => dropPreamble(rest, runner, areWords));
  });
  return run.filter(({ length }) => length > 0);
}

/** Leaves what is run. An expansion can be a word, or none, as when it holds options. */
function dropPreamble(
  words: readonly string[],
  { options = '', operands = 0 }: Runner,
  areExpansionsWords: boolean,
): string[] {
  let operandsLeft = operands;
  for (let position = 0; position < words.length; position++) {
    const word = words[position]!;
    if (OPTION_OR_VARIABLE.test(word)) {
      if (takesNextWord(word, options)) position++;
    } else if (!isExpansion(word) || areExpansionsWords) {
      // Behind options in a variable, another one is the host, or what stands in its place.
      const isOperand =
        operandsLeft > 0 || (operands > 0 && isExpansion(word) && position < words.length - 1);
      if (!isOperand) return words.slice(position);
      operandsLeft--;
    }
  }
  return [];
}

const isExpansion = (word: string) => word === '$' || word === PRINTED;

function takesNextWord(option: string, options: string): boolean {
  const areListedAlone = options.startsWith('^');
  const [letters = '', ...names] = options.replace('^', '').split(' ');
  if (option.startsWith('--')) {
    return option.length > 2 && !option.includes('=') && names.includes(option.slice(2)) !== areListedAlone;
  }
  if (!option.startsWith('-')) return false;
  const takingValue = [...option.slice(1)].findIndex((letter) => letters.includes(letter) !== areListedAlone);
  return takingValue >= 0 && takingValue === option.length - 2;
}
