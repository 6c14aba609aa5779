# The hooks of fish.

# Marks around prompts and commands: a prompt, a command that runs, and its status. fish 4 prints them by itself, but does
# not say that this shell answers line keys.
function __korvash_mark_prompt --on-event fish_prompt
  printf "\e]133;A;k=1\a"
end
if string match -q "3.*" $version
  function __korvash_mark_run --on-event fish_preexec
    printf "\e]133;C\a"
  end
  function __korvash_mark_end --on-event fish_postexec
    printf "\e]133;D;%s;k=1\a" $status
  end
end

# Takes a line that somebody has begun off the command line, and keeps it.
function __korvash_take
  set -l line (commandline | string collect)
  __korvash_accept_lines
  test -n "$line"; or return
  set -g __korvash_text "$__korvash_text$line"
  __korvash_drop
end

function __korvash_drop
  commandline -r ""
  commandline -f repaint
end

# Puts it back, before what has been typed since. Enter calls this, too: a second half must not run alone.
function __korvash_give_back
  commandline -r -- "$__korvash_text"(commandline | string collect)
  set -g __korvash_text
  __korvash_accept_lines
end

# Before the prompt behind the next command. An Enter that somebody has bound otherwise is left alone.
function __korvash_hold_lines --on-event fish_postexec
  test -n "$__korvash_text"; or return
  for mode in default insert
    for key in \r \n
      bind --user -M $mode $key >/dev/null 2>&1; or bind -M $mode $key __korvash_give_back
    end
  end
end

function __korvash_accept_lines
  for mode in default insert
    for key in \r \n
      string match -q "*__korvash_give_back" (bind --user -M $mode $key 2>/dev/null); and bind -e -M $mode $key
    end
  end
end

for mode in default insert
  bind -M $mode \e\[5747h __korvash_take
  bind -M $mode \e\[5747r __korvash_give_back
  bind -M $mode \e\[5747d __korvash_drop
end
