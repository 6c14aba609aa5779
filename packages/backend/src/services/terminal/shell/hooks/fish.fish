# The hooks of fish. They report as those of bash and zsh do, and answer the same questions by keys of their own.

set -g __korvash_shell $fish_pid(random 1000 32767)
set -g __korvash_lines 0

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

# Joins the lines of a command line with the line end at its end, which a command substitution would drop.
function __korvash_join
  set -g __korvash_line "$argv[1]"
  for line in $argv[2..-1]
    set __korvash_line "$__korvash_line"\n"$line"
  end
end

# Takes a line that somebody has begun off the command line, and keeps it.
function __korvash_ask
  __korvash_join (commandline)
  string match -qr "\S" -- $__korvash_line; and set -g __korvash_text "$__korvash_text$__korvash_between$__korvash_line"
  set -g __korvash_between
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

# Puts it back, before what has been typed since, where Enter has only broken the line. Whoever has typed while a command ran
# for longer has seen that their line is away, and means a new one: it stands alone, and the kept one comes back behind it.
function __korvash_give_back
  set -l lines (commandline)
  while set -q lines[2]; and test -z "$lines[-1]"
    set -e lines[-1]
  end
  __korvash_join $lines
  if string length -q -- "$__korvash_text"; and string match -qr "\S" -- $__korvash_line; and test "$CMD_DURATION" -gt 1000
    set -g __korvash_between \n
    commandline -r -- $__korvash_line
  else
    commandline -r -- "$__korvash_text$__korvash_line"
    set -g __korvash_text
    set -g __korvash_between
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
