import { commandsByWriting } from '../decisiveFiles.ts';
import { ANY_COMMAND, HARMLESS, HIDDEN_COMMAND, type LineCommand, NAMELESS } from '../findCommands.ts';
import { decidesWhatRuns } from '../givenValues.ts';
import {
  ASSIGNMENT,
  BACKGROUND,
  BETWEEN_STATEMENTS,
  BLANKS,
  BLOCK,
  BRACKET,
  CALL,
  CLOSING,
  COMMA,
  DOUBLE_HERE_STRING,
  DOUBLE_QUOTED,
  END_OF_COMMAND,
  END_OF_STATEMENTS,
  END_OF_WORD,
  GROUP,
  IN,
  KEY,
  KEYWORD_OF_BLOCK,
  KEYWORD_OF_END,
  KEYWORD_WITH_HEAD,
  LETTERS,
  LETTERS_IN_TEXT,
  LINK,
  MEMBER,
  MERGING,
  NUMBER,
  OPEN_QUOTE,
  OPENING,
  OPERATOR,
  PLACEHOLDER,
  PLAIN_BRACKETS,
  POSSIBLE_END,
  REDIRECTION,
  SINGLE_HERE_STRING,
  SINGLE_QUOTED,
  START_OF_EXPRESSION,
  START_OR_LETTER,
  SUBEXPRESSION,
  VARIABLE,
  VERBATIM,
} from './powerShellSigns.ts';
import { cmdletOf } from './windowsNames.ts';

/** Nobody writes so many blocks and brackets into each other, nor such a pipe, whose commands read what all before print. */
const MAX_DEPTH = 100;

/** Where variables of the machine, commands and their other names lie. */
const DRIVE = /^\$\{?(env|alias|function):(\w+)/i;

const OPTION_WITH_VALUE = /^(-[a-z]+):(.+)$/is;
/** Nobody lists more by hand. */
const MAX_ITEMS = 100;
/** Only the first names that a command is handed are of interest. */
const MAX_HANDED = 100;

/** Methods of texts, numbers and times that change nothing, and that no other object has for something else. */
const ONLY_CALCULATES =
  /(\[(system\.)?math\]::\w+|\.(add(days|hours|minutes|months|seconds|years)|contains|(ends|starts)with|indexof|pad(left|right)|split|substring|to(lower|string|upper)|trim(end|start)?))$/i;
const MAX_CALCULATION_NAME = 40;

/** Also a control character, which PowerShell leaves out where it compares names. */
const ESCAPE = /^`([0abefv]|(?=.))/s;

/** A word of a command as it is written, and as PowerShell takes it, but for what variables and expressions give. */
interface Word {
  written: string;
  meant: string;
}

/**
 * Finds the commands of a text in PowerShell, also those in its blocks and expressions. What is not understood counts as a
 * `HIDDEN_COMMAND`, and as `NAMELESS` what no rule can name, such as a method.
 */
export class PowerShellReader {
  readonly commands: LineCommand[] = [];
  readonly statements: string[] = [];
  readonly #text: string;
  #position = 0;
  #depth = 0;
  /** The words of the commands before this one in its pipeline, and of those around it. */
  #handed: readonly string[] = [];

  constructor(text: string) {
    this.#text = text;
    this.#readStatements();
    // A comment without an end takes what is typed next, too.
    const isOpen = text.lastIndexOf('<#') > text.lastIndexOf('#>');
    if (isOpen || this.#position < text.length) this.commands.push(HIDDEN_COMMAND);
  }

  #meets(expected: RegExp): boolean {
    expected.lastIndex = this.#position;
    return expected.test(this.#text);
  }

  #take(expected: RegExp): string | undefined {
    expected.lastIndex = this.#position;
    const taken = expected.exec(this.#text)?.[0];
    this.#position += taken?.length ?? 0;
    return taken;
  }

  /** Up to the bracket that closes them, or to the end. */
  #readStatements(bracket?: string): void {
    for (this.#take(BETWEEN_STATEMENTS); !this.#meets(END_OF_STATEMENTS); this.#take(BETWEEN_STATEMENTS)) {
      if (bracket === '@{') this.#take(KEY);
      const start = this.#position;
      if (bracket !== '(') this.#readKeywords();
      this.#readPipeline();
      this.statements.push(this.#text.slice(start, this.#position));
    }
  }

  #readKeywords(): void {
    this.#take(BLANKS);
    for (;;) {
      if (this.#take(KEYWORD_WITH_HEAD)) this.#readGroup(GROUP);
      else if (!this.#take(KEYWORD_OF_BLOCK)) break;
      this.#take(BLANKS);
    }
    const end = this.#take(KEYWORD_OF_END);
    if (end) this.commands.push({ ...HARMLESS, meant: [end] });
  }

  #readPipeline(): void {
    const outer = this.#handed;
    const depth = this.#depth;
    let start = this.commands.length;
    this.#readPart();
    for (let link = this.#take(LINK); link; link = this.#take(LINK)) {
      this.#take(BETWEEN_STATEMENTS);
      const before = this.commands.slice(start).flatMap(({ meant }) => meant.slice(1));
      this.#handed = link === '|' ? [...this.#handed, ...before].slice(0, MAX_HANDED) : outer;
      start = this.commands.length;
      if (link === '|' && ++this.#depth > MAX_DEPTH) {
        this.commands.push(ANY_COMMAND);
        this.#position = this.#text.length;
      }
      this.#readPart();
    }
    this.#handed = outer;
    this.#depth = depth;
    this.#take(BACKGROUND);
  }

  #readPart(): void {
    this.#take(BLANKS);
    if (this.#take(CALL)) this.#readCommand();
    else if (this.#meets(START_OF_EXPRESSION)) this.#readExpression();
    else this.#readCommand();
    this.#take(BLANKS);
  }

  #readCommand(): void {
    const words: Word[] = [];
    let isItem = false;
    this.#take(BLANKS);
    if (!this.#meets(END_OF_COMMAND)) words.push(this.#readWord(true));
    for (this.#take(BLANKS); !this.#meets(END_OF_COMMAND); this.#take(BLANKS)) {
      const verbatim = isItem ? undefined : this.#take(VERBATIM);
      if (verbatim) words.push(...verbatim.trim().split(/\s+/).slice(1).map(toWord));
      else if (this.#take(COMMA)) isItem = true;
      else if (!this.#readRedirection()) {
        const word = this.#readWord(false);
        const list = isItem && words.length > 1 ? words.pop() : undefined;
        words.push(list ? joinItems(list, word) : word);
        isItem = false;
      }
    }
    if (words.length > 0) this.commands.push(...toCommands(words, this.#handed));
  }

  #readRedirection(): boolean {
    if (this.#take(MERGING)) return true;
    if (!this.#take(REDIRECTION)) return false;
    // A comment or the next line may be its target.
    const isOdd = /[#`]/.test(this.#take(BLANKS) ?? '') || this.#meets(END_OF_COMMAND);
    if (isOdd) this.commands.push(HIDDEN_COMMAND);
    else this.commands.push(...commandsByWriting(this.#readWord(false).meant));
    return true;
  }

  #readWord(isName: boolean): Word {
    const start = this.#position;
    let meant = '';
    do {
      if (this.#meets(POSSIBLE_END)) this.commands.push(HIDDEN_COMMAND);
      const isCall = this.#meets(OPENING) && /(\.|::)\w+$/.test(this.#text.slice(start, this.#position));
      if (isCall) this.#noticeCall();
      meant += this.#readValue(this.#position === start) ?? this.#take(LETTERS)!.replace(ESCAPE, '');
      // To newer versions, this is a letter of the name.
      if (isName && this.#meets(/>/y)) this.commands.push(HIDDEN_COMMAND);
      const hasClosed = /["')}\]\u2018-\u201e]/.test(this.#text[this.#position - 1]!);
      if (hasClosed && this.#meets(START_OR_LETTER)) this.commands.push(HIDDEN_COMMAND);
    } while (!this.#meets(END_OF_WORD) && !(isName && this.#meets(OPENING)));
    // In quotes or as a name, it may take the rest of the line all the same.
    if (meant === '--%') this.commands.push(HIDDEN_COMMAND);
    const written = this.#text.slice(start, this.#position);
    return { written, meant: meant.replaceAll(/[\u2013-\u2015]/g, '-') };
  }

  /** Up to the end of its part of the pipeline, or of a block, behind which another statement may begin. */
  #readExpression(): void {
    const start = this.#position;
    this.commands.push(HARMLESS);
    for (; !this.#meets(END_OF_COMMAND); this.#take(BLANKS)) {
      const isBlock = this.#meets(BLOCK);
      if (this.#take(ASSIGNMENT)) this.#readAssigned(this.#text.slice(start, this.#position));
      else if (this.#take(IN)) this.#readPart();
      else if (this.#take(MEMBER)) {
        if (this.#meets(OPENING)) this.#noticeCall();
      } else if (!this.#readOperand() && !this.#take(OPERATOR)) {
        this.commands.push(HIDDEN_COMMAND);
        this.#readCommand();
      }
      if (isBlock) return;
    }
  }

  /** A method, whose name has just been read, may do anything. */
  #noticeCall(): void {
    const name = this.#text.slice(Math.max(0, this.#position - MAX_CALCULATION_NAME), this.#position);
    if (!ONLY_CALCULATES.test(name)) this.commands.push(NAMELESS);
  }

  #readOperand(): boolean {
    return (
      this.#readRedirection() ||
      this.#readValue(true) !== undefined ||
      this.#take(PLAIN_BRACKETS) !== undefined ||
      this.#take(NUMBER) !== undefined ||
      this.#readGroup(BRACKET)
    );
  }

  /** What a variable gets may be a command. */
  #readAssigned(target: string): void {
    const [, drive, name] = DRIVE.exec(target) ?? [];
    if (drive && (drive.toLowerCase() !== 'env' || decidesWhatRuns(`${name!.toUpperCase()}=`)))
      this.commands.push({ ...NAMELESS, written: [target.split(/\s+/)] });
    this.#readKeywords();
    this.#readPipeline();
  }

  /** A text, a variable, or what stands in brackets. */
  #readValue(isFirst: boolean): string | undefined {
    const start = this.#position;
    const single = this.#take(SINGLE_QUOTED)?.slice(1, -1);
    if (single !== undefined) return single;
    if (this.#take(DOUBLE_QUOTED.start)) return this.#readText(DOUBLE_QUOTED.end);
    if (isFirst) {
      const lines = this.#take(SINGLE_HERE_STRING)?.split('\n');
      if (lines) return lines.slice(1, -1).join('\n');
      if (this.#take(DOUBLE_HERE_STRING.start)) return this.#readText(DOUBLE_HERE_STRING.end);
    } else if (this.#take(/@/y)) return '@';
    const placeholder = this.#take(PLACEHOLDER);
    if (placeholder) return placeholder;
    if (this.#readGroup(GROUP)) return this.#text.slice(start, this.#position);
    // It has no end, and takes what is typed next, too.
    if (this.#meets(OPEN_QUOTE)) this.commands.push(HIDDEN_COMMAND);
    return this.#take(OPEN_QUOTE) ?? this.#take(VARIABLE);
  }

  /** The rest of a text in which variables and expressions count. */
  #readText(end: RegExp): string {
    let text = '';
    while (!this.#take(end)) {
      const start = this.#position;
      if (this.#readGroup(SUBEXPRESSION)) text += this.#text.slice(start, this.#position);
      else text += this.#take(LETTERS_IN_TEXT)?.replaceAll(/`([\s\S])/g, '$1') ?? '';
      if (start === this.#position) {
        this.commands.push(HIDDEN_COMMAND);
        break;
      }
    }
    return text;
  }

  #readGroup(opening: RegExp): boolean {
    const bracket = this.#take(opening);
    if (!bracket) return false;
    if (++this.#depth > MAX_DEPTH) this.#position = this.#text.length;
    this.#readStatements(bracket);
    this.#depth--;
    if (!this.#take(CLOSING)) this.commands.push(HIDDEN_COMMAND);
    return true;
  }
}

const toWord = (text: string): Word => ({ written: text, meant: text.replaceAll('"', '') });

function joinItems(list: Word, item: Word): Word {
  return { written: `${list.written},${item.written}`, meant: `${list.meant},${item.meant}` };
}

function toCommands(words: readonly Word[], handed: readonly string[]): LineCommand[] {
  const meant = words.map((word) => word.meant);
  const [name, ...rest] = words.map((word) => word.written);
  // Quotes that only a path with blanks needs are none of the name. Others would be taken for its first argument.
  const isPath = /^([a-z]:|\.{0,2})[\\/]|^\S*$/i.test(meant[0]!);
  const shownName = isPath ? meant[0]! : name!;
  const written = [shownName, cmdletOf(shownName) ?? []].flat().map((one) => [one, ...rest]);
  // What a block does is found in it, and "ETX" is Ctrl+C, as the keys are named that the agent types.
  const isHarmless = name!.startsWith('{') || meant.join(' ') === 'ETX';
  const command = { written, input: () => [...handed], isHarmless };
  // A value may be glued to the name of its option. Programs get the items of a list as words, cmdlets each in its turn.
  const lists = meant
    .flatMap((word) => OPTION_WITH_VALUE.exec(word)?.slice(1) ?? word)
    .map((word) => word.split(','));
  const count = Math.min(MAX_ITEMS, Math.max(...lists.map(({ length }) => length)));
  const items = Array.from({ length: count }, (_, index) => lists.map((list) => list[index] ?? list[0]!));
  const readings = new Map([meant, lists.flat(), ...items].map((reading) => [reading.join('\0'), reading]));
  return Array.from(readings.values(), (reading) => ({ ...command, meant: reading }));
}
