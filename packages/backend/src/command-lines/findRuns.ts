import type { LineCommand } from './findCommands.ts';
import { commandName, findInnerCommands } from './innerCommands.ts';
import { type LineReading, readLine } from './readLine.ts';
import { WINDOWS_SHELL } from './runners.ts';
import { PRINTED } from './unquote.ts';
import { windowsNames } from './windowsAliases.ts';

/** The text that is looked through behind the commands of one line; nobody types more than that to be run. */
const MAX_TEXT = 100_000;

/**
 * An expansion or a pattern, which may stand for any name, also zsh's `=name`, and the `{}` of `find`. `[` is a command, and
 * a lone `?` asks a network device for help.
 */
const OPEN_NAME = /[$`]|.[*?]|[*?].|\[.|\{(.*,|\}$)|^=/;

/** What a command ends up running. */
export interface Run {
  /** Each command as the shell takes it, word by word, and once more by each of its names. */
  forms: string[][];
  /** The same for what runs only if an expansion stands for options. */
  guesses: string[][];
  /** The texts among them that a shell has read once more. */
  readings: LineReading[];
  /** False when something may run that stands nowhere as a command. */
  isKnown: boolean;
}

/** Follows each command of a line through `sudo` and the like, and each text that comes to a shell. */
export function findRuns(commands: readonly LineCommand[], isWindows: boolean): Run[] {
  let textLeft = MAX_TEXT;
  return commands.map(({ meant, input }) => {
    const run: Run = { forms: [], guesses: [], readings: [], isKnown: true };
    const found = [{ words: meant, isLine: false, input, isWindows, isGuess: false }];
    for (const item of found) {
      const { words, input, isWindows, isGuess } = item;
      textLeft -= words.join(' ').length;
      if (textLeft < 0) return { ...run, isKnown: false };
      if (item.isLine) {
        const line = words.join(' ');
        const texts = line.includes(PRINTED) ? new Set(input()) : [];
        for (const text of texts) found.push({ ...item, words: [text], input: () => [] });
        // `eval "$(ssh-agent)"` is like a script in a file, which nobody looks into either.
        if (line === PRINTED) continue;
        const reading = readLine(line, isWindows);
        run.readings.push(reading);
        run.isKnown &&= !reading.hidesOthers;
        for (const { meant, input: own } of reading.commands) {
          found.push({ ...item, words: meant, isLine: false, input: () => [...input(), ...own()] });
        }
        continue;
      }
      const name = commandName(words);
      const names = new Set([words[0]!, ...(isWindows ? windowsNames(name) : [name])]);
      // An expansion may also give no word.
      const texts = words.filter((word, index) => index === 0 || (word !== '$' && word !== PRINTED));
      const forms = [...names].flatMap((other) => [words.with(0, other), texts.with(0, other)]);
      run[isGuess ? 'guesses' : 'forms'].push(...forms);
      run.isKnown &&= isWindows || !OPEN_NAME.test(name);
      for (const inner of findInnerCommands(words)) {
        const isForWindows = inner.isLine ? WINDOWS_SHELL.test(name) : isWindows;
        found.push({ ...inner, input, isWindows: isForWindows, isGuess: isGuess || inner.isGuess });
      }
    }
    return run;
  });
}

/** Stands for the text in question; to a shell it is a word like any other. */
const MARK = 'textInQuestion';

/**
 * Whether the text between `before` and `after` comes to a shell a second time, where the quotes of the first are gone. What
 * goes through a variable or a file on its way there is not seen.
 */
export function reachesShell(before: string, after: string): boolean {
  const runs = findRuns(readLine(before + MARK + after, false).commands, false);
  return runs.some(({ readings }) => readings.some(({ line }) => line.includes(MARK)));
}
