import { findRuns } from '../../../command-lines/findRuns.ts';
import { readLine } from '../../../command-lines/readLine.ts';
import { quotePowerShellString } from '../../../util/text/quotePowerShellString.ts';
import { quoteUnixWord } from '../../../util/text/quoteUnixWord.ts';
import type { ShellKind } from '../targets/shellKind.ts';

// What a machine has printed goes into later commands as data, whatever it holds. Where that cannot be promised, the
// command is not built at all.

/** Not with "=" in front: zsh reads "=ls" as the path of that program. */
const PLAIN = /^(?!=)[\w.,:/@%+=-]*$/;
/** In PowerShell any other word at the start of an expression is a command that runs. */
const NUMBER = /^-?\d+(?:\.\d+)?$/;
/** Keys that a terminal acts on before any shell sees a quote. */
const CONTROL_CHARACTER = /[\x00-\x09\x0b-\x1f\x7f]/;
/** PowerShell, or the old interpreter, reads the text of these once more, and by then the quotes of this one are gone. */
const READS_ITS_WORDS = /(?:^|[^\w.-])(?:iex|invoke-expression|cmd(?:\.exe)?)\s/i;
const READS_ITS_OPTION = /(?:^|[^\w.-])(?:pwsh|powershell(?:\.exe)?)\s(?:.*\s)?-(?:\w*c|command)\b\s*\S*$/is;

/** What follows a closing quote there is another word, or a member of the text, unless it is one of these. */
const POWERSHELL_WORD_END = /^(?:[\s;|&()},<>\]]|\{(?!\{)|$)/;

/** "unknown" is any place with rules of its own: a here-document, backticks, a comment, an expansion, `sh -c`. */
type Place = 'bare' | 'single' | 'double' | 'unknown';

/** What stands for the value between `before` and `after`; nothing when no quoting is sure to hold there. */
export function quoteCaptured(
  value: string,
  before: string,
  shell: ShellKind,
  after = '',
): string | undefined {
  const isPlain = PLAIN.test(value);
  if (isPlain && (shell !== 'powershell' || NUMBER.test(value))) return value;
  if (CONTROL_CHARACTER.test(value) || (shell !== 'posix' && value.includes('\n'))) return undefined;
  if (shell === 'cmd') return quoteForCmd(value, before);
  if (shell === 'posix' && hasCommandInSubscript(`${before.split(/\s/).at(-1)}${value}`)) return undefined;
  const place = findPlace(before, shell);
  if (place === 'unknown') return isPlain ? value : undefined;
  if (shell === 'posix' && reachesShell(before, after)) return undefined;
  if (shell === 'powershell' && place === 'bare' && !POWERSHELL_WORD_END.test(after)) {
    return value.replace(/[^\p{L}\p{N}\\/:._]/gu, '`$&');
  }
  const word = shell === 'posix' ? quoteUnixWord(value) : quotePowerShellString(value);
  if (place === 'bare') return word;
  if (place === 'single') return word.slice(1, -1);
  return shell === 'posix' ? `"${word}"` : value.replace(/[`$"\u201c-\u201e]/g, '`$&');
}

/** Stands for the value; to a shell it is a word like any other. */
const MARK = 'textInQuestion';

/**
 * Whether the text between `before` and `after` comes to a shell a second time, where the quotes of the first are gone. What
 * goes through a variable or a file on its way there is not seen.
 */
function reachesShell(before: string, after: string): boolean {
  const runs = findRuns(readLine(before + MARK + after, undefined).commands, undefined);
  return runs.some(({ statements }) => statements.some((statement) => statement.includes(MARK)));
}

/** However the text is quoted, bash runs that command once it counts with it, as in `n='a[$(reboot)]'; ((n > 5))`. */
function hasCommandInSubscript(text: string): boolean {
  const subscript = text.search(/\w\[/);
  return subscript >= 0 && /`|\$[({]/.test(text.slice(subscript));
}

/** The old command interpreter has no quoting that holds for every character. */
function quoteForCmd(value: string, before: string): string | undefined {
  if (!/^[\w .,:/@+=\\-]*$/.test(value)) return undefined;
  return before.split('"').length % 2 === 0 ? value : `"${value}"`;
}

function findPlace(before: string, shell: 'posix' | 'powershell'): Place {
  const escapeCharacter = shell === 'posix' ? '\\' : '`';
  const opensUnknown = shell === 'posix' ? /`|\$[['{]|\$?\(\(|<<(?!<)/y : /@["']|<#|--%|\$\{/y;
  /** The quotes and parentheses that are open, the innermost last. */
  const open: string[] = [];
  /** The command so far, without what stands in quotes. */
  let words = '';
  for (let index = 0; index < before.length; index++) {
    const character = before[index]!;
    const inner = open.at(-1);
    if (shell === 'powershell' && /[\u2018-\u201e]/.test(character)) return 'unknown';
    if (inner === "'") {
      if (character === "'") open.pop();
      continue;
    }
    if (!inner && (/[;|\n]/.test(character) || before.startsWith('&&', index))) words = '';
    else if (inner !== '"') words += character;
    const plainLength = /^(?:\$\{\w+\}|<<<)/.exec(before.slice(index))?.[0].length;
    opensUnknown.lastIndex = index;
    if (plainLength) index += plainLength - 1;
    else if (opensUnknown.test(before)) return 'unknown';
    else if (character === escapeCharacter) {
      if (++index === before.length) return 'unknown';
    } else if (character === '$' && index === before.length - 1) return 'unknown';
    else if (inner === '"') {
      if (character === '"') open.pop();
      else if (before.startsWith('$(', index)) open.push(before[++index]!);
    } else if (character === '#' && /^[\s;&|(]?$/.test(before.charAt(index - 1))) {
      index = before.indexOf('\n', index);
      if (index < 0) return 'unknown';
    } else if (`'"(`.includes(character)) open.push(character);
    else if (character === ')') {
      // The patterns of a "case" close parentheses that were never opened.
      if (open.includes('"') && /\bcase\b/.test(before)) return 'unknown';
      open.pop();
    }
  }
  if (shell === 'powershell' && (READS_ITS_WORDS.test(words) || READS_ITS_OPTION.test(words)))
    return 'unknown';
  const inner = open.at(-1);
  if (inner === "'") return 'single';
  return inner === '"' ? 'double' : 'bare';
}
