# The marks around prompts and commands that fish 4 prints by itself: a prompt, a command that runs, and its status.
if string match -q "3.*" $version
  function __korvash_mark_prompt --on-event fish_prompt
    printf "\e]133;A\a"
  end
  function __korvash_mark_run --on-event fish_preexec
    printf "\e]133;C\a"
  end
  function __korvash_mark_end --on-event fish_postexec
    printf "\e]133;D;%s\a" $status
  end
end
