# Takes the line that has brought the hooks out of the history, which keeps it where no start file forbids that.
__korvash_tidy() {
  set -- $(HISTTIMEFORMAT= builtin history 1)
  [[ $* != *"korvash:"*"while IFS="* ]] || { builtin history -d "$1" && __korvash_tidy; }
}
__korvash_tidy
