# The hooks of fish. They report as those of bash and zsh do, and answer the same questions by keys of their own.

set -g __korvash_shell $fish_pid(random 1000 32767)
set -g __korvash_lines 0
# What is kept of a line that somebody has begun, and where its cursor was.
set -g __korvash_text
set -g __korvash_text_point 0

function __korvash_preexec --on-event fish_preexec
  set __korvash_lines (math $__korvash_lines + 1)
  printf "\e]1337;korvash_preexec;s=%s;n=%s\a" $__korvash_shell $__korvash_lines
end

# Right behind a command, since fish marks a missing line end before it prompts.
function __korvash_postexec --on-event fish_postexec
  __korvash_report $status
  set -g __korvash_reported
  test -z "$__korvash_text"; or __korvash_hold_lines
end

# Lines that run nothing have a prompt, too.
function __korvash_precmd --on-event fish_prompt
  set -l code $status
  set -q __korvash_reported; or __korvash_report $code
  set -e __korvash_reported
end

function __korvash_report
  if test "$PWD:$HOME" != "$__korvash_at"
    set -g __korvash_at "$PWD:$HOME"
    set -g __korvash_dirs "cwd_b64="(__korvash_encode $PWD)";home_b64="(__korvash_encode $HOME)
  end
  printf "\e]1337;korvash_precmd;ec=%s;s=%s;n=%s;l=fish;h=%s;%s\a" \
    $argv $__korvash_shell $__korvash_lines (__korvash_holds) $__korvash_dirs
end

function __korvash_encode
  printf %s "$argv" | command base64 | string join ""
end

function __korvash_holds
  string length -q -- "$__korvash_text"; and echo 1; or echo 0
end

# Reads what stands on the command line, and where its cursor is. Its lines are joined here, since a command substitution
# would drop the line end at the end.
function __korvash_read_line
  set -l lines (commandline)
  set -g __korvash_line "$lines[1]"
  for line in $lines[2..-1]
    set __korvash_line "$__korvash_line"\n"$line"
  end
  set -g __korvash_point (commandline -C)
end

# Puts the kept line there again, and what has been read at its cursor.
function __korvash_join
  commandline -r -- "$__korvash_text"
  commandline -C $__korvash_text_point
  commandline -i -- "$__korvash_line"
  commandline -C (math $__korvash_text_point + $__korvash_point)
end

# Takes a line that somebody has begun off the command line, and keeps it.
function __korvash_ask
  __korvash_read_line
  if string match -qr "\S" -- $__korvash_line
    if set -q __korvash_stands_alone
      set __korvash_text "$__korvash_text"\n
      set __korvash_text_point (string length -- $__korvash_text)
    end
    __korvash_join
    __korvash_read_line
    set __korvash_text $__korvash_line
    set __korvash_text_point $__korvash_point
  end
  set -e __korvash_stands_alone
  commandline -r ""
  __korvash_accept_lines
  printf "\e]1337;korvash_line;s=%s;n=%s;h=%s\a" $__korvash_shell $__korvash_lines (__korvash_holds)
  commandline -f repaint
end

# The command follows the key, up to a null character. One that fish cannot read would stay on the line. Behind a blank no
# abbreviation takes the place of its last word.
function __korvash_begin
  __korvash_ask
  read -lz text
  set text (printf %b $text | string collect -N)
  commandline -r -- "$text "
  commandline --is-valid; or commandline -r -- " eval "(string escape -- $text)
  commandline -f execute
end

# Puts it back around what has been typed since, where Enter has only broken the line. Whoever has typed while a command ran
# for longer has seen that their line is away, and means a new one: it stands alone, and the kept one comes back behind it.
function __korvash_give_back
  __korvash_read_line
  set __korvash_line (printf %s $__korvash_line | string collect)
  set -l length (string length -- "$__korvash_line")
  test $__korvash_point -le $length; or set __korvash_point $length
  if string length -q -- "$__korvash_text"; and string match -qr "\S" -- $__korvash_line; and test "$CMD_DURATION" -gt 1000
    commandline -r -- $__korvash_line
    commandline -C $__korvash_point
    set -g __korvash_stands_alone
  else
    __korvash_join
    set __korvash_text
    set __korvash_text_point 0
    set -e __korvash_stands_alone
  end
  __korvash_accept_lines
  printf "\e]1337;korvash_back;s=%s;n=%s\a" $__korvash_shell $__korvash_lines
end

# Before the prompt behind the next command: a second half must not run alone. An Enter that somebody has bound otherwise
# is left alone.
function __korvash_hold_lines
  for mode in default insert
    for key in \r \n
      bind --user -M $mode $key >/dev/null 2>&1; or bind -M $mode $key __korvash_break_line
    end
  end
end

function __korvash_break_line
  commandline -i \n
end

function __korvash_accept_lines
  for mode in default insert
    for key in \r \n
      string match -q "*__korvash_break_line" (bind --user -M $mode $key 2>/dev/null); and bind -e -M $mode $key
    end
  end
end

for mode in default insert
  bind -M $mode \e\[57470u __korvash_ask
  bind -M $mode \e\[57471u __korvash_begin
  bind -M $mode \e\[57472u __korvash_give_back
end
