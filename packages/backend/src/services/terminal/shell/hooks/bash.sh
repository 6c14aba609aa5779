# The hooks of bash.

# What follows a begun line key, up to a tilde: where the prompt ends, a comma if the command can run as it stands, and the
# command. Before 4.4 only the text that starts a group can tell that the command begins.
__korvash_begin() {
  local column text
  IFS= builtin read -rs -t 10 -d '~' text
  __korvash_ask
  __korvash_bind_enter '""'
  [[ -z ${READLINE_LINE-} ]] || return 0
  __korvash_bind_enter accept-line
  column=${text%%[,;]*}
  [[ $text != "$column",* ]] || ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] < 404)) || column=
  builtin printf -v text %b "${text#*[,;]}"
  READLINE_LINE=$text
  if [[ -n $column ]]; then
    # Bash would run lines one by one, those behind a syntax error or an interrupt too. The terminal and the history show
    # them in place of the line that starts the group.
    READLINE_LINE=" 'eval' \"\$__korvash_group\""
    __korvash_histcontrol=${HISTCONTROL-}
    # It may be locked. A subshell to find out would have bash before 5.1 take the terminal of its line editor for the usual one.
    builtin printf -v HISTCONTROL ignorespace
    __korvash_command=${text#$'{\n'}
    __korvash_command=${__korvash_command%$'\n}'}
    # After Ctrl-C bash 3 would go on with the next command, but not in a loop.
    if ((BASH_VERSINFO[0] < 4)); then
      __korvash_whole=$text
      text="for _ in 1; do 'eval' \"\$__korvash_whole\"; done"
    fi
    __korvash_group="{ __korvash_remember \$?&&:;} 2>/dev/null"$'\n'$text
    local rows=$(((column + ${#READLINE_LINE}) / ${COLUMNS:-80} + 1))
    text=$'\e['"${rows}A"$'\e['"$((column + 1))G"$'\e[J'${__korvash_command//[^[:print:][:space:]]/}$'\n'
    __korvash_shown=([__korvash_lines]=$text)
  fi
  READLINE_POINT=$((4 * ${#READLINE_LINE}))
  ((BASH_VERSINFO[0] > 3)) || __korvash_write_line
}

# What follows the command: a line that somebody has begun stays.
__korvash_bind_enter() {
  local map
  for map in emacs vi-insert vi-command; do builtin bind -m $map "\"\C-x\C-a\":$1"; done
}

__korvash_write_line() {
  local map text=${READLINE_LINE//\\/\\\\}
  for map in emacs vi-insert; do builtin bind -m $map "\"\C-x\C-t\":\"${text//\"/\\\"}\""; done
  unset READLINE_LINE
}

__korvash_remember() {
  ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] > 403)) || __korvash_announce
  # It would also run what stands behind a syntax error.
  ((BASH_VERSINFO[0] > 3)) || "$BASH" -n -c "$__korvash_whole" 2>&1 || __korvash_whole='(exit 2)'
  [[ ${HISTCONTROL-} = "$__korvash_histcontrol" ]] || HISTCONTROL=$__korvash_histcontrol
  builtin history -s "$__korvash_command"
  return "$1"
}

# Before 4.4 nothing else does.
__korvash_announce() {
  builtin printf '%s\033]1337;korvash_preexec;s=%s;n=%s\007' \
    "${__korvash_shown[__korvash_lines]-}" "$__korvash_shell" $((__korvash_lines + 1))
}

__korvash_ask() {
  if __korvash_answer "${READLINE_LINE-}"; then READLINE_LINE= READLINE_POINT=0; fi
}

# Runs before each prompt, and hands the status of the user's command on.
__korvash_precmd() {
  local ec=$?
  __korvash_register_ble
  # Bash prompts past ble.sh for the first time, and where an interrupt has ended a loop.
  [[ -z ${BLE_ATTACHED-} || -z ${1-} || ${#FUNCNAME[@]} = 1 ]] || return $ec
  case ${1-} in
    '') ;;
    front | spare) __korvash_knows_status "$1" || return $ec ;;
    *) __korvash_stay_in_front "$1" || return $ec ;;
  esac
  __korvash_keys=0
  if [[ -n ${BLE_ATTACHED-} ]]; then
    PS0=${PS0/"$__korvash_announcement"/}
    __korvash_keys=$__korvash_ble_keys
  else
    # Bash before 4.4 announces no commands; there each prompt counts as a line.
    ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] > 403 || BASH_SUBSHELL)) || __korvash_lines=$((__korvash_lines + 1))
    [[ -n $__korvash_bound ]] || __korvash_bind_keys 2>/dev/null
    [[ ! -o emacs && ! -o vi ]] || __korvash_keys=$__korvash_bound
    [[ ${PS0-} = *"$__korvash_announcement"* ]] || PS0=${PS0-}$__korvash_announcement
  fi
  # A program whose connection was cut may have left pastes marked, which only newer versions set right.
  ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] > 500)) || builtin printf '\033[?2004l'
  __korvash_report $ec
  return $ec
}

# From 5.1 on there are several prompt commands, and each of them finds the true status. The call at the very front of the
# first one reports before others print anything. Where something has come before it, as when start files are read again,
# the last one reports.
__korvash_knows_status() {
  if [[ $1 = front ]]; then
    [[ $PROMPT_COMMAND = "$__korvash_front"* && $__korvash_reported != "$__korvash_lines" ]] || return 1
    __korvash_reported=$__korvash_lines
  else
    local reported=$__korvash_reported
    __korvash_reported=
    [[ $reported != "$__korvash_lines" ]]
  fi
}

# The prompt calls the hook, past its own text, which is drawn more than once, and in a subshell, which binds no keys and
# counts no lines. A nested shell may inherit the prompt, but has neither the hook nor a number, and so leaves the call out.
__korvash_report_by_prompt() {
  [[ ${PS1-} != *__korvash_precmd* ]] || return 0
  [[ -n $__korvash_bound ]] || __korvash_bind_keys
  local count=
  ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] > 403)) || count='${__korvash_shell:$((__korvash_lines += 1)):0}'
  PS1='${__korvash_shell:+'$count'$(__korvash_precmd >/dev/tty)}'${PS1-} __korvash_at=
}

# Before 5.1 there is one, in which only what stands at the very front finds the true status. So the call takes a new number
# at each prompt: one with another number keeps quiet when the one in front has reported. Whoever else wants that place has
# it: the prompt finds the true status, too.
__korvash_stay_in_front() {
  local front="{ __korvash_precmd $__korvash_turn&&:;} 2>/dev/null" rest=${PROMPT_COMMAND-}
  rest=${rest/"$__korvash_last_call"/}
  if [[ $rest = "$front"* ]]; then
    [[ $1 = "$__korvash_turn" || $1 = 0 ]] || return 1
    rest=${rest#"$front"}
  else
    PROMPT_COMMAND=${rest//__korvash_precmd/:}$'\n{ __korvash_report_by_prompt;} 2>/dev/null'
    __korvash_report_by_prompt
    return 1
  fi
  __korvash_turn=$((__korvash_turn + 1))
  PROMPT_COMMAND="{ __korvash_precmd $__korvash_turn&&:;} 2>/dev/null$rest"
  export -n PROMPT_COMMAND
  [[ $1 != 0 ]]
}

# While ble.sh is attached, it edits the line in place of bash, and runs the hooks of bash in another order. It has hooks of
# its own. Those behind a command run before it shows marks for the exit code and a missing line end. Start files may attach
# it, and so show a prompt, before they have ended; others load it later.
__korvash_register_ble() {
  [[ -n ${BLE_VERSION-} && -z ${__korvash_ble_keys-} ]] && declare -F ble-attach >/dev/null || return 0
  if __korvash_knows_ble; then
    __korvash_ble_keys=1
    __korvash_bind_ble_keys
  elif [[ -n ${__korvash_announcement-} ]]; then
    __korvash_ble_keys=0
  else
    # A command that is typed now would come too early.
    return 0
  fi
  blehook PREEXEC!=__korvash_ble_preexec POSTEXEC!=__korvash_ble_postexec PRECMD!=__korvash_ble_precmd \
    unload!=__korvash_ble_unload
}

# It may come back, with everything as new.
__korvash_ble_unload() { __korvash_ble_keys=; }

# To take a command past its editor needs more than ble.sh documents, which other versions may lack.
__korvash_knows_ble() {
  [[ -n $(__korvash_ble_hook) && $(declare -f ble-edit/exec:gexec/.setup) = *'$_ble_edit_exec_BASH_COMMAND_eval'* ]] &&
    declare -F ble/function#{getdef,evaldef} ble-edit/content/reset ble-edit/exec/register \
      ble/textarea#render ble/history/add ble/widget/.newline >/dev/null
}

# What it runs for each byte from the terminal has had two names.
__korvash_ble_hook() { declare -F _ble_decode_hook || declare -F ble-decode/.hook; }

__korvash_bind_ble_keys() {
  local def map
  ble/function#getdef "$(__korvash_ble_hook)"
  ble/function#evaldef "${def/'{'/'{ __korvash_ble_take_byte "$1";'}"
  ble/function#evaldef 'ble/widget/korvash_begin() { __korvash_ble_begin;}'
  ble-bind -k 'ESC [ 5 7 4 7 h' korvash_ask
  ble-bind -k 'ESC [ 5 7 4 7 l' korvash_begin
  for map in emacs vi_imap vi_nmap; do
    ble-bind -m $map -x korvash_ask __korvash_ask
    ble-bind -m $map -f korvash_begin korvash_begin
  done
}

# Runs for each byte that ble.sh takes from the terminal, before it looks at it.
__korvash_ble_take_byte() {
  __korvash_bytes="${__korvash_bytes:$((${#__korvash_bytes} > 20 ? -20 : 0))} $1"
  case $__korvash_bytes in
    *' 27 91 53 55 52 55 108' | *' 155 91 53 55 52 55 108' | *' 188 91 53 55 52 55 108') ;;
    *) return 0 ;;
  esac
  IFS= builtin read -rs -t 10 -d '~' __korvash_sent || __korvash_sent=
}

# ble.sh draws and colours a line letter by letter, so the command only stands where the line was, as in plain bash.
__korvash_ble_begin() {
  [[ -n $__korvash_sent ]] || return 0
  local READLINE_LINE=$_ble_edit_str
  __korvash_ask >/dev/tty
  [[ -z $READLINE_LINE ]] || return 0
  ble-edit/content/reset ''
  builtin printf -v __korvash_whole %b "${__korvash_sent#*[,;]}"
  __korvash_given=$__korvash_whole
  if [[ ${__korvash_sent%%,*} = *\;* ]]; then
    __korvash_given=${__korvash_given#$'{\n'}
    __korvash_given=${__korvash_given%$'\n}'}
  fi
  ble/textarea#render leave
  __korvash_shown=([__korvash_lines]=$'\e[A\e['"$((_ble_canvas_x + 1))G"$'\e[J'${__korvash_given//[^[:print:][:space:]]/}$'\n')
  ble-edit/exec/register "$__korvash_given"
  ble/history/add "$__korvash_given"
  ble/widget/.newline
}

__korvash_ble_preexec() {
  # After Ctrl-C bash would go on with the next command, but not in a loop.
  [[ $1 != "${__korvash_given-}" ]] || _ble_edit_exec_BASH_COMMAND_eval=${_ble_edit_exec_BASH_COMMAND_eval%"$1"}\
'for __korvash_once in 1; do builtin eval -- "$__korvash_whole"; done'
  builtin printf '%s\033]1337;korvash_preexec;s=%s;n=%s\007' \
    "${__korvash_shown[__korvash_lines]-}" "$__korvash_shell" $((__korvash_lines += 1))
}

__korvash_ble_postexec() {
  __korvash_precmd
  __korvash_ble_reported=1
}

__korvash_ble_precmd() {
  [[ -n ${__korvash_ble_reported-} ]] || __korvash_precmd
  __korvash_ble_reported=
}

__korvash_register() {
  __korvash_reported= __korvash_bound=
  __korvash_announcement='${__korvash_shown[__korvash_lines]-}\033]1337;korvash_preexec;s=$__korvash_shell;n=$((__korvash_lines+=1))\007'
  PS0=${PS0-}$__korvash_announcement
  # Calls stand left of "&&" so that the status which they hand on neither fires an ERR trap nor ends a shell with "set -e".
  # A trace of them would stand in every command's output.
  # To try it would end the start files of bash 3.
  if [[ $(readonly -p) = *' PROMPT_COMMAND'* ]]; then
    # An administrator has locked it, to log commands.
    __korvash_report_by_prompt
  elif ((BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] > 500)); then
    __korvash_front='{ __korvash_precmd front&&:;} 2>/dev/null'
    PROMPT_COMMAND=$__korvash_front${PROMPT_COMMAND:+;$PROMPT_COMMAND}
    # A plain assignment leaves this one alone.
    PROMPT_COMMAND[99]='{ __korvash_precmd spare&&:;} 2>/dev/null'
  elif [[ -n ${__bp_imported-} ]]; then
    # The most used library of hooks wants the front for itself, and gives its functions the true status.
    precmd_functions+=(__korvash_precmd)
  else
    # What the user's own commands do to the order at the first prompt is put right behind them.
    __korvash_turn=1 __korvash_last_call=$'\n{ __korvash_precmd 0&&:;} 2>/dev/null'
    PROMPT_COMMAND="{ __korvash_precmd 1&&:;} 2>/dev/null${PROMPT_COMMAND:+;$PROMPT_COMMAND}$__korvash_last_call"
  fi
  # A nested shell must not inherit a call without the function.
  export -n PROMPT_COMMAND
}

# Old versions of bash run a function only for a short sequence of keys, so the line keys lead to short ones.
__korvash_bind_keys() {
  local map
  __korvash_bound=1
  for map in emacs vi-insert vi-command; do
    builtin bind -m $map -x '"\C-x\C-_":{ __korvash_ask;} 2>/dev/null' || __korvash_bound=0
    builtin bind -m $map -x '"\C-x\C-^":{ __korvash_begin;} 2>/dev/null'
    builtin bind -m $map '"\e[5747h":"\C-x\C-_"'
    builtin bind -m $map '"\e[5747l":"\C-x\C-^\C-x\C-a"'
    # Before 4.0 a function learns nothing of the line, so that it cannot tell whether one is begun. A macro puts commands
    # there.
    ((BASH_VERSINFO[0] < 4)) || continue
    __korvash_bound=2
    builtin bind -m $map '"\C-x\C-k":kill-whole-line'
    builtin bind -m $map '"\e[5747l":"\C-x\C-k\C-x\C-^\C-x\C-t\C-x\C-a"'
  done
}
