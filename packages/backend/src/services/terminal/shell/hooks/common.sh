# What the hooks of bash and zsh have in common. They report each command to the terminal tab that the shell runs in.

# No other shell has this number, also in a container, where process ids come again.
__korvash_shell=${__korvash_shell-$$$RANDOM}
# The lines that it has run. Every report says how many, so that it belongs to one of them.
__korvash_lines=${__korvash_lines-0}
# Whether the shell answers line keys, and whether it keeps the beginning of a line.
__korvash_keys=1 __korvash_holds=0
# What is kept of it, up to the cursor and from there on, what stands between that and a line that is begun before it has
# come back, and when it was taken.
__korvash_left= __korvash_right= __korvash_between= __korvash_taken_at=0

# Reports a prompt, with the status of the command before it. Encoding a directory starts programs, so it happens only
# when the directory has changed.
__korvash_report() {
  if [ "$PWD:$HOME" != "${__korvash_at-}" ]; then
    __korvash_at=$PWD:$HOME
    __korvash_encode "$PWD"
    __korvash_dirs=cwd_b64=$__korvash_b64
    [ "$HOME" = "$PWD" ] || __korvash_encode "$HOME"
    __korvash_dirs="$__korvash_dirs;home_b64=$__korvash_b64"
  fi
  builtin printf '\033]1337;korvash_precmd;ec=%s;s=%s;n=%s;k=%s;h=%s;%s\007' \
    "$1" "$__korvash_shell" "$__korvash_lines" "$__korvash_keys" "$__korvash_holds" "$__korvash_dirs"
}

__korvash_encode() {
  __korvash_b64=$(builtin printf %s "$1" | command base64)
  __korvash_b64=${__korvash_b64//[[:space:]]/}
}

# Answers a line key: what the shell reads next stands on an empty line.
__korvash_answer() {
  builtin printf '\033]1337;korvash_line;s=%s;n=%s;h=%s\007' \
    "$__korvash_shell" "$__korvash_lines" "$((${#__korvash_taken} > 0))"
}

# Tells that the kept line stands there again.
__korvash_tell_back() {
  builtin printf '\033]1337;korvash_back;s=%s;n=%s\007' "$__korvash_shell" "$__korvash_lines"
}

# Keeps the line that somebody has begun until the prompt after the next command. __korvash_before and __korvash_behind are
# what stands at both sides of the cursor.
__korvash_take() {
  __korvash_recall
  if [ -n "${__korvash_before//[[:space:]]/}${__korvash_behind//[[:space:]]/}" ]; then
    if [ -n "$__korvash_between" ]; then
      __korvash_left=$__korvash_left$__korvash_right$__korvash_between __korvash_right=
    fi
    __korvash_left=$__korvash_left$__korvash_before __korvash_right=$__korvash_behind$__korvash_right
  fi
  __korvash_before= __korvash_behind= __korvash_between= __korvash_taken_at=$SECONDS
  [ -z "$__korvash_left$__korvash_right" ] || __korvash_taken=$__korvash_lines
}

__korvash_recall() {
  __korvash_keeps_line || __korvash_left= __korvash_right= __korvash_between=
  __korvash_taken=
}

__korvash_keeps_line() {
  case ${__korvash_taken-} in
    "$((__korvash_lines - 1))" | "$__korvash_lines") return 0 ;;
  esac
  return 1
}

# Makes the line whole again: what has been typed since belongs at the cursor of the kept one. Whoever has typed while a
# command ran for longer has seen that their line is away, and means a new one: it stands alone, and the kept one comes back
# behind it.
__korvash_join() {
  __korvash_recall
  # Enter has only broken the line. A spare key may follow.
  while :; do
    case $__korvash_before in
      *$'\n') __korvash_before=${__korvash_before%?} ;;
      *$'\n ') __korvash_before=${__korvash_before%??} ;;
      *) break ;;
    esac
  done
  if [ -n "${__korvash_before//[[:space:]]/}${__korvash_behind//[[:space:]]/}" ] &&
    [ -n "$__korvash_left$__korvash_right" ] && [ $((SECONDS - __korvash_taken_at > 1)) = 1 ]; then
    __korvash_taken=$__korvash_lines
    __korvash_between=$'\n'
  else
    __korvash_before=$__korvash_left$__korvash_before __korvash_behind=$__korvash_behind$__korvash_right
  fi
}
