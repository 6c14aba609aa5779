import {
  KORVASH_READY_MARKER,
  OSC_PRECMD_PREFIX,
  OSC_PREEXEC_PREFIX,
} from '../../terminal/shell/shellIntegrationMarkers.ts';

const PREEXEC_FORMAT = `${OSC_PREEXEC_PREFIX}\\007`.replace('\x1b', '\\033');
const PRECMD_FORMAT = `${OSC_PRECMD_PREFIX};ec=%s;%s\\007`.replace('\x1b', '\\033');

/**
 * What bash, zsh and plain shells run once; a second run changes nothing. It holds no single quotes, and every byte
 * counts twice against the line limit below.
 *
 * Small machines lack the locale that the session asks for, and without any in UTF-8 a shell garbles typed letters.
 * Encoding a directory starts several programs, so it happens only when the directory has changed. In bash the hook
 * stands left of `&&` so that the status which it hands on to the user's own prompt command neither fires an ERR
 * trap nor ends a shell with `set -e`, and a nested shell must not inherit its name without the function. Where an
 * administrator has locked the prompt command, to log what is typed, the prompt calls the hook. Where bash keeps lines
 * with leading blanks in its history, the line that brought the hooks is taken out again.
 */
const HOOKS = `[ "$(locale charmap 2>/dev/null)" = UTF-8 ]||export LC_ALL=C.UTF-8 LANG=C.UTF-8
if [ "\${ZSH_VERSION-}\${BASH_VERSION-}" ]&&[ -z "\${__korvash_at+x}" ];then
__korvash_at=
__korvash_b64(){ printf %s "$1"|command base64|command tr -d "\\r\\n";}
__korvash_preexec(){ printf "${PREEXEC_FORMAT}";}
__korvash_precmd(){ local ec=$?
if [ "$PWD:$HOME" != "$__korvash_at" ];then __korvash_at=$PWD:$HOME
__korvash_dirs="cwd_b64=$(__korvash_b64 "$PWD");home_b64=$(__korvash_b64 "$HOME")";fi
printf "${PRECMD_FORMAT}" "$ec" "$__korvash_dirs"
return $ec;}
if [ "\${ZSH_VERSION-}" ];then autoload -Uz add-zsh-hook
add-zsh-hook preexec __korvash_preexec
add-zsh-hook precmd __korvash_precmd
else PS0="\${PS0-}${PREEXEC_FORMAT}"
if (PROMPT_COMMAND=)2>/dev/null;then
PROMPT_COMMAND="__korvash_precmd&&:\${PROMPT_COMMAND:+;$PROMPT_COMMAND}"
export -n PROMPT_COMMAND
else PS1="\\\\[\\$(__korvash_precmd)\\\\]$PS1";fi
__korvash_tidy(){ set -- $(HISTTIMEFORMAT= history 1);case "$*" in *base64*--decode*)history -d $1;;esac;}
__korvash_tidy
fi
__korvash_preexec
fi`;

/**
 * fish cannot parse the hooks, yet it must report that it is ready. It is told from all others by a builtin that only
 * it has, and which no other shell goes looking for among programs.
 */
const HOOK_SCRIPT = `builtin string length -q a 2>/dev/null||eval '${HOOKS}'
printf '\\n%s\\n' ${KORVASH_READY_MARKER}`;

/**
 * The line that brings the hooks into a running Unix shell. It travels in base64, so that its echo never contains
 * the ready marker. It must stay below 4095 bytes, all that a terminal takes in one line.
 */
export function buildHookLine(): string {
  const print = `printf '%s' '${Buffer.from(HOOK_SCRIPT).toString('base64')}'`;
  return `  eval "$(${print} | base64 -d 2>/dev/null || ${print} | base64 --decode 2>/dev/null)"\n`;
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

/** Asks such a shell for the ready marker alone; the line must not contain the marker itself. */
export const PLAIN_READY_LINE = `  printf '\\n__%s__\\n' ${KORVASH_READY_MARKER.replaceAll('__', '')}\n`;
