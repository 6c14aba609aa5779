# Takes the line that has brought the hooks out of the history. A zsh that writes each line at once has it in its file, too,
# where the start files have not told it to leave out what begins with a blank.
__korvash_tidy() {
  local file=${HISTFILE-}
  __korvash_tidy_file
  HISTFILE=
  fc -p "$file" $HISTSIZE $SAVEHIST
}

# Under the lock of every zsh, and that line alone: the file belongs to other shells as well, one of which may have written
# behind it.
__korvash_tidy_file() {
  [[ -s $file && ( -o share_history || -o inc_append_history ) && ! -o hist_ignore_space ]] || return 0
  local LC_ALL=C lock uses_fcntl end lines first start tries=0
  [[ ! -o hist_fcntl_lock ]] || uses_fcntl=1
  emulate -L zsh
  if [[ -n $uses_fcntl ]]; then
    zmodload zsh/system && zsystem flock -t 1 -f lock $file || return 0
  else
    until command ln -s /pid-$$/host-$HOST $file.LOCK; do
      (( ++tries < 10 )) || return 0
      command sleep 0.05
    done
  fi
  end=$(command tail -n 20 $file; print -n .)
  lines=("${(@f)end%.}")
  first=${lines[(i)*eval *korvash:*while IFS=*]}
  if (( first <= $#lines )); then
    lines=("${(@)lines[first,-1]}")
    end=${(F)lines}
    lines=("${(@)lines:#*eval *korvash:*while IFS=*}")
    start=$(($(command wc -c <$file) - $#end))
    end=${(F)lines}
    print -rn -- $end | command dd of=$file bs=1 seek=$start conv=notrunc &&
      command dd if=/dev/null of=$file bs=1 seek=$((start + $#end))
  fi
  if [[ -n $lock ]]; then zsystem flock -u $lock; else command rm -f $file.LOCK; fi
} 2>/dev/null
__korvash_tidy
