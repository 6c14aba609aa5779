import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { LineCommand } from './findCommands.ts';
import { commandName, findProgram, type Reader, readerOf, UNKNOWN } from './programs.ts';
import { findShellTexts } from './programTexts.ts';
import { findInner, readCommand } from './readCommand.ts';
import { readLine } from './readLine.ts';
import { sameCommands } from './sameCommands.ts';
import { PRINTED } from './unquote.ts';
import { windowsNames } from './windows/windowsNames.ts';

/** The text that is looked through behind the commands of one line; nobody types more than that to be run. */
const MAX_TEXT = 100_000;
/** Nobody starts a command through so many others, as in `sudo env nice ls`. */
const MAX_STARTERS = 100;
/** Nobody writes more words into one command. */
const MAX_WORDS = 1000;
/** Of what a command is handed, any of the first names may be the one in question, with some behind it. */
const FIRST_HANDED = 5;
const MAX_HANDED = 20;

/**
 * An expansion or a pattern, which may stand for any name, also zsh's `=name`, and the `{}` of `find`. `[` is a command, and
 * a lone `?` asks a network device for help.
 */
const OPEN_NAME = /[$`]|.[*?]|[*?].|\[.|\{(.*,|\}$)|^=/;

/** The same in a tab of Windows, where names hold most signs. */
const OPEN_WINDOWS_NAME = /^[$(`]|\$\(|%.+%|!.+!/;

/** Nobody knows what it holds. */
const VARIABLE = /^\$[\w:]+$/;

/** What a command ends up running. */
export interface Run {
  /** Each command as the shell takes it, word by word, and once more by each of its names. */
  forms: string[][];
  /**
   * The same for what runs only if an expansion stands for options, if a program in another language starts it, or if it is
   * handed a name that stands elsewhere in the line.
   */
  guesses: string[][];
  /** What is started by a command that is known for something else, and the word that names it there. */
  started: { command: string[]; name: string }[];
  /** Each statement of the lines among them, which a shell reads once more. */
  statements: string[];
  /** What it gets from other commands for a shell to run. */
  feeds: string[];
  /** False when something may run that stands nowhere as a command. */
  isKnown: boolean;
  /** False when there is more of it than is looked through. */
  isWhole: boolean;
  /** Whether commands start each other without end, as a model in a loop writes them. */
  isEndless: boolean;
}

/** How a command or a text comes to run. */
interface Way {
  /** What reads it, if it is a text. */
  reader: Reader | undefined;
  /** What it can read of the texts that stand in the line. */
  input: () => string[];
  /** What it gets from other commands, if it is a shell. */
  feeds: () => string[];
  isGuess?: boolean;
  /** The word that names it, where only commands start it that are known for something else; empty for the line's own. */
  name?: string;
}

const nothing = () => [];

const startRun = (): Run => ({
  forms: [],
  guesses: [],
  started: [],
  statements: [],
  feeds: [],
  isKnown: true,
  isWhole: true,
  isEndless: false,
});

/** Follows each command of a line through `sudo` and the like, and each text that comes to a shell. */
export function findRuns(commands: readonly LineCommand[], tabSystem: LineSystem | undefined): Run[] {
  const follower = new CommandFollower(tabSystem);
  return commands.map((command) => follower.findRun(command));
}

class CommandFollower {
  readonly #tabSystem: LineSystem | undefined;
  #textLeft = MAX_TEXT;
  /** What shells have read of pipes and files; once is enough for the line. */
  readonly #texts = new Set<string>();
  #readFile: LineCommand['readFile'];
  #run = startRun();

  constructor(tabSystem: LineSystem | undefined) {
    this.#tabSystem = tabSystem;
  }

  findRun({ meant, input, feeds = nothing, isTimed, readFile }: LineCommand): Run {
    this.#readFile = readFile;
    this.#run = startRun();
    this.#follow(meant, { reader: this.#tabSystem, input, feeds, name: isTimed ? meant[0] : '' });
    return this.#run;
  }

  #follow(run: string[] | string, way: Way): void {
    this.#textLeft -= String(run).length;
    if (this.#textLeft < 0) {
      this.#run.isWhole = false;
      if (way.name !== undefined) this.#run.started.push({ command: [''], name: '' });
    } else if (typeof run !== 'string') this.#followCommand(run, way);
    else if (way.reader === 'interpreter' || way.reader === 'awk') this.#followProgram(run, way);
    else this.#followLine(run, way.reader, way);
  }

  #followCommand(run: string[], way: Way): void {
    const first = run.slice(0, MAX_STARTERS);
    if (first.length === MAX_STARTERS && first.every((word) => findProgram([word]).starts)) {
      this.#run.isEndless = true;
      return;
    }
    const isWindows = way.reader === 'windows' || way.reader === 'cmd';
    const name = commandName(run);
    const readings = readCommand(run.with(0, name), isWindows);
    const names = [run[0]!, ...(isWindows ? windowsNames(name) : [name])];
    // In a tab of Windows, `fc` repeats no line.
    const program = findProgram([names[1]!]);
    const forms = [...names.map((other) => run.with(0, other)), ...readings.flatMap(sameCommands)];
    this.#run[way.isGuess ? 'guesses' : 'forms'].push(...forms);
    if (way.name) this.#run.started.push({ command: run, name: way.name });
    const isOpen = program.traits.has('repeats') || (isWindows ? OPEN_WINDOWS_NAME : OPEN_NAME).test(name);
    if (!way.isGuess && (isOpen || run.length > MAX_WORDS)) this.#run.isKnown = false;

    const scripts = [
      run[0]!.includes('/') ? run[0]! : [],
      ...readings.map(({ script }) => script ?? []),
    ].flat();
    const written = scripts.flatMap((script) => this.#readFile?.(script) ?? []);
    this.#followTexts(written, { ...way, reader: readerOf(program) ?? way.reader });
    for (const { run: inner, isGuess, by, start } of findInner(readings)) {
      const isShown = program.traits.has('shows') && way.name !== undefined && !isGuess;
      this.#follow(inner, {
        reader: typeof inner === 'string' ? readerOf(program) : way.reader,
        input: way.input,
        // Whatever else an unknown program is, it may only look for the name of a shell.
        feeds: by === UNKNOWN ? nothing : way.feeds,
        isGuess: way.isGuess || isGuess,
        name: isShown ? run[start] : undefined,
      });
      if (program.traits.has('hands'))
        this.#followHanded([inner].flat(), [...run.slice(1, start), ...way.input()], way);
    }
    if (program.traits.has('client') || way.reader === 'windows') this.#followHanded(run, way.input(), way);
  }

  /** What a shell reads. Where many do, even passing over it takes its time. */
  #followTexts(texts: readonly string[], way: Way): void {
    this.#textLeft -= texts.length;
    for (const text of texts) {
      const key = `${way.reader} ${way.isGuess} ${text}`;
      if (this.#texts.has(key)) continue;
      this.#texts.add(key);
      this.#follow(text, { ...way, input: nothing, name: undefined });
    }
  }

  /** The command with names from elsewhere in the line behind its own words. */
  #followHanded(run: readonly string[], texts: readonly string[], { reader }: Way): void {
    this.#textLeft -= texts.length;
    const words = texts.flatMap((text) => text.split(/\s+/)).filter((word) => /^[^-#]/.test(word));
    const names = words.slice(0, FIRST_HANDED + MAX_HANDED);
    const all = names.join(' ');
    const own = run.filter((word) => word !== '{}').map((word) => word.replaceAll('{}', all));
    for (const index of names.slice(0, FIRST_HANDED).keys())
      this.#follow([...own, ...names.slice(index, index + MAX_HANDED)], {
        reader,
        input: nothing,
        feeds: nothing,
        isGuess: true,
      });
  }

  /** Only a shell surely runs the texts that a program in another language holds. */
  #followProgram(program: string, way: Way): void {
    const reader = this.#tabSystem === 'windows' ? 'cmd' : this.#tabSystem;
    const programs = program === PRINTED ? way.input() : [program];
    const texts = programs.flatMap((text) => findShellTexts(text, way.reader === 'awk'));
    for (const text of texts) this.#follow(text, { ...way, reader, input: nothing, isGuess: true });
  }

  #followLine(line: string, reader: LineSystem | undefined, way: Way): void {
    if (line.includes(PRINTED)) this.#followTexts(way.input(), way);
    // `eval "$(ssh-agent)"` is like a script in a file, which nobody looks into either.
    if (line === PRINTED) {
      this.#run.feeds.push(...way.feeds());
      return;
    }
    if (!way.isGuess && VARIABLE.test(line)) this.#run.isKnown = false;
    const { commands, statements } = readLine(line, reader);
    this.#run.statements.push(...statements);
    for (const { meant, input, feeds = nothing } of commands)
      this.#follow(meant, {
        ...way,
        input: () => [...way.input(), ...input()],
        feeds: () => [...way.feeds(), ...feeds()],
      });
  }
}
