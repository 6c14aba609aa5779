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
    __korvash_holds=0
    ! __korvash_keeps_line || { __korvash_holds=1; __korvash_hold_lines; }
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

# Takes the line away and leaves vi's command mode.
__korvash_ask() {
  __korvash_change_line __korvash_take
  zle -K main
  __korvash_answer
}

# Plugins show a suggestion behind the line, which belongs to the one that stood there.
__korvash_change_line() {
  __korvash_before=$LBUFFER __korvash_behind=$RBUFFER
  $1
  LBUFFER=$__korvash_before RBUFFER=$__korvash_behind POSTDISPLAY=
  region_highlight=()
}

# What follows a begun line key, up to a tilde: a comma if the command can run as it stands, and the command.
__korvash_begin() {
  local text
  __korvash_ask
  IFS= read -r -d '~' text </dev/tty
  BUFFER=${(g::)${text#*[,;]}}
  # The line is read as a script would be, and asks nothing.
  __korvash_set interactive_comments
  __korvash_unset correct correct_all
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

__korvash_unset() {
  local option
  for option; do
    [[ ! -o $option ]] || { unsetopt $option; __korvash_options+="setopt $option;"; }
  done
}

__korvash_give_back() {
  __korvash_change_line __korvash_join
  __korvash_accept_lines
  __korvash_tell_back
  # Plugins colour the line behind each widget of zsh's own.
  zle redisplay
}

# While the first half of a line is kept, its second half must not run alone. So until the tab has it given back, behind all
# that was typed before, Enter only breaks the line. An Enter that somebody has bound otherwise is left alone.
__korvash_hold_lines() {
  local key
  for key in '^M' '^J'; do
    case $(bindkey $key) in
      # An interrupt may end the question.
      '' | *' accept-line')
        bindkey $key self-insert-unmeta
        __korvash_held+=($key)
        ;;
    esac
  done
}

__korvash_accept_lines() {
  local key
  for key in $__korvash_held; do bindkey $key accept-line; done
  __korvash_held=()
}

__korvash_register() {
  __korvash_options= __korvash_silenced= __korvash_held=()
  preexec_functions+=(__korvash_preexec)
  precmd_functions=(__korvash_precmd __korvash_user_precmd ${precmd_functions-})
  __korvash_stay_in_front
  zle -N _korvash_ask __korvash_ask
  zle -N _korvash_begin __korvash_begin
  zle -N _korvash_give_back __korvash_give_back
  local map
  for map in emacs viins vicmd main; do
    bindkey -M $map '\e[5747h' _korvash_ask '\e[5747l' _korvash_begin '\e[5747r' _korvash_give_back
  done
}
