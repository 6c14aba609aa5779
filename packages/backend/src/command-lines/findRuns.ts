import { type LineCommand, PRINTED } from './findCommands.ts';
import { commandName, findInnerCommands } from './innerCommands.ts';
import { type LineReading, readLine } from './readLine.ts';
import { READS_LINES, WINDOWS_SHELL } from './runners.ts';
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
  /** The lines among them that were handed to a shell. */
  readings: LineReading[];
  /** False when something may run that stands nowhere as a command. */
  isKnown: boolean;
}

/** Follows each command of a line through `sudo` and the like, and through the lines that it hands to a shell. */
export function findRuns(commands: readonly LineCommand[], isWindows: boolean): Run[] {
  let textLeft = MAX_TEXT;
  return commands.map(({ meant, input }) => {
    const found = [{ meant, input, isWindows }];
    const forms: string[][] = [];
    const readings: LineReading[] = [];
    let isKnown = true;
    for (const { meant, input, isWindows } of found) {
      const name = commandName(meant);
      const names = new Set([meant[0]!, ...(isWindows ? windowsNames(name) : [name])]);
      forms.push(...[...names].map((other) => meant.with(0, other)));
      isKnown &&= isWindows || !OPEN_NAME.test(name);

      const inner = findInnerCommands(meant);
      const readsLines = inner.commands.length + inner.lines.length === 0 && READS_LINES.test(name);
      const lines = readsLines ? input : inner.lines;
      const inputLeft = readsLines ? [] : input;
      textLeft -= [...inner.commands.flat(), ...lines].join(' ').length;
      if (textLeft < 0) return { forms, readings, isKnown: false };

      found.push(...inner.commands.map((words) => ({ meant: words, input: inputLeft, isWindows })));
      for (const line of lines) {
        // `eval "$(ssh-agent)"` is like a script in a file, which nobody looks into either.
        if (line === PRINTED) continue;
        const isForWindows = WINDOWS_SHELL.test(name);
        const reading = readLine(line, isForWindows);
        readings.push(reading);
        isKnown &&= !reading.hidesOthers;
        for (const { meant, input } of reading.commands) {
          found.push({ meant, input: [...inputLeft, ...input], isWindows: isForWindows });
        }
      }
    }
    return { forms, readings, isKnown };
  });
}
