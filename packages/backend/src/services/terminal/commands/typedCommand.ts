import { quotePosixWord } from '../../../util/quotePosixWord.ts';

/** zsh redraws its line at every key, so that typing 100 kB takes minutes; a paste it takes at once. */
const LONGEST_TYPED = 4096;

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
  /** bash goes on with the next line of a paste after Ctrl-C; a group ends as a whole. */
  groupsPaste?: boolean;
}

/**
 * How a command is typed so that the shell runs all of it before it reports an end. Several lines go in as one paste
 * where a line editor waits for it, which also keeps tabs from completing words; else as one group.
 */
export function typeCommand(
  command: string,
  { takesPaste, isPosixShell, groupsPaste }: Typing,
): TypedCommand {
  const lines = command.replaceAll('\r\n', '\n').replace(/\n+$/, '');
  const text = isPosixShell ? asInScript(lines, takesPaste) : lines;
  const group = isPosixShell && text.includes('\n') && `{\n${text}\n}`;
  if (takesPaste && (/[\t\n]/.test(text) || text.length > LONGEST_TYPED)) {
    const pasted = (groupsPaste && group) || text;
    return { wireCommand: pasted, keys: `\x1b[200~${pasted}\x1b[201~`, isGroup: false };
  }
  if (group) return { wireCommand: group, keys: group, isGroup: true };
  return { wireCommand: text, keys: text, isGroup: false };
}

/** The command in a form that means to an interactive shell what the command means in a script. */
function asInScript(command: string, takesPaste: boolean): string {
  // A line editor acts on these; a paste protects only the tab key.
  if ((takesPaste ? /[\x00-\x08\x0b-\x1f\x7f]/ : /[\x00-\x09\x0b-\x1f\x7f]/).test(command)) {
    const octal = (character: string) => `\\${character.charCodeAt(0).toString(8).padStart(3, '0')}`;
    return `eval "$(printf '${command.replace(/^-|[\x00-\x09\x0b-\x1f\x7f\\'!]/g, octal).replaceAll('%', '%%')}')"`;
  }
  // An interactive zsh knows no comments.
  const mayHoldComment = /(^|[\s;&|(])#/.test(command);
  return mayHoldComment || recallsHistory(command) ? `eval ${quotePosixWord(command)}` : command;
}

/**
 * Whether an interactive shell would put an earlier command in place of an exclamation mark, as it does even in double
 * quotes, where a script means the character itself.
 */
function recallsHistory(text: string): boolean {
  const exposed = text.replace(/\\.|'[^'\n]*'|("(?:\\.|[^"\\])*")/g, '$1');
  return /![^\s=(]/.test(exposed);
}
