# The hooks of fish. They report as those of bash and zsh do, and answer the same questions by keys of their own.

set -g __korvash_lines 0

function __korvash_preexec --on-event fish_preexec
  set __korvash_lines (math $__korvash_lines + 1)
  printf "\e]1337;korvash_preexec;s=%s;n=%s\a" $__korvash_shell $__korvash_lines
end

# Right behind a command, since fish marks a missing line end before it prompts. Behind "exit" no prompt follows.
function __korvash_postexec --on-event fish_postexec
  printf "\e]1337;korvash_end;s=%s;n=%s\a" $__korvash_shell $__korvash_lines
end

function __korvash_precmd --on-event fish_prompt
  __korvash_report $status
end

function __korvash_report
  if test "$PWD:$HOME" != "$__korvash_at"
    set -g __korvash_at "$PWD:$HOME"
    set -g __korvash_dirs "cwd_b64="(__korvash_encode $PWD)";home_b64="(__korvash_encode $HOME)
  end
  printf "\e]1337;korvash_precmd;ec=%s;s=%s;n=%s;l=fish;%s\a" \
    $argv $__korvash_shell $__korvash_lines $__korvash_dirs
end

function __korvash_encode
  printf %s "$argv" | command base64 | string join ""
end

# Answers whether somebody has begun the line, which stays as it is, and fails then.
function __korvash_ask
  set -l line (commandline)
  # What the terminal has answered to a program that did not read it may stand there, such as "[?1;2c".
  string match -qr '^(\s|\[?\??\d+(;\d+)*[cR])*$' -- "$line"
  set -l is_begun $status
  printf "\e]1337;korvash_line;s=%s;n=%s;h=%s\a" $__korvash_shell $__korvash_lines $is_begun
  return $is_begun
end

# The command follows the key, up to a null character. Only an empty line takes it. One that fish cannot read would stay on
# the line. Behind a blank no abbreviation takes the place of its last word.
function __korvash_begin
  read -lz text
  __korvash_ask; or return
  set text (printf %b $text | string collect -N)
  commandline -r -- "$text "
  commandline --is-valid; or commandline -r -- " eval "(string escape -- $text)
  commandline -f execute
end

for mode in default insert
  bind -M $mode \e\[57470u __korvash_ask
  bind -M $mode \e\[57471u __korvash_begin
end
