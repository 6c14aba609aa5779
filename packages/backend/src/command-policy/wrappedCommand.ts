/**
 * Commands that run the command named by their arguments, each with the options whose value is the next word.
 * Short options may stand together ("-nu root"); a value in the same word ("-uroot", "--user=root") needs no entry.
 */
const WRAPPERS: ReadonlyMap<string, RegExp> = new Map([
  [
    'sudo',
    /^(-[^-CDghpRrTtUu]*[CDghpRrTtUu]|--(user|group|host|prompt|chdir|chroot|role|type|close-from|other-user|command-timeout))$/,
  ],
  ['doas', /^-[^-Cu]*[Cu]$/],
  ['env', /^(-[^-Cu]*[Cu]|--(unset|chdir))$/],
  ['exec', /^-[^-a]*a$/],
  ['command', /^$/],
  ['builtin', /^$/],
  ['nohup', /^$/],
  ['time', /^-[^-fo]*[fo]$/],
  ['nice', /^(-[^-n]*n|--adjustment)$/],
  ['timeout', /^(-[^-ks]*[ks]|--(kill-after|signal))$/],
  ['xargs', /^(-[^-adEILnPs]*[adEILnPs]|--(arg-file|delimiter|max-args|max-chars|max-procs))$/],
  // The grammar takes a second one for a command.
  ['!', /^$/],
  // These are zsh's own.
  ['noglob', /^$/],
  ['nocorrect', /^$/],
  ['repeat', /^$/],
  ['-', /^$/],
]);

/** `command -v NAME` only tells where NAME is. */
const LOOK_UP = /^-p*[vV]/;

const ASSIGNMENT = /^[A-Za-z_][A-Za-z0-9_]*\+?=/;

/** The time limit of `timeout`, or the count of `repeat`. */
const DURATION = /^[\d.]+[smhd]?$/;

/** The last part of the path by which the command is called. */
export function commandName([first = '']: readonly string[]): string {
  return first.slice(first.lastIndexOf('/') + 1);
}

/** The words that `sudo`, `env` and their like go on to run; nothing for any other command. */
export function wrappedCommand(words: readonly string[]): string[] | undefined {
  const name = commandName(words);
  const takesNextWord = WRAPPERS.get(name);
  if (!takesNextWord || (name === 'command' && LOOK_UP.test(words[1] ?? ''))) return undefined;
  let start = 1;
  for (; start < words.length; start++) {
    const word = words[start]!;
    if (takesNextWord.test(word)) start++;
    else if (!word.startsWith('-') && !ASSIGNMENT.test(word) && !DURATION.test(word)) break;
  }
  return start < words.length ? words.slice(start) : undefined;
}
