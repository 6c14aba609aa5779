import { isShellName } from '../util/processes/isShellName.ts';
import { isInterpreter } from './programTexts.ts';
import { isShell, READS_LINES, type Reader, type Runner, readerOf, runnersOf, SHELL } from './runners.ts';
import { PRINTED } from './unquote.ts';

/** What a command goes on to run. */
export interface InnerCommand {
  /** Another command, word by word, or a line for a shell. */
  run: string[] | string;
  /** What reads such a line, where that is not bash. */
  reader?: Reader;
  /** Whether that holds only if an expansion before it stands for options. */
  isGuess: boolean;
  /** Where it begins among the command's words. */
  start: number;
}

/** Nobody writes more of them in one command. */
const MAX_STARTS = 30;

/** `command -v NAME` only tells where NAME is. */
const LOOK_UP = /^-p*[vV]/;

/** Also an option of a Windows program, and the title that `start` takes. */
const OPTION = /^(-.*|\/[A-Za-z]|)$/s;
const VARIABLE = /^[A-Za-z_]\w*\+?=/;

/** What follows is the name of a service, or of the shell that an account gets. */
const TAKES_NAME = /^(-u|--unit|-s|--shell)$/;

const WINDOWS_SHELL = /^(cmd|powershell)(\.exe)?$/i;

/** Standard input, and what else a program finds open. */
const OPEN_FILE = /^(-|\/dev\/(stdin|fd\/\d+)|\/proc\/self\/fd\/\d+)$/;

/** The program's own name, of the path by which it is called; Windows and macOS run it in any letter case. */
export function commandName([first = '']: readonly string[]): string {
  return first.toLowerCase().replaceAll(/^.*[\\/]|\.exe$/gs, '');
}

/** What the command goes on to run. A shell that gets no line runs what it reads, which is a line that is printed. */
export function findInnerCommands(words: readonly string[]): InnerCommand[] {
  const name = commandName(words);
  if (name === 'command' && LOOK_UP.test(words[1] ?? '')) return [];
  const runners = runnersOf(name);
  const reader = readerOf(name);
  const runs = runners.flatMap((runner) => findRun(words, runner)).map((run) => ({ ...run, reader }));
  // Whatever the program is, a shell among its words is most likely started.
  const shell = words.findIndex(
    (word, index) =>
      (isShellName(word) || WINDOWS_SHELL.test(word)) && !TAKES_NAME.test(words[index - 1] ?? ''),
  );
  if (runners.length === 0 && shell > 0)
    return findInnerCommands(words.slice(shell)).map((inner) => ({ ...inner, start: shell }));
  const readsLines = name === 'xargs' ? shell > 0 : runs.length === 0 && readsInput(name, words);
  return readsLines ? [...runs, { run: PRINTED, reader, isGuess: false, start: words.length }] : runs;
}

/** The file that the command runs as a script, if it has one. */
export function findScript(words: readonly string[]): string | undefined {
  const name = commandName(words);
  if (!isShell(name) && !isInterpreter(name)) return words[0]!.includes('/') ? words[0] : undefined;
  return words.slice(1)[findStart(words.slice(1), SHELL)];
}

/** Whether it runs the lines that it reads when it has nothing else to run. */
function readsInput(name: string, words: readonly string[]): boolean {
  if (!isShell(name) && !isInterpreter(name)) return READS_LINES.test(name);
  const script = findScript(words);
  return !script || OPEN_FILE.test(script) || /^-\w*s/.test(words[1]!);
}

function findRun(words: readonly string[], runner: Runner): InnerCommand[] {
  const { behind, until, line, operands = 0 } = runner;
  const starts = behind ? [...words.keys()].filter((index) => behind.test(words[index]!)) : [0];
  const runs = starts.slice(0, MAX_STARTS).flatMap((start) => {
    const first = behind?.exec(words[start]!)?.groups?.first;
    const next = first ? start : start + 1;
    const rest = [first || [], words.slice(start + 1)].flat();
    const end = until ? rest.findIndex((word) => until.test(word)) : -1;
    const given = end < 0 ? rest : rest.slice(0, end);
    const positions = new Set([findStart(given, runner), findStart(given, runner, true)]);
    return [...positions].flatMap((position, index) => {
      const run = given.slice(position);
      if (run.length === 0) return [];
      return {
        run: line ? toLine(run, line) : run,
        isGuess: index > 0 && operands > 0,
        start: next + position,
      };
    });
  });
  return starts.length > MAX_STARTS ? [...runs, { run: ['$'], isGuess: false, start: words.length }] : runs;
}

function toLine(words: readonly string[], line: Runner['line']): string | string[] {
  if (line === 'words') return words.join(' ');
  if (line === 'arguments') return [words[0]!, ...words.slice(1).flatMap((word) => word.split(/\s+/))];
  return line === 'word' ? words[0]! : Buffer.from(words[0]!, 'base64').toString('utf16le');
}

/** Where, behind options and operands, stands what is run. Expansions stand for operands, or else for options. */
function findStart(words: readonly string[], runner: Runner, areOptions = false): number {
  const { operands = 0, line } = runner;
  const optionWithValue = valueOptions(runner);
  let operandsLeft = operands;
  for (let position = 0; position < words.length; position++) {
    const word = words[position]!;
    const isOpen = line !== 'word' && /^\$(\(\))?$/.test(word) && position < words.length - 1;
    if (OPTION.test(word) || (!line && VARIABLE.test(word)) || (isOpen && areOptions)) {
      if (optionWithValue.test(word)) position++;
    } else if (operandsLeft > 0 || (isOpen && operands > 0)) operandsLeft--;
    else return position;
  }
  return words.length;
}

/** Matches an option whose value is the next word. */
export function valueOptions({ options = '' }: Pick<Runner, 'options'>): RegExp {
  if (typeof options !== 'string') return options;
  const [letters = '', ...names] = options.replace('^', '').split(' ');
  const long = names.join('|');
  return options.startsWith('^')
    ? new RegExp(`^-([${letters}]*[^${letters}-]|-(?!(${long})$)[^=]+)$`)
    : new RegExp(`^-([^${letters}-]*[${letters}]|-(${long})\\b)$`);
}
