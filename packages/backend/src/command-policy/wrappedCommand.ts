/**
 * Commands that run the command named by their arguments, each with the options whose value is the next word: the
 * letters of the short ones, which may stand together ("-nu root"), then the long ones.
 */
const WRAPPERS = new Map([
  ['sudo', 'CDghpRrTtUu user group host prompt chdir chroot role type close-from other-user command-timeout'],
  ['doas', 'Cu'],
  ['env', 'Cu unset chdir'],
  ['exec', 'a'],
  ['time', 'fo'],
  ['nice', 'n adjustment'],
  ['timeout', 'ks kill-after signal'],
  ['xargs', 'adEILnPs arg-file delimiter max-args max-chars max-procs'],
  // Bash negates even behind a redirection, in a process substitution. The last four are zsh's own.
  ...'! command builtin nohup noglob nocorrect repeat -'.split(' ').map((name) => [name, ''] as const),
]);

/** `command -v NAME` only tells where NAME is. */
const LOOK_UP = /^-p*[vV]/;

/** An option, a variable, the time limit of `timeout` or the count of `repeat`. */
const PREAMBLE = /^(-.*|[A-Za-z_]\w*\+?=.*|[\d.]+[smhd]?)$/s;

/** The last part of the path by which the command is called. */
export function commandName([first = '']: readonly string[]): string {
  return first.slice(first.lastIndexOf('/') + 1);
}

/** The words that `sudo`, `env` and their like go on to run; nothing for any other command. */
export function wrappedCommand(words: readonly string[]): string[] | undefined {
  const name = commandName(words);
  const options = WRAPPERS.get(name);
  if (options === undefined || (name === 'command' && LOOK_UP.test(words[1] ?? ''))) return undefined;
  const [letters, ...longOptions] = options.split(' ');
  const shortOption = new RegExp(`^-[^-${letters}]*[${letters}]$`);
  let start = 1;
  while (start < words.length && PREAMBLE.test(words[start]!)) {
    const option = words[start]!;
    start += shortOption.test(option) || longOptions.includes(option.slice(2)) ? 2 : 1;
  }
  return start < words.length ? words.slice(start) : undefined;
}
