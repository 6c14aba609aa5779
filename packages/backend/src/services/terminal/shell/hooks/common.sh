# What the hooks of bash and zsh have in common. They report each command to the terminal tab that the shell runs in.

# The number of the shell is for no program that it runs, also after "set -a" in a start file.
typeset +x __korvash_shell
# The lines that it has run. Every report says how many, so that it belongs to one of them.
__korvash_lines=${__korvash_lines-0}
# Whether the shell answers line keys.
__korvash_keys=1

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
  builtin printf '\033]1337;korvash_precmd;ec=%s;s=%s;n=%s;k=%s;%s\007' \
    "$1" "$__korvash_shell" "$__korvash_lines" "$__korvash_keys" "$__korvash_dirs"
}

__korvash_encode() {
  __korvash_b64=$(builtin printf %s "$1" | command base64)
  __korvash_b64=${__korvash_b64//[[:space:]]/}
}

# Answers a line key, by which the tab asks whether somebody has begun this line, or brings a command, which only an empty
# line takes. Fails where the line is begun, which then stays as it is. A spare key may stand on an empty one, or what the
# terminal has answered to a program that did not read it, such as "1;2c".
__korvash_answer() {
  local begun=1
  case ${1//[[:space:]]/} in
    *[!][0-9\;?cR]*) ;;
    '' | *[0-9][cR]) begun=0 ;;
  esac
  builtin printf '\033]1337;korvash_line;s=%s;n=%s;h=%s\007' "$__korvash_shell" "$__korvash_lines" $begun
  return $begun
}
