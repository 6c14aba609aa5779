import { parse } from 'unbash';
import { withoutComments } from '../../../command-lines/withoutComments.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { recallsHistory } from '../../../util/text/recallsHistory.ts';

/** A few words. Line editors redraw their line at every key, some at great length; a paste they take at once. */
const LONGEST_TYPED = 32;

/**
 * Where no line editor takes a paste, the rest of a longer line may be dropped: BusyBox and the terminal of a Mac keep
 * 1023 bytes, the terminal of Linux 4095. The shell would run what is left.
 */
const LONGEST_LINE_BYTES = 1000;
/** Its lines, or what of one stays shorter than that even when each letter takes four bytes. */
const SHORT_PIECES = /\n*[^\n]{1,240}/gu;

/** How a command begins that stands on one line, whatever it holds. */
export const ONE_LINE_BEGIN = `'eval' "$('printf' `;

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
  const lines = closeLastLine(trimLineEnds(command));
  const isLine =
    !/[\x00-\x1f\x7f]/.test(lines) && HOLDS_CODE.test(lines) && !recallsHistory(lines) && isWhole(lines);
  return `${promptWidth}${isLine ? ',' : ';'}${withoutKeys(isLine ? lines : asGroup(lines))}~`;
}

/** The same for fish, which takes several lines at once. */
export function writtenForFish(command: string): string {
  return `${withoutKeys(closeLastLine(trimLineEnds(command)))}\0`;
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

const asBase64 = (text: string) => Buffer.from(text).toString('base64');

export function trimLineEnds(command: string): string {
  return command.replaceAll('\r\n', '\n').replace(/\n+$/, '');
}

/** Behind a backslash at the end a shell would wait for more, or take it for a name. */
export function closeLastLine(lines: string): string {
  return lines.replace(/(?<!\\)((?:\\\\)*)\\$/, '$1');
}

/** What of a script is typed into a shell: no comments, which an interactive zsh or csh takes for arguments. */
export function trimScript(command: string): string {
  return closeLastLine(trimLineEnds(withoutComments(trimLineEnds(command)))) || ':';
}

/** Whether an interactive shell may take the command for another one than a script would. */
export function meansElse(command: string): boolean {
  return recallsHistory(command) || withoutComments(command) !== command;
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
  const lines = isPosixShell ? trimScript(command) : trimLineEnds(command);
  // A paste may also be meant for an interpreter, which would not understand the braces.
  const isGroup = isPosixShell && (isShellPrompt || !takesPaste) && lines.includes('\n');
  const script = isGroup ? asGroup(lines) : lines;
  return asKeys(isPosixShell ? asInScript(script, takesPaste, script !== lines) : script, takesPaste);
}

export function asKeys(text: string, takesPaste: boolean): TypedCommand {
  const isPasted = takesPaste && (/[\t\n]/.test(text) || text.length > LONGEST_TYPED);
  return { wireCommand: text, keys: isPasted ? `\x1b[200~${text}\x1b[201~` : text };
}

/** After Ctrl-C bash goes on with the next line, of a paste and of `eval` alike; a group ends as a whole. */
function asGroup(lines: string): string {
  return HOLDS_CODE.test(lines) ? `{\n${lines}\n}` : lines;
}

/**
 * The command in a form that means to an interactive shell what the command means in a script. In quotes no alias takes
 * the place of the added words; a backslash would be read as an escape by hooks that show the command as a title.
 */
function asInScript(command: string, takesPaste: boolean, isGroup: boolean): string {
  // A line editor acts on these; a paste protects only the tab key.
  const hasKeys = (takesPaste ? /[\x00-\x08\x0b-\x1f\x7f]/ : /[\x00-\x1f\x7f]/).test(command);
  const isLong = !takesPaste && Buffer.byteLength(command) > LONGEST_LINE_BYTES;
  // Only a command that cannot be read for sure has comments still.
  const mayHoldComment = /(^|[\s;&|(])#/.test(command);
  // Small shells do not know this quote, and would wait for its end. Any shell drops a group at its first syntax error and runs
  // the lines below that one by themselves.
  const isOpen = command.includes("$'") || !isWhole(command);
  if (!isGroup && !hasKeys && !isLong && !mayHoldComment && !isOpen && !recallsHistory(command))
    return command;
  return takesPaste && !hasKeys ? `'eval' ${quotePosixWord(command)}` : onOneLine(command);
}

/**
 * Small shells show a prompt for each further line. A csh, whose own prompt may be that of any other shell, would run those lines
 * one by one, but refuses this one as a whole.
 */
export function onOneLine(command: string): string {
  // No piece goes on within the substitution: there ksh loses its place when a trap runs at each key.
  const join = (pieces: readonly string[]) =>
    `'eval' ${pieces.map((piece) => `"$('printf' ${quoteForPrintf(piece)})"`).join('\\\n')}`;
  const line = join([command]);
  return Buffer.byteLength(line) > LONGEST_LINE_BYTES ? join(command.match(SHORT_PIECES)!) : line;
}

/** Bash 3.2 looks for lists in braces here, whatever quotes they stand in. */
function quoteForPrintf(text: string): string {
  const octal = (character: string) => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
  const escaped = text.replace(/^-|[\x00-\x08\x0b-\x1f\x7f\\'!{]/g, octal);
  return `'${escaped.replaceAll('%', '%%').replaceAll('\n', '\\n').replaceAll('\t', '\\t')}'`;
}

/** An interactive shell would wait for the rest of a command that is not whole. */
export function isWhole(command: string): boolean {
  return !command.endsWith('\\') && !parse(command).errors;
}
