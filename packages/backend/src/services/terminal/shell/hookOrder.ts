// The hook that reports a command's end must run before the user's own, locally and over SSH alike. No text here
// holds a single quote.

/** How bash calls the hook; a trace of it would stand in every command's output. */
function callBashHook(turn: string): string {
  return `{ __korvash_precmd ${turn}&&:;} 2>/dev/null`;
}

const FIRST_TURN = '1';
/** What the user's own commands do to the order at the first prompt, as hook libraries do, is put right after them. */
const LAST_CALL = `\n${callBashHook('0')}`;

/** Brings the hook into PROMPT_COMMAND, which a nested shell must not inherit without the function. */
export const BASH_REGISTRATION = `__korvash_turn=${FIRST_TURN}
PROMPT_COMMAND="${callBashHook(FIRST_TURN)}\${PROMPT_COMMAND:+;$PROMPT_COMMAND}${LAST_CALL}"
export -n PROMPT_COMMAND`;

/**
 * For bash's hook. Start files that are read again and prompts that keep the old prompt command in a variable or a
 * function call the hook behind commands of their own, whose status it then finds. So it takes a new number at each
 * prompt: only the call with this number at the very front knows the status. Another one reports none in `status` and
 * goes back to the front, or keeps quiet when the one in front has reported. Without a number it is the prompt itself
 * that calls, to which bash gives the true status.
 */
export const BASH_STAY_FIRST = `if [[ -n \${1-} ]];then
local front="${callBashHook('$__korvash_turn')}" last="${LAST_CALL}" rest=\${PROMPT_COMMAND-}
rest=\${rest/"$last"}
if [[ $rest = "$front"* ]];then [[ $1 = "$__korvash_turn" || $1 = 0 ]]||return $ec
rest=\${rest#"$front"}
else status=;rest=\${rest:+;\${rest//__korvash_precmd/:}};fi
__korvash_turn=$((__korvash_turn+1))
PROMPT_COMMAND="${callBashHook('$__korvash_turn')}$rest";export -n PROMPT_COMMAND
[[ $1 != 0 ]]||return $ec
fi`;

/** zsh calls a function named `precmd` before all hooks, so that one becomes a hook behind ours. */
export const ZSH_STAY_FIRST =
  'if typeset -f precmd >/dev/null;then functions[__korvash_user_precmd]=$functions[precmd];unset -f precmd;fi';
