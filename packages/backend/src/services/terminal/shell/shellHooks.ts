import {
  LINE_KEYS,
  OSC_LINE_PREFIX,
  OSC_PRECMD_PREFIX,
  OSC_PREEXEC_PREFIX,
} from './shellIntegrationMarkers.ts';

// What bash and zsh run so that they report each command, in tabs of this machine and over SSH alike. No text here holds
// a single quote, and plain shells can read all of it.

const PREEXEC = marker(`${OSC_PREEXEC_PREFIX};s=$__korvash_shell;n=%s`);
const PRECMD = marker(`${OSC_PRECMD_PREFIX};ec=%s;s=$__korvash_shell;n=%s;k=$__korvash_keys;%s`);
const LINE = marker(`${OSC_LINE_PREFIX};s=$__korvash_shell;n=%s`);

/** As a `printf` format, which keeps the texts readable. */
function marker(text: string): string {
  return `${text.replace('\x1b', '\\033')}\\007`;
}

/** How bash calls the hook; a trace of it would stand in every command's output. */
function callBashHook(turn: string): string {
  return `{ __korvash_precmd ${turn}&&:;} 2>/dev/null`;
}

const FIRST_TURN = '1';
/** What the user's own commands do to the order at the first prompt, as hook libraries do, is put right after them. */
const LAST_CALL = `\n${callBashHook('0')}`;
/**
 * A plain assignment to PROMPT_COMMAND, as in start files that are read again, leaves its other elements alone. Bash 5.1
 * runs them all, each with the true status.
 */
const SPARE_TURN = 'spare';
const SPARE_ELEMENT = 99;

/**
 * For bash's hook. Start files that are read again and prompts that keep the old prompt command in a variable or a
 * function call the hook behind commands of their own, whose status it then finds. So it takes a new number at each
 * prompt: only the call with this number at the very front knows the status. Another one reports none in `status` and
 * goes back to the front, or keeps quiet when the one in front has reported. Without a number it is the prompt itself
 * that calls, to which bash gives the true status.
 */
const BASH_STAY_FIRST = `if [[ -n \${1-} ]];then
local front="${callBashHook('$__korvash_turn')}" last="${LAST_CALL}" rest=\${PROMPT_COMMAND-}
rest=\${rest/"$last"}
if [[ $rest = "$front"* ]];then [[ $1 = "$__korvash_turn" || $1 = 0 ]]||return $ec
rest=\${rest#"$front"}
else [[ $1 = ${SPARE_TURN} ]]||status=;rest=\${rest:+;\${rest//__korvash_precmd/:}};fi
__korvash_turn=$((__korvash_turn+1))
PROMPT_COMMAND="${callBashHook('$__korvash_turn')}$rest";export -n PROMPT_COMMAND
[[ $1 != 0 ]]||return $ec
fi`;

/**
 * The functions of both shells. Every report names the shell by a number that no other one has, also in a container where
 * process ids come again, and says how many lines it has run, so that the report belongs to one of them.
 * Bash before 4.4 announces no commands; there each prompt counts as a line.
 *
 * `__korvash_line` is what the first two line keys do: they leave an empty line in insert mode and say so. The second one
 * goes before a command of the system, for which zsh asks nothing that it would not ask in a script. What they take off
 * the line is kept until the next prompt, for the third one. Each prompt tells whether there are line keys: a bash may have
 * been built without them, or edit no lines.
 *
 * Encoding a directory starts several programs, so it happens only when the directory has changed. In bash the hook
 * stands left of `&&` so that the status which it hands on to the user's own prompt command neither fires an ERR trap nor
 * ends a shell with `set -e`. zsh calls a function named `precmd` before all hooks, so that one becomes a hook behind ours.
 */
export const HOOK_FUNCTIONS = `__korvash_keys=1 __korvash_lines=\${__korvash_lines-0} __korvash_shell=\${__korvash_shell-$$$RANDOM}
__korvash_encode(){ __korvash_b64=$(builtin printf %s "$1"|command base64);__korvash_b64=\${__korvash_b64//[[:space:]]/};}
__korvash_report(){ if [ "$PWD:$HOME" != "\${__korvash_at-}" ];then __korvash_at=$PWD:$HOME
__korvash_encode "$PWD";__korvash_dirs=cwd_b64=$__korvash_b64
[ "$HOME" = "$PWD" ]||__korvash_encode "$HOME";__korvash_dirs+=";home_b64=$__korvash_b64";fi
builtin printf "${PRECMD}" "$1" "$__korvash_lines" "$__korvash_dirs";}
__korvash_take(){ __korvash_recall;[ -z "\${1//[[:space:]]/}" ]||__korvash_text+=$1
[ -z "$__korvash_text" ]||__korvash_taken=$__korvash_lines:$__korvash_text;}
__korvash_recall(){ __korvash_text=;case "\${__korvash_taken-}" in $((__korvash_lines-1)):*|$__korvash_lines:*)
__korvash_text=\${__korvash_taken#*:};;esac;__korvash_taken=;}
if [ "\${ZSH_VERSION-}" ];then
__korvash_preexec(){ { builtin printf "${PREEXEC}" $((__korvash_lines+=1));} 2>/dev/null;}
__korvash_precmd(){ { __korvash_report $?;eval "\${__korvash_options-}";__korvash_options=;__korvash_first;} 2>/dev/null;}
__korvash_first(){ if typeset -f precmd >/dev/null;then functions[__korvash_user_precmd]=$functions[precmd];unset -f precmd;fi;}
__korvash_line(){ __korvash_take "$BUFFER";BUFFER=;zle -K main
if [ "$KEYS" = "\${KEYS%l}l" ];then
for __korvash_option in correct correct_all no_rm_star_silent;do if [[ -o $__korvash_option ]];then
__korvash_options+="setopt $__korvash_option;";unsetopt $__korvash_option;fi;done;fi
builtin printf "${LINE}" $__korvash_lines;}
__korvash_give_back(){ __korvash_recall;BUFFER=$__korvash_text$BUFFER;CURSOR=99999;}
else
__korvash_precmd(){ local ec=$?;local status=$ec
${BASH_STAY_FIRST}
[ $((BASH_VERSINFO*100+BASH_VERSINFO[1])) -gt 403 ]||__korvash_lines=$((__korvash_lines+1))
__korvash_keys=0;[[ ! -o emacs && ! -o vi ]]||__korvash_keys=$__korvash_bound
__korvash_report "$status";return $ec;}
__korvash_line(){ __korvash_take "\${READLINE_LINE-}";READLINE_LINE= READLINE_POINT=0;builtin printf "${LINE}" $__korvash_lines;}
__korvash_give_back(){ __korvash_recall;READLINE_LINE=$__korvash_text$READLINE_LINE READLINE_POINT=99999;}
fi`;

const [ASK_KEY, BEGIN_KEY, GIVE_BACK_KEY] = Object.values(LINE_KEYS).map((key) => key.replace('\x1b', '\\e'));
/** Old versions of bash run a function only for a short sequence of keys. */
const [SHORT_KEY, SHORT_GIVE_BACK_KEY] = ['\\C-x\\C-_', '\\C-x\\C-]'];

/**
 * Puts the functions to work. Where an administrator has locked PROMPT_COMMAND, to log commands, the prompt calls the
 * hook, past its own text, which is drawn more than once. A nested shell must not inherit a call without the function.
 */
export const HOOK_REGISTRATION = `if [ "\${ZSH_VERSION-}" ];then
eval "preexec_functions+=(__korvash_preexec);precmd_functions=(__korvash_precmd __korvash_user_precmd \\\${precmd_functions-})"
__korvash_first
zle -N _korvash_line __korvash_line;zle -N _korvash_give_back __korvash_give_back
for __korvash_map in emacs viins vicmd main;do
bindkey -M $__korvash_map "${ASK_KEY}" _korvash_line "${BEGIN_KEY}" _korvash_line "${GIVE_BACK_KEY}" _korvash_give_back;done
else
PS0="\${PS0-}${PREEXEC.replace('%s', '\\$((__korvash_lines+=1))')}"
if (PROMPT_COMMAND=)2>/dev/null;then __korvash_turn=${FIRST_TURN}
PROMPT_COMMAND="${callBashHook(FIRST_TURN)}\${PROMPT_COMMAND:+;$PROMPT_COMMAND}${LAST_CALL}"
PROMPT_COMMAND[${SPARE_ELEMENT}]="${callBashHook(SPARE_TURN)}"
export -n PROMPT_COMMAND
else PS1="\\$(__korvash_precmd >/dev/tty)\${PS1-}" __korvash_at=;fi
__korvash_bound=1
for __korvash_map in emacs vi-insert;do
builtin bind -m $__korvash_map -x "\\"${SHORT_KEY}\\":{ __korvash_line;} 2>/dev/null"||__korvash_bound=0
builtin bind -m $__korvash_map -x "\\"${SHORT_GIVE_BACK_KEY}\\":{ __korvash_give_back;} 2>/dev/null"
builtin bind -m $__korvash_map "\\"${GIVE_BACK_KEY}\\":\\"${SHORT_GIVE_BACK_KEY}\\""
builtin bind -m $__korvash_map "\\"${ASK_KEY}\\":\\"${SHORT_KEY}\\"";builtin bind -m $__korvash_map "\\"${BEGIN_KEY}\\":\\"${SHORT_KEY}\\"";done
builtin bind -m vi-command "\\"${ASK_KEY}\\":\\"i${SHORT_KEY}\\"";builtin bind -m vi-command "\\"${BEGIN_KEY}\\":\\"i${SHORT_KEY}\\""
builtin bind -m vi-command "\\"${GIVE_BACK_KEY}\\":\\"i${SHORT_GIVE_BACK_KEY}\\""
fi 2>/dev/null`;
