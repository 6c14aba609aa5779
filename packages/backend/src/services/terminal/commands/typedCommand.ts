import { parse } from 'unbash';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { recallsHistory } from '../../../util/text/recallsHistory.ts';

/** A few words. Line editors redraw their line at every key, some at great length; a paste they take at once. */
const LONGEST_TYPED = 32;

export interface TypedCommand {
  /** The text that the shell echoes. */
  wireCommand: string;
  /** The keys to send, without the final return. */
  keys: string;
  /** Whether the shell asks for each of the lines by itself. */
  isGroup: boolean;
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
  const lines = command.replaceAll('\r\n', '\n').replace(/\n+$/, '');
  // A paste may also be meant for an interpreter, which would not understand the braces.
  const script = isPosixShell && (isShellPrompt || !takesPaste) ? asOneCommand(lines) : lines;
  const text = isPosixShell ? asInScript(script, takesPaste, script !== lines) : script;
  if (takesPaste && (/[\t\n]/.test(text) || text.length > LONGEST_TYPED)) {
    return { wireCommand: text, keys: `\x1b[200~${text}\x1b[201~`, isGroup: false };
  }
  return { wireCommand: text, keys: text, isGroup: isPosixShell && text.includes('\n') };
}

/** After Ctrl-C bash goes on with the next line, of a paste and of `eval` alike; a group ends as a whole. */
function asOneCommand(lines: string): string {
  // A group of nothing but comments is a syntax error.
  const holdsCode = /^[ \t]*[^#\s]/m.test(lines);
  return holdsCode && lines.includes('\n') ? `{\n${lines}\n}` : lines;
}

/**
 * The command in a form that means to an interactive shell what the command means in a script. In quotes no alias takes
 * the place of the added words; a backslash would be read as an escape by hooks that show the command as a title.
 */
function asInScript(command: string, takesPaste: boolean, isGroup: boolean): string {
  // A line editor acts on these; a paste protects only the tab key.
  if ((takesPaste ? /[\x00-\x08\x0b-\x1f\x7f]/ : /[\x00-\x09\x0b-\x1f\x7f]/).test(command)) {
    const octal = (character: string) => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
    return `'eval' "$('printf' '${command.replace(/^-|[\x00-\x09\x0b-\x1f\x7f\\'!]/g, octal).replaceAll('%', '%%')}')"`;
  }
  // An interactive zsh knows no comments. Any shell drops a group at its first syntax error and runs the lines below
  // that one by themselves.
  const mayHoldComment = /(^|[\s;&|(])#/.test(command);
  const needsQuotes = isGroup || mayHoldComment || recallsHistory(command) || !isWhole(command);
  return needsQuotes ? `'eval' ${quotePosixWord(command)}` : command;
}

/** An interactive shell would wait for the rest of a command that is not whole. */
function isWhole(command: string): boolean {
  return !command.endsWith('\\') && !parse(command).errors;
}
