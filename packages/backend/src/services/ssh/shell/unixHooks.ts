import type { Client } from 'ssh2';
import { HOOK_FUNCTIONS, HOOK_REGISTRATION } from '../../terminal/shell/shellHooks.ts';
import { KORVASH_READY_MARKER } from '../../terminal/shell/shellIntegrationMarkers.ts';
import { execCollect } from '../sshExec.ts';

/** Printed by every shell that could read the hooks, whether or not it can use them. */
const POSIX_SHELL_SIGN = 'korvash:sh';
const NO_TERMINAL_SIGN = 'korvash:no-terminal';

/** The line editors of small shells cut a line at about a thousand bytes. */
const BASE64_LINE = /.{1,800}/g;

/** Printed by a shell that has taken the hooks. */
const HOOKS_SIGN = 'korvash:hooks';

/**
 * What bash, zsh and plain shells run once. A second run completes what an interrupt has cut short; once a prompt has
 * been reported it changes nothing.
 *
 * After "set -x" in a start file the shell shows this text too, which must not hold the sign that there is no terminal.
 * Small machines lack the locale that the session asks for, and without any in UTF-8 a shell garbles typed letters. Where
 * bash keeps lines with leading blanks in its history, those that brought the hooks are taken out again.
 */
const HOOKS = `printf "\\n%s\\n" ${POSIX_SHELL_SIGN}
[ -t 0 ]||echo ${NO_TERMINAL_SIGN.replace('-', '"-"')}
[ "$(locale charmap 2>/dev/null)" = UTF-8 ]||export LC_ALL=C.UTF-8 LANG=C.UTF-8
if [ "\${ZSH_VERSION-}\${BASH_VERSION-}" ];then if [ -z "\${__korvash_at+x}" ];then
${HOOK_FUNCTIONS}
__korvash_tidy(){ set -- $(HISTTIMEFORMAT= history 1);case "$*" in *base64*--decode*)history -d $1&&__korvash_tidy;;esac;}
${HOOK_REGISTRATION}
fi
echo ${HOOKS_SIGN}
fi
[ -z "\${BASH_VERSION-}" ]||__korvash_tidy`;

/**
 * fish cannot parse the hooks, yet it must report that it is ready. It is told from all others by a builtin that only
 * it has, and which no other shell goes looking for among programs. The line's number follows the script, and so is
 * printed behind the marker.
 */
const HOOK_SCRIPT = `builtin string length -q a 2>/dev/null||eval '${HOOKS}'
printf '\\n%s%s\\n' ${KORVASH_READY_MARKER}`;

/** By which the echo of the hook line is known. */
export const HOOK_LINE_BEGINNING = 'eval';

/**
 * The line that brings the hooks into a running Unix shell, which answers it with the ready marker and `number`. It
 * travels in base64, so that its echo never contains the marker.
 */
export function buildHookLine(number: number): string {
  const pieces = Buffer.from(HOOK_SCRIPT).toString('base64').match(BASE64_LINE) ?? [];
  const print = `printf %s ${pieces.map((piece) => `'${piece}'`).join(' \\\n ')}`;
  return `  ${HOOK_LINE_BEGINNING} "$(${print} | sh -c 'base64 -d || base64 --decode' 2>/dev/null)" ${number}\n`;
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

/** The complaints of csh, of old versions of fish and of restricted shells, which cannot run the hook line. */
const REFUSALS = /Illegal variable name|\$\(\.\.\.\) is not supported|restricted: cannot redirect/;

export function isHookLineRefused(output: string): boolean {
  return REFUSALS.test(output);
}

/** Asks such a shell for the same answer alone; the line must not contain the marker itself. */
export function buildPlainLine(number: number): string {
  return `  printf '\\n__%s__%s\\n' ${KORVASH_READY_MARKER.replaceAll('__', '')} ${number}\n`;
}
