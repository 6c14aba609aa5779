import type { Client } from 'ssh2';
import { COLOR_SUPPORT } from '../../terminal/local/localEnvironment.ts';
import { stripTerminalControlSequences } from '../../terminal/output/outputText.ts';
import {
  BASH_HISTORY,
  BASH_HOOKS,
  FISH_HOOKS,
  POWERSHELL_HOOKS,
  REGISTER_HOOKS,
  tellFishNumber,
  tellNumber,
  ZSH_HISTORY,
  ZSH_HOOKS,
} from '../../terminal/shell/hookScripts.ts';
import { KORVASH_READY_MARKER } from '../../terminal/shell/shellIntegrationMarkers.ts';
import { execCollect } from '../sshExec.ts';

/** Printed by every shell that could read the hooks, whether or not it can use them. */
const POSIX_SHELL_SIGN = 'korvash:sh';
const NO_TERMINAL_SIGN = 'korvash:no-terminal';

/** Printed by a shell that has taken the hooks. */
const HOOKS_SIGN = 'korvash:hooks';

/** Printed by what the hook line runs, once it reads the script. */
const REQUEST_SIGN = 'korvash:script';

/** Ends the script. */
const LAST_LINE = '-';

/** Hardly any server takes this variable from a client. */
const SHOW_COLORS = `export COLORTERM=${COLOR_SUPPORT.COLORTERM}`;

/**
 * What bash, zsh and plain shells say of themselves. After "set -x" in a start file the shell shows this text too, which
 * must not hold the sign that there is no terminal. Small machines lack the locale that the session asks for, and without
 * any in UTF-8 a shell garbles typed letters.
 */
const INTRODUCTION = `printf "\\n%s\\n" ${POSIX_SHELL_SIGN}
[ -t 0 ]||echo ${NO_TERMINAL_SIGN.replace('-', '"-"')}
[ "$(locale charmap)" = UTF-8 ]||export LC_ALL=C.UTF-8 LANG=C.UTF-8
${SHOW_COLORS}`;

/** A bash before 5.2 goes on to read letters as its first locale has them, and drops those beyond ASCII. */
const READ_ALL_LETTERS = ['input-meta on', 'output-meta on', 'convert-meta off']
  .map((setting) => `\\builtin bind 'set ${setting}'`)
  .join('\n');

/**
 * The hooks for a shell whose user has given his own names to commands. A restricted bash cannot use them. A second run
 * completes what an interrupt has cut short; once a prompt has been reported it changes nothing.
 */
const BASH_SCRIPT = `__korvash_had_aliases=$(shopt -p expand_aliases)
\\shopt -u expand_aliases
[[ $LC_ALL != C.UTF-8 ]] || {
${READ_ALL_LETTERS}
}
if [[ $- != *r* ]]; then
if [[ -z \${__korvash_at+x} ]]; then
${BASH_HOOKS}
${REGISTER_HOOKS}
fi
echo ${HOOKS_SIGN}
fi
${BASH_HISTORY}
eval "$__korvash_had_aliases"`;

const ZSH_SCRIPT = `[[ ! -o aliases ]] || __korvash_had_aliases=1
\\unsetopt aliases
if [[ -z \${__korvash_at+x} ]]; then
${ZSH_HOOKS}
${REGISTER_HOOKS}
fi
${ZSH_HISTORY}
echo ${HOOKS_SIGN}
[[ -z \${__korvash_had_aliases-} ]] || setopt aliases`;

/** The history of its session holds the line that has brought the hooks, and nothing else. */
const FISH_SCRIPT = `${FISH_HOOKS}
builtin history clear-session
echo ${HOOKS_SIGN}`;

/**
 * What the hook line reads; the shell gets its number in it. fish is told from all others by its quotes, in which two
 * backslashes are one. The number of the line that brings the script follows that, and so is printed behind the marker.
 */
export function buildHookScript(shellNumber: number): string {
  return `test '\\\\' = \\\\&&${SHOW_COLORS}||eval "${decoded(`${INTRODUCTION}
${tellNumber(shellNumber)}
__korvash_is=\${ZSH_VERSION:+zsh}\${BASH_VERSION:+bash}
[ "$__korvash_is" ]||__korvash_is=sh`)}"
test "$__korvash_is"||eval "${decoded(`${tellFishNumber(shellNumber)}\n${FISH_SCRIPT}`)}"
test "$__korvash_is" != bash||eval "${decoded(BASH_SCRIPT)}"
test "$__korvash_is" != zsh||eval "${decoded(ZSH_SCRIPT)}"
printf '\\n%s%s\\n' ${KORVASH_READY_MARKER}
${LAST_LINE}
`;
}

const READ_SCRIPT = [
  `sh -c 'stty -echo 2>/dev/null;echo ${REQUEST_SIGN.replace(':', ':"')}">&2`,
  `while IFS= read -r l&&[ "$l" != ${LAST_LINE} ];do printf "%s\\n" "$l";done`,
  "stty echo 2>/dev/null'",
].join(';');

/** A text in a form that every shell can parse. */
function decoded(text: string): string {
  return `$(printf %b '${text.replaceAll('\\', '\\0134').replaceAll("'", '\\0047')}')`;
}

/** By which the echo of the hook line is known. */
export const HOOK_LINE_BEGINNING = 'eval';

/**
 * The line that brings the hooks into a running Unix shell, which answers it with the ready marker and `number`. Line
 * editors with plugins look at each letter, so it only reads the script from the terminal, past them.
 */
export function buildHookLine(number: number): string {
  return `  ${HOOK_LINE_BEGINNING} "$(${READ_SCRIPT})" ${number}\n`;
}

/** The same for PowerShell, which writes no line into the file of its history that names a secret. */
export const POWERSHELL_HOOK_LINE = `$null='secret';iex((${READ_SCRIPT})-join"\`n")\r`;

export function buildPowerShellScript(number: number, shellNumber: number): string {
  return `${POWERSHELL_HOOKS}$__korvash.id=${shellNumber}\n'${HOOKS_SIGN}'\n'${KORVASH_READY_MARKER}${number}'\n${LAST_LINE}\n`;
}

/** Whether PowerShell greets its user, or shows its own prompt. */
export function isPowerShell(output: string): boolean {
  return /^(?:\x1b=)*PowerShell \d|^PS .*> /m.test(stripTerminalControlSequences(output));
}

/** Whether the hook line has asked for the script. */
export function isScriptRequested(output: string): boolean {
  return output.includes(REQUEST_SIGN);
}

export function hasNoTerminal(output: string): boolean {
  return output.includes(NO_TERMINAL_SIGN);
}

/** Whether the user's login shell is fish, which alone knows that variable. */
export async function isFishLogin(client: Client): Promise<boolean> {
  const answer = await execCollect(client, 'echo "fish $FISH_VERSION"').catch(() => undefined);
  return /^fish \d/m.test(answer?.stdout ?? '');
}

export function isPosixShell(output: string): boolean {
  return output.includes(POSIX_SHELL_SIGN);
}

/** Whether the shell took the hooks. */
export function hasHooks(output: string): boolean {
  return output.includes(HOOKS_SIGN);
}

const CSH_REFUSAL = 'Illegal variable name';

/** The complaints of old versions of fish and of shells without programs, which cannot run the hook line either. */
const OTHER_REFUSALS = /\$\(\.\.\.\) is not supported|: sh: command not found/;

/** What bash and zsh say where their user may start no more processes. Bash has tried again for 15 seconds by then. */
const PROCESS_LACK = /^.*: fork(?:: (?!retry)| failed).*$/m;

/** Without a locale that the machine has, csh drops all letters beyond ASCII. */
const CSH_LOCALE = 'if ("`locale charmap`" != UTF-8) setenv LC_ALL C.UTF-8;';

/**
 * Takes the lines that the system has typed out of the history of tcsh, which has no command for a single one. Where a step
 * fails, the history stays as it is. Others of the machine must not read it meanwhile.
 */
const CSH_HISTORY = `;if ($?tcsh) eval '${[
  'set __korvash=`mktemp -d`',
  'history -S $__korvash/all',
  'sed "/korvash:/d;/KORVASH_READY/d" $__korvash/all>$__korvash/own',
  'history -c',
  'history -L $__korvash/own',
  'rm -rf $__korvash',
].join('&&')};unset __korvash'`;

export function isHookLineRefused(output: string): boolean {
  return output.includes(CSH_REFUSAL) || OTHER_REFUSALS.test(output) || PROCESS_LACK.test(output);
}

/** The complaint of a shell that could start no process, as the hook line does. */
export function findProcessLack(output: string): string | undefined {
  return PROCESS_LACK.exec(stripTerminalControlSequences(output))?.[0];
}

/** Asks such a shell for the same answer alone; the line must not contain the marker itself. */
export function buildPlainLine(number: number, refusal: string): string {
  const line = `printf '\\n__%s__%s\\n' ${KORVASH_READY_MARKER.replaceAll('__', '')} ${number}`;
  return `  ${refusal.includes(CSH_REFUSAL) ? CSH_LOCALE + line + CSH_HISTORY : line}\n`;
}
