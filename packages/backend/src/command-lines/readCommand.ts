import { findProgram, findVerb, type Program, type Started, startsShell } from './programs.ts';
import { PRINTED } from './unquote.ts';
import { cmdletOf } from './windows/windowsNames.ts';

/** What a command goes on to run. */
interface InnerCommand {
  /** Another command, word by word, or a text. */
  run: string[] | string;
  /** Whether that holds only if an expansion before it stands for options. */
  isGuess: boolean;
  /** What runs it: the program, or its verb. */
  by: Program;
  /** Where it begins among the command's words. */
  start: number;
}

/** Nobody writes more doubtful words into one command. */
const MAX_READINGS = 20;

const OPTION = /^(--?)([^=]+)(?:=(.*))?$/s;
/** In PowerShell, a longer word behind a slash may be a path, unless the program is known to have that option. */
const WINDOWS_OPTION = /^(--?(?=\w)|\/(?=\w\b))([^=:]+)(?:[=:](.*))?$/s;
const CMD_OPTION = /^(--?|\/)(\w[^=:]*)(?:[=:](.*))?$/s;
/** Longer words behind one dash are mostly one option, as in `find -delete`. */
const MAX_LETTERS = 4;

/** No word to the program, but a rule may ask for it, as `git checkout -- *` does. */
const MERE_SIGN = /^-?-?$/;
/** A variable for the program, or the machine on which it runs. */
const BEFORE_PROGRAM = /^([A-Za-z_]\w*\+?=|\\\\)/;
/** What only the shell knows, or what a command prints. */
const EXPANSION = /^\$(\(\))?$/;
/** Stands behind the names that a command is handed. */
const END_OF_NAMES = /^([;+]|:::.*)$/;
/** Of all that `ssh -o` sets, what tells where it leads. The rest may hold a password. */
const SSH_PLACE = /^(hostname|port|proxyjump|user)\b/i;
/** Standard input, and what else a program finds open. */
const OPEN_FILE = /^(\/dev\/(stdin|fd\/\d+)|\/proc\/self\/fd\/\d+)$/;

/**
 * Each way to read the command. Where nobody knows whether an option takes the next word, it does and it does not. The first
 * ones do before the others, since a flag in front of the verb has nothing else behind it. In a tab of Windows the program
 * may still be one of Unix, as behind `wsl` and `docker exec`: the last ones take its words as Unix does.
 */
export function readCommand(command: readonly string[], isWindows = false): Reading[] {
  const readings = resolveDoubts((count) => new Reading(command, isWindows, count));
  if (!isWindows) return readings;
  return [...readings, ...resolveDoubts((count) => new Reading(command, false, count, true))];
}

function resolveDoubts(read: (resolvedDoubts: number) => Reading): Reading[] {
  const readings: Reading[] = [];
  do readings.push(read(readings.length));
  while (readings.at(-1)!.doubts >= readings.length && readings.length < MAX_READINGS);
  return readings;
}

/** What the command goes on to run by any reading. Most of them find the same, and the first one is the surest. */
export function findInner(readings: readonly Reading[]): InnerCommand[] {
  const all = readings.flatMap(({ inner }) => inner);
  const texts = all.map(({ run }) => String(run));
  return all.filter((_, index) => texts.indexOf(texts[index]!) === index);
}

/** A command apart from its options, which may stand anywhere and be spelled in several ways. */
export class Reading {
  /** The program, its verbs and operands, and what it goes on to run. */
  readonly words: string[];
  /** Its options, each by the same name however it is written, and with `=VALUE` where it has one. */
  readonly options: string[] = [];
  readonly inner: InnerCommand[] = [];
  /** The words that tell to which machine, container or account it leads. */
  place: string[] = [];
  /** The file that it runs. */
  script?: string;
  /** Whether the program takes the beginning of an option's name for all of it, as the commands of PowerShell do. */
  readonly takesBeginnings: boolean;
  /** How many words may belong to an option or not. */
  doubts = 0;
  readonly #command: readonly string[];
  readonly #isWindows: boolean;
  readonly #resolvedDoubts: number;
  #program: Program;
  #known: Program['options'];
  #operandsLeft: number;
  #position = 1;
  #isGuess: boolean;
  /** Gets the words that would otherwise be a command of their own. */
  #starter?: string;

  /** As many doubts as are resolved are decided for the option. */
  constructor(command: readonly string[], isWindows: boolean, resolvedDoubts: number, isGuess = false) {
    const program = findProgram(command);
    this.words = [command[0]!];
    this.#command = command;
    const isForWindows = program.traits.has('cmd') || program.traits.has('windows');
    this.#isWindows = isWindows || isForWindows;
    this.takesBeginnings = isForWindows || (isWindows && cmdletOf(command[0]!) !== undefined);
    this.#resolvedDoubts = resolvedDoubts;
    this.#isGuess = isGuess;
    this.#program = program;
    this.#known = program.options;
    this.#operandsLeft = program.operands;
    for (; this.#position < command.length; this.#position++) this.#readWord(command[this.#position]!);
    const readsScript = this.script && !OPEN_FILE.test(this.script) && !this.options.includes('s');
    const { operands, readsLines, starts } = this.#program;
    if (this.#starter) this.#run([this.#starter]);
    else if (readsLines && this.inner.length === 0 && !readsScript) this.#run(PRINTED);
    // With a verb that leads nowhere, the same option may hold a password.
    if (!starts && !readsLines && operands === 0) this.place = [];
  }

  #readWord(word: string): void {
    const { operands } = this.#program;
    const starts = startsShell(this.#program, word) ? 'COMMAND' : this.#program.starts;
    const verb = starts ? undefined : findVerb(this.#command, word);
    const isLast = this.#position === this.#command.length - 1;
    // It stands for options, or else for one more word in front of what is run.
    const isOpen = EXPANSION.test(word) && !isLast && starts !== 'SCRIPT' && starts !== 'TEXT';
    const isNext = this.#operandsLeft <= 0 && !(isOpen && operands > 0);
    if (MERE_SIGN.test(word) || (starts === 'COMMAND' && BEFORE_PROGRAM.test(word))) this.options.push(word);
    else if (this.#split(word) && !(this.#starter && isNext)) this.#readOptions(word);
    else if (isOpen && this.#isResolved()) {
      if (operands > 0) this.#tellPlace(word);
      this.#isGuess ||= operands > 0;
    } else if (starts && isNext) {
      this.#start(starts === 'SCRIPT' && this.options.includes('c') ? 'TEXT' : starts, word);
      this.words.push(...this.#command.slice(this.#position + 1));
      this.#position = this.#command.length;
    } else {
      this.words.push(word);
      if (verb ? verb.leads : this.#program.leads && this.#operandsLeft > 0) this.#tellPlace(word);
      this.#operandsLeft--;
      if (!verb) return;
      this.#program = verb;
      this.#known = new Map([...(verb.traits.has('passes') ? [] : this.#known), ...verb.options]);
      this.#operandsLeft = verb.operands;
    }
  }

  /** Letters behind one dash are an option each, up to one that takes the rest as its value, as in `-i.bak`. */
  #readOptions(word: string): void {
    const [, sign, text = '', value] = this.#split(word)!;
    const letters = sign === '-' && !this.#find(text) ? [...text.replace(/[^\w-].*/s, '')] : [];
    const taking = letters.findIndex(
      (letter) => (this.#find(letter) ?? this.#known.get('*'))?.value !== undefined,
    );
    // Without such a letter, the last one may still take the next word.
    const flags = letters.slice(0, taking);
    const areKnown = letters.every((letter) => this.#find(letter));
    if (letters.length === 0 || !(this.takesBeginnings ? areKnown : flags.length < MAX_LETTERS)) {
      this.#readOption(text, value);
      return;
    }
    this.options.push(...flags.map((flag) => this.#find(flag)?.name ?? flag));
    this.#readOption(letters[flags.length]!, text.slice(flags.length + 1) || value);
  }

  #readOption(text: string, glued: string | undefined): void {
    const known = this.#find(text);
    const option = known ?? this.#known.get('*');
    const { value: how = '', does } = option ?? {};
    const next = glued === undefined ? this.#command[this.#position + 1] : undefined;
    const mayTake = () => (option ? option.value !== undefined : !this.#split(next!) && this.#isResolved());
    const takesNext = next !== undefined && mayTake();
    const start = this.#position;
    if (takesNext) this.#position++;
    const value = takesNext ? next : glued;
    const name = known?.name ?? text;
    const { traits } = this.#program;
    // There it is for what is started, and may be a password.
    const isPassed = this.options.includes('--') || (traits.has('passes') && this.#operandsLeft <= 0);
    if (known?.leads && !isPassed && (name !== 'o' || SSH_PLACE.test(value!)))
      this.#tellPlace(...this.#command.slice(start, this.#position + 1));
    this.options.push(value === undefined || (how !== '' && how !== 'PROGRAM') ? name : `${name}=${value}`);
    if (does) this.#run([does, ...this.#command.slice(1)]);
    else if (how === 'PROGRAM') this.#starter = value;
    else if (how !== '' && value !== undefined) this.#start(how, value);
  }

  /** Runs the word, with those behind it where they belong to it. */
  #start(how: Started, word: string): void {
    const rest = /^(BASE64|SCRIPT|TEXT)$/.test(how) ? [] : this.#command.slice(this.#position + 1);
    const end = this.#program.traits.has('hands') ? rest.findIndex((other) => END_OF_NAMES.test(other)) : -1;
    const words = [word, ...(end < 0 ? rest : rest.slice(0, end))];
    if (how === 'SCRIPT') this.script = word;
    else this.#run(toRun(this.#starter ? [this.#starter, ...words] : words, how));
    this.#starter = undefined;
    this.words.push(...words);
    this.#position += words.length - 1;
  }

  #run(run: string[] | string): void {
    this.inner.push({ run, isGuess: this.#isGuess, by: this.#program, start: this.#position });
  }

  #tellPlace(...words: string[]): void {
    if (!this.#isGuess) this.place.push(...words);
  }

  /** Whether the next doubt is decided for the option. */
  #isResolved(): boolean {
    return this.doubts++ < this.#resolvedDoubts;
  }

  /** The sign, the name and the value of an option, if the word is one. */
  #split(word: string): RegExpExecArray | null {
    if (!this.#isWindows) return OPTION.exec(word);
    const isKnown = this.#program.traits.has('cmd') || this.#known.has(word.slice(1).toLowerCase());
    return (isKnown ? CMD_OPTION : WINDOWS_OPTION).exec(word);
  }

  #find(name: string) {
    const start = name.toLowerCase();
    const whole = this.takesBeginnings && [...this.#known.keys()].find((known) => known.startsWith(start));
    return this.#known.get(name) ?? (whole ? this.#known.get(whole) : undefined);
  }
}

function toRun(words: readonly string[], how: Started): string[] | string {
  const [first = '', ...rest] = words;
  if (how === 'LINE') return words.join(' ');
  if (how === 'ALIASES') return words.map((word) => word.replace(/^[^=]*=/, '')).join('\n');
  if (how === 'TEXT') return first;
  if (how === 'BASE64') return Buffer.from(first, 'base64').toString('utf16le');
  return how === 'ARGUMENTS' ? [first, ...rest.flatMap((word) => word.split(/\s+/))] : [...words];
}

/**
 * The command with such options at its end as only say where or how it is carried out: a model writes them in front of the
 * verb as often as behind it.
 */
export function placesLast(words: readonly string[]): string[] {
  const { options } = findProgram(words);
  let end = 1;
  for (;;) {
    const [, , name = '', value] = OPTION.exec(words[end] ?? '') ?? [];
    const option = options.get(name);
    if (!option?.isPlace) return [words[0]!, ...words.slice(end), ...words.slice(1, end)];
    end += option.value !== undefined && value === undefined ? 2 : 1;
  }
}
