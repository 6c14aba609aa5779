import { BASH_REGISTRATION, BASH_STAY_FIRST, ZSH_STAY_FIRST } from '../../terminal/shell/hookOrder.ts';
import {
  KORVASH_READY_MARKER,
  OSC_PRECMD_PREFIX,
  OSC_PREEXEC_PREFIX,
} from '../../terminal/shell/shellIntegrationMarkers.ts';

const PREEXEC_FORMAT = `${OSC_PREEXEC_PREFIX}\\007`.replace('\x1b', '\\033');
const PRECMD_FORMAT = `${OSC_PRECMD_PREFIX};ec=%s;%s\\007`.replace('\x1b', '\\033');

/** Printed by every shell that could read the hooks, whether or not it can use them. */
const POSIX_SHELL_SIGN = 'korvash:sh';
const NO_TERMINAL_SIGN = 'korvash:no-terminal';

/** The line editors of small shells cut a line at about a thousand bytes. */
const BASE64_LINE = /.{1,800}/g;

/**
 * What bash, zsh and plain shells run once. A second run completes what an interrupt has cut short; once a prompt has
 * been reported it changes nothing. It holds no single quotes.
 *
 * Small machines lack the locale that the session asks for, and without any in UTF-8 a shell garbles typed letters.
 * Encoding a directory starts several programs, so it happens only when the directory has changed. In bash the hook
 * stands left of `&&` so that the status which it hands on to the user's own prompt command neither fires an ERR
 * trap nor ends a shell with `set -e`. Where an administrator has locked the prompt command, to log what is typed, the
 * prompt calls the hook. Where bash keeps lines with leading blanks in its history, those that brought the hooks are
 * taken out again.
 */
const HOOKS = `printf "\\n%s\\n" ${POSIX_SHELL_SIGN}
[ -t 0 ]||echo ${NO_TERMINAL_SIGN}
[ "$(locale charmap 2>/dev/null)" = UTF-8 ]||export LC_ALL=C.UTF-8 LANG=C.UTF-8
if [ "\${ZSH_VERSION-}\${BASH_VERSION-}" ]&&[ -z "\${__korvash_at+x}" ];then
__korvash_encode(){ __korvash_b64=$(printf %s "$1"|command base64);__korvash_b64=\${__korvash_b64//[[:space:]]/};}
__korvash_preexec(){ { printf "${PREEXEC_FORMAT}";} 2>/dev/null;}
__korvash_report(){ if [ "$PWD:$HOME" != "\${__korvash_at-}" ];then __korvash_at=$PWD:$HOME
__korvash_encode "$PWD";__korvash_dirs=cwd_b64=$__korvash_b64
[ "$HOME" = "$PWD" ]||__korvash_encode "$HOME";__korvash_dirs+=";home_b64=$__korvash_b64";fi
printf "${PRECMD_FORMAT}" "$1" "$__korvash_dirs";}
if [ "\${ZSH_VERSION-}" ];then __korvash_first(){ ${ZSH_STAY_FIRST};}
__korvash_precmd(){ { __korvash_report $?;__korvash_first;} 2>/dev/null;}
eval "preexec_functions+=(__korvash_preexec);precmd_functions=(__korvash_precmd __korvash_user_precmd \\\${precmd_functions-})"
__korvash_first
else __korvash_precmd(){ local ec=$?;local status=$ec
${BASH_STAY_FIRST}
__korvash_report "$status";return $ec;}
__korvash_tidy(){ set -- $(HISTTIMEFORMAT= history 1);case "$*" in *base64*--decode*)history -d $1&&__korvash_tidy;;esac;}
PS0="\${PS0-}${PREEXEC_FORMAT}"
if (PROMPT_COMMAND=)2>/dev/null;then
${BASH_REGISTRATION}
else PS1="\\\\[\\$(__korvash_precmd)\\\\]$PS1" __korvash_at=;fi
fi
__korvash_preexec
fi
[ -z "\${BASH_VERSION-}" ]||__korvash_tidy`;

/**
 * fish cannot parse the hooks, yet it must report that it is ready. It is told from all others by a builtin that only
 * it has, and which no other shell goes looking for among programs. The line's number follows the script, and so is
 * printed behind the marker.
 */
const HOOK_SCRIPT = `builtin string length -q a 2>/dev/null||eval '${HOOKS}'
printf '\\n%s%s\\n' ${KORVASH_READY_MARKER}`;

/**
 * The line that brings the hooks into a running Unix shell, which answers it with the ready marker and `number`. It
 * travels in base64, so that its echo never contains the marker.
 */
export function buildHookLine(number: number): string {
  const pieces = Buffer.from(HOOK_SCRIPT).toString('base64').match(BASE64_LINE) ?? [];
  const print = `printf %s ${pieces.map((piece) => `'${piece}'`).join(' \\\n ')}`;
  return `  eval "$(${print} | sh -c 'base64 -d || base64 --decode' 2>/dev/null)" ${number}\n`;
}

export function hasNoTerminal(output: string): boolean {
  return output.includes(NO_TERMINAL_SIGN);
}

export function isPosixShell(output: string): boolean {
  return output.includes(POSIX_SHELL_SIGN);
}

/** Whether the shell took the hooks: it has then announced a command already, the one that installed them. */
export function hasHooks(output: string): boolean {
  return output.includes(OSC_PREEXEC_PREFIX);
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
