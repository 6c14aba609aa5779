# The hooks of zsh.

__korvash_preexec() {
  {
    __korvash_restore_reading
    builtin printf '\033]1337;korvash_preexec;s=%s;n=%s\007' "$__korvash_shell" $((__korvash_lines += 1))
  } 2>/dev/null
}

__korvash_precmd() {
  {
    local ec=$?
    __korvash_restore_reading
    [[ -z $__korvash_silenced ]] || unsetopt rm_star_silent
    __korvash_silenced=
    __korvash_report $ec
    __korvash_stay_in_front
  } 2>/dev/null
}

# zsh calls a function of that name before all hooks, so it becomes one behind ours.
__korvash_stay_in_front() {
  typeset -f precmd >/dev/null || return 0
  functions[__korvash_user_precmd]=$functions[precmd]
  unset -f precmd
}

# A line that belongs to a longer command is begun, too.
__korvash_ask() {
  if __korvash_answer "$PREBUFFER$BUFFER"; then BUFFER=; fi
}

# What follows a begun line key, up to a tilde: a comma if the command can run as it stands, and the command.
__korvash_begin() {
  local text
  IFS= read -r -d '~' text </dev/tty
  __korvash_ask
  [[ -z $PREBUFFER$BUFFER ]] || return 0
  zle -K main
  # Plugins may show a suggestion behind the line.
  POSTDISPLAY= region_highlight=()
  BUFFER=${(g::)${text#*[,;]}}
  # It is to leave no trace in the history, as in bash.
  [[ $BUFFER != ' '* ]] || __korvash_set hist_ignore_space
  # The line is read as a script would be, and asks nothing.
  __korvash_set interactive_comments no_correct no_correct_all
  [[ -o rm_star_silent ]] || { setopt rm_star_silent; __korvash_silenced=1; }
  ((${#BUFFER} < 1000)) || __korvash_leave_plain
  if [[ ${text%%,*} = *';'* ]]; then
    # zsh would run lines one by one, those behind a syntax error or an interrupt too. What starts the group takes the place
    # of the lines when the line editor has drawn them for the last time.
    __korvash_group="__korvash_remember \$?&&:"$'\n'$BUFFER
    BUFFER=${BUFFER#$'{\n'}
    BUFFER=${BUFFER%$'\n}'}
    __korvash_command=$BUFFER
    __korvash_finish=${widgets[zle-line-finish]-}
    zle -N zle-line-finish __korvash_finish_line
    __korvash_set hist_ignore_space
  fi
  CURSOR=${#BUFFER}
  zle .accept-line
}

__korvash_finish_line() {
  if [[ -n $__korvash_finish ]]; then
    zle -N zle-line-finish "${__korvash_finish#user:}"
    zle zle-line-finish
  else
    zle -D zle-line-finish
  fi
  zle -I
  BUFFER=" 'eval' \"\$__korvash_group\""
}

# Puts the command into the history, in the place of the line that has started it.
__korvash_remember() {
  print -sr -- "$__korvash_command"
  # Otherwise a subshell that ends would write it once more.
  [[ ! -o inc_append_history && ! -o share_history ]] || fc -AI
  return "$1"
}

# Plugins take seconds to colour a long line. By this variable they know how long a line they may colour.
__korvash_leave_plain() {
  if ((${+ZSH_HIGHLIGHT_MAXLENGTH})); then
    __korvash_options+="ZSH_HIGHLIGHT_MAXLENGTH=${(q)ZSH_HIGHLIGHT_MAXLENGTH};"
  else
    __korvash_options+='unset ZSH_HIGHLIGHT_MAXLENGTH;'
  fi
  typeset -g ZSH_HIGHLIGHT_MAXLENGTH=0
}

# Once the line has been read.
__korvash_restore_reading() {
  eval "$__korvash_options"
  __korvash_options=
}

__korvash_set() {
  local option
  for option; do
    [[ -o $option ]] || { setopt $option; __korvash_options+="unsetopt $option;"; }
  done
}

__korvash_register() {
  __korvash_options= __korvash_silenced=
  preexec_functions+=(__korvash_preexec)
  precmd_functions=(__korvash_precmd __korvash_user_precmd ${precmd_functions-})
  __korvash_stay_in_front
  zle -N _korvash_ask __korvash_ask
  zle -N _korvash_begin __korvash_begin
  local map
  for map in emacs viins vicmd main; do
    bindkey -M $map '\e[5747h' _korvash_ask '\e[5747l' _korvash_begin
  done
}
