// The hook that reports a command's end must run before the user's own, locally and over SSH alike. No text here
// holds a single quote.

/** How bash calls the hook; a trace of it would stand in every command's output. */
export const BASH_HOOK_CALL = '{ __korvash_precmd&&:;} 2>/dev/null';

/**
 * For bash's hook. A start file that is read again puts its own commands in front, and the status that the hook finds
 * is theirs. It then reports none in `status`, and goes back to the front. Some prompts move the old prompt command
 * into a function of their own, which `caller` tells; from there the hook keeps quiet once it stands in front again.
 */
export const BASH_STAY_FIRST = `case \${PROMPT_COMMAND-} in "${BASH_HOOK_CALL}"*)caller 0 >/dev/null&&return $ec;;
*)if [[ \${PROMPT_COMMAND-} = *__korvash_precmd* ]]||caller 0 >/dev/null;then status=
PROMPT_COMMAND="${BASH_HOOK_CALL};\${PROMPT_COMMAND//__korvash_precmd/:}";export -n PROMPT_COMMAND;fi;;esac`;

/** zsh calls a function named `precmd` before all hooks, so that one becomes a hook behind ours. */
export const ZSH_STAY_FIRST =
  'if typeset -f precmd >/dev/null;then functions[__korvash_user_precmd]=$functions[precmd];unset -f precmd;fi';
