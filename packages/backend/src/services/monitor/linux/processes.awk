# The busiest processes and the largest, half each, as `ps` would list them, and then the processor time of all others: what
# the next sample has to subtract. It is given what the sample before has left, its own entry in /proc and those of all.
# The shell gets it between single quotes, so that only comments of whole lines may hold one.

!now && $2 !~ /^[(]/ {
  if (NF == 1) then = $1
  if (NF == 2) before[$1] = $2
  next
}

{
  pid = $1
  name = $0
  sub(/^[0-9]+ [(]/, "", name)
  sub(/[)] [^)]*$/, "", name)
  sub(/.*[)] /, "")
}

# The clock is the start of the program that reads the entries. A machine that has been restarted has lived for less than
# what was left.
!now {
  now = $20
  if (then >= now) then = 0
  group = $3
  next
}

# The sampler is no load of the machine's own. A line end in a process's name begins a line that anybody may have written.
pid !~ /^[0-9]+$/ || NF < 22 || $3 == group { next }

{
  ticks[pid] = $12 + $13
  # Its number may have been another's.
  taken[pid] = ticks[pid] - ($20 > then ? 0 : before[pid])
  size[pid] = $22
  names[pid] = name
  states[pid] = $1
}

END {
  for (count = 0; count < most; count++) {
    chosen = ""
    for (pid in size) {
      # Of those that idle, the largest.
      weight = (count < most / 2) * taken[pid] * 1e10 + size[pid]
      if (chosen == "" || weight > heaviest) {
        chosen = pid
        heaviest = weight
      }
    }
    if (chosen == "") break
    order[count] = chosen
    pages[chosen] = size[chosen]
    delete size[chosen]
    folders = folders " /proc/" chosen
    commands = commands " /proc/" chosen "/cmdline"
  }

  while ((("ls -ld" folders " 2>/dev/null") | getline) > 0) users[$NF] = $3
  # Tells them by name, since there are several, and their words by zeros.
  while ((("head -n 1 /dev/null" commands " 2>/dev/null | tr \"\\000-\\011\\013-\\037\" \" \"") | getline) > 0) {
    if ($0 ~ /^==> .* <==$/) lines[file = $2] = ""
    else if (NF) lines[file] = $0
  }
  for (i = 0; i < count; i++) {
    pid = order[i]
    file = "/proc/" pid "/cmdline"
    # It may have ended meanwhile.
    if (!(file in lines)) continue
    if (lines[file] == "") lines[file] = "[" names[pid] "]"
    printf "%d %s %s ", pid, users["/proc/" pid], states[pid]
    printf "%.1f %.0f ", 100 * taken[pid] / (now - then), pages[pid] * page / 1024
    printf "%-16.15s %s\n", names[pid], lines[file]
  }

  print now
  for (pid in ticks) if (ticks[pid]) printf "%d %.0f\n", pid, ticks[pid]
}
