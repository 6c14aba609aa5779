import type { LineCommand } from './findCommands.ts';
import { commandName, findInnerCommands, type InnerCommand } from './innerCommands.ts';
import { readLine } from './readLine.ts';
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
  /** Each statement of the lines among them, which a shell reads once more. */
  statements: string[];
  /** False when something may run that stands nowhere as a command. */
  isKnown: boolean;
}

/** Follows each command of a line through `sudo` and the like, and each text that comes to a shell. */
export function findRuns(commands: readonly LineCommand[], isWindows: boolean): Run[] {
  let textLeft = MAX_TEXT;
  return commands.map((command) => {
    const result: Run = { forms: [], guesses: [], statements: [], isKnown: true };
    const follow = ({ run, isGuess }: InnerCommand, input: () => string[], isWindows: boolean): void => {
      textLeft -= run.toString().length;
      if (textLeft < 0) result.isKnown = false;
      else if (typeof run !== 'string') {
        const name = commandName(run);
        const names = [run[0]!, ...(isWindows ? windowsNames(name) : [name])];
        // An expansion may also give no word.
        const texts = run.filter((word, index) => index === 0 || (word !== '$' && word !== PRINTED));
        const forms = names.flatMap((other) => [run.with(0, other), texts.with(0, other)]);
        result[isGuess ? 'guesses' : 'forms'].push(...forms);
        result.isKnown &&= !(isWindows ? /`/ : OPEN_NAME).test(name);
        for (const inner of findInnerCommands(run)) {
          const isForWindows = typeof inner.run === 'string' ? WINDOWS_SHELL.test(name) : isWindows;
          follow({ ...inner, isGuess: isGuess || inner.isGuess }, input, isForWindows);
        }
      } else {
        const texts = run.includes(PRINTED) ? new Set(input()) : [];
        for (const text of texts) follow({ run: text, isGuess }, () => [], isWindows);
        // `eval "$(ssh-agent)"` is like a script in a file, which nobody looks into either.
        if (run === PRINTED) return;
        const { commands, statements } = readLine(run, isWindows);
        result.statements.push(...statements);
        for (const { meant, input: own } of commands)
          follow({ run: meant, isGuess }, () => [...input(), ...own()], isWindows);
      }
    };
    follow({ run: command.meant, isGuess: false }, command.input, isWindows);
    return result;
  });
}
