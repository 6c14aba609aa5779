import { parse } from 'unbash';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { recallsHistory } from '../../../util/text/recallsHistory.ts';

/** A few words. Line editors redraw their line at every key, some at great length; a paste they take at once. */
const LONGEST_TYPED = 32;

/**
 * Where no line editor takes a paste, the rest of a longer line may be dropped: BusyBox and the terminal of a Mac keep
 * 1023 bytes, the terminal of Linux 4095. The shell would run what is left.
 */
const LONGEST_LINE_BYTES = 1000;
/** Lines that stay shorter than that even when each letter takes four bytes. */
const SHORT_LINES = /(?:[^\n]{0,240}\n)*[^\n]{1,240}/gu;

/** A group of nothing but comments is a syntax error. */
const HOLDS_CODE = /^[ \t]*[^#\s]/m;

export interface TypedCommand {
  /** The text that the shell echoes. */
  wireCommand: string;
  /** The keys to send, without the final return. */
  keys: string;
}

/**
 * A command as the tab's own shell reads it behind a line key: without keys that the terminal acts on. Behind a comma stands
 * a line that may run as it is: it is whole, and the shell would look for no earlier one in it. Others run as one group,
 * which the shell shows where its prompt ends.
 */
export function writtenCommand(command: string, promptWidth: number): string {
  const lines = trimLineEnds(command);
  const isLine =
    !/[\x00-\x1f\x7f]/.test(lines) && HOLDS_CODE.test(lines) && !recallsHistory(lines) && isWhole(lines);
  return `${promptWidth}${isLine ? ',' : ';'}${withoutKeys(isLine ? lines : asGroup(lines))}~`;
}

/** The same for fish, which takes several lines at once. */
export function writtenForFish(command: string): string {
  return `${withoutKeys(trimLineEnds(command))}\0`;
}

/** The same for PowerShell, in letters that every console hands on. */
export function writtenForPowerShell(command: string): string {
  return `${asBase64(trimLineEnds(command))}~`;
}

/** For a PowerShell without its line editor, which would run several lines one by one, and act on a tab. */
export function typeForPowerShell(command: string): TypedCommand {
  const lines = trimLineEnds(command);
  const keys = /[\x00-\x1f\x7f]/.test(lines)
    ? `iex ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${asBase64(lines)}')))`
    : lines;
  return { wireCommand: keys, keys };
}

/** For csh, which would run several lines one by one, recall lines in quotes, and complete a word at a tab. */
export function typeForCsh(command: string): TypedCommand {
  const lines = trimLineEnds(command);
  if (!/[\t\n!]/.test(lines)) return { wireCommand: lines, keys: lines };
  const wireCommand = `eval ${quotePosixWord(lines).replace(/[\n!]/g, '\\$&')}`;
  return { wireCommand, keys: wireCommand.replaceAll('\t', '\x16\t') };
}

const asBase64 = (text: string) => Buffer.from(text).toString('base64');

function trimLineEnds(command: string): string {
  return command.replaceAll('\r\n', '\n').replace(/\n+$/, '');
}

/** As `printf %b` reads it. */
function withoutKeys(text: string): string {
  const asOctal = (character: string) => `\\0${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
  return text.replace(/[\x00-\x1f\x7f\\~]/g, asOctal);
}

interface Typing {
  takesPaste: boolean;
  isPosixShell: boolean;
  /** Whether it is that shell which asks for the line, and not a program that it has started. */
  isShellPrompt: boolean;
}

/**
 * How a command is typed so that the shell runs all of it before it reports an end, and none of the rest after Ctrl-C.
 * Several lines go in as one group, and as one paste where a line editor waits for it, which also keeps tabs from
 * completing words.
 */
export function typeCommand(
  command: string,
  { takesPaste, isPosixShell, isShellPrompt }: Typing,
): TypedCommand {
  const lines = trimLineEnds(command);
  // A paste may also be meant for an interpreter, which would not understand the braces.
  const isGroup = isPosixShell && (isShellPrompt || !takesPaste) && lines.includes('\n');
  const script = isGroup ? asGroup(lines) : lines;
  const text = isPosixShell ? asInScript(script, takesPaste, script !== lines) : script;
  const isPasted = takesPaste && (/[\t\n]/.test(text) || text.length > LONGEST_TYPED);
  return { wireCommand: text, keys: isPasted ? `\x1b[200~${text}\x1b[201~` : text };
}

/** After Ctrl-C bash goes on with the next line, of a paste and of `eval` alike; a group ends as a whole. */
function asGroup(lines: string): string {
  return HOLDS_CODE.test(lines) ? `{\n${lines}\n}` : lines;
}

function asInScript(command: string, takesPaste: boolean, isGroup: boolean): string {
  const text = quoteScript([command], takesPaste, isGroup);
  const isCut = !takesPaste && text.split('\n').some((line) => Buffer.byteLength(line) > LONGEST_LINE_BYTES);
  return isCut ? quoteScript(command.match(SHORT_LINES) ?? [], takesPaste, isGroup) : text;
}

/**
 * The command in a form that means to an interactive shell what the command means in a script. In quotes no alias takes
 * the place of the added words; a backslash would be read as an escape by hooks that show the command as a title. Each
 * of the pieces begins on a line of its own.
 */
function quoteScript(pieces: readonly string[], takesPaste: boolean, isGroup: boolean): string {
  const command = pieces.join('');
  const join = (quote: (piece: string) => string) => pieces.map(quote).join('\\\n');
  // A line editor acts on these; a paste protects only the tab key.
  if ((takesPaste ? /[\x00-\x08\x0b-\x1f\x7f]/ : /[\x00-\x09\x0b-\x1f\x7f]/).test(command)) {
    const octal = (character: string) => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
    const withoutKeys = (text: string) =>
      text.replace(/^-|[\x00-\x09\x0b-\x1f\x7f\\'!]/g, octal).replaceAll('%', '%%');
    return `'eval' "$('printf' ${join((piece) => `'${withoutKeys(piece)}'`)})"`;
  }
  // An interactive zsh knows no comments. Any shell drops a group at its first syntax error and runs the lines below
  // that one by themselves.
  const mayHoldComment = /(^|[\s;&|(])#/.test(command);
  const needsQuotes =
    isGroup || pieces.length > 1 || mayHoldComment || recallsHistory(command) || !isWhole(command);
  return needsQuotes ? `'eval' ${join(quotePosixWord)}` : command;
}

/** An interactive shell would wait for the rest of a command that is not whole. */
export function isWhole(command: string): boolean {
  return !command.endsWith('\\') && !parse(command).errors;
}
