import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import type { LineCommand } from './findCommands.ts';
import { commandName, findInnerCommands, findScript, type InnerCommand } from './innerCommands.ts';
import { findShellTexts, isInterpreter } from './programTexts.ts';
import { readLine } from './readLine.ts';
import type { Reader } from './runners.ts';
import { sameCommands } from './sameCommands.ts';
import { PRINTED } from './unquote.ts';
import { windowsNames } from './windows/windowsNames.ts';

/** The text that is looked through behind the commands of one line; nobody types more than that to be run. */
const MAX_TEXT = 100_000;

/**
 * An expansion or a pattern, which may stand for any name, also zsh's `=name`, and the `{}` of `find`. `[` is a command, and
 * a lone `?` asks a network device for help.
 */
const OPEN_NAME = /[$`]|.[*?]|[*?].|\[.|\{(.*,|\}$)|^=/;

/** The same in a tab of Windows, where names hold most signs. */
const OPEN_WINDOWS_NAME = /^[$(`]|\$\(|%.+%|!.+!/;

/** Nobody knows what it holds. */
const VARIABLE = /^\$[\w:]+$/;

/** What a command ends up running. */
export interface Run {
  /** Each command as the shell takes it, word by word, and once more by each of its names. */
  forms: string[][];
  /** The same for what runs only if an expansion stands for options, or if a program in another language starts it. */
  guesses: string[][];
  /** Each statement of the lines among them, which a shell reads once more. */
  statements: string[];
  /** False when something may run that stands nowhere as a command. */
  isKnown: boolean;
}

/** Follows each command of a line through `sudo` and the like, and each text that comes to a shell. */
export function findRuns(commands: readonly LineCommand[], tabSystem: LineSystem | undefined): Run[] {
  let textLeft = MAX_TEXT;
  /** What has been read of files; once is enough for the line. */
  const scripts = new Set<string>();
  return commands.map((command) => {
    const result: Run = { forms: [], guesses: [], statements: [], isKnown: true };
    const follow = (
      { run, isGuess }: Pick<InnerCommand, 'run' | 'isGuess'>,
      input: () => string[],
      system?: Reader,
    ): void => {
      const isWindows = system === 'windows' || system === 'cmd';
      textLeft -= run.toString().length;
      if (textLeft < 0) result.isKnown = false;
      else if (typeof run !== 'string') {
        const name = commandName(run);
        const names = [run[0]!, ...(isWindows ? windowsNames(name) : [name])];
        // An expansion may also give no word.
        const texts = run.filter((word, index) => index === 0 || (word !== '$' && word !== PRINTED));
        const forms = names.flatMap((other) => [run.with(0, other), texts.with(0, other)]);
        result[isGuess ? 'guesses' : 'forms'].push(...forms, ...sameCommands(run.with(0, name)));
        result.isKnown &&= !(isWindows ? OPEN_WINDOWS_NAME : OPEN_NAME).test(name);
        const script = findScript(run);
        for (const text of (script && command.readFile?.(script)) || []) {
          if (scripts.has(text)) continue;
          scripts.add(text);
          textLeft -= text.length;
          if (textLeft < 0) result.isKnown = false;
          else if (isInterpreter(name)) result.guesses.push(...findProgramForms(text, tabSystem));
          else result.forms.push(...findForms(text, tabSystem));
        }
        for (const inner of findInnerCommands(run)) {
          const reader = typeof inner.run === 'string' ? inner.reader : system;
          follow({ ...inner, isGuess: isGuess || inner.isGuess }, input, reader);
        }
      } else if (system === 'interpreter') {
        const programs = run === PRINTED ? input() : [run];
        result.guesses.push(...programs.flatMap((program) => findProgramForms(program, tabSystem)));
      } else {
        const texts = run.includes(PRINTED) ? new Set(input()) : [];
        for (const text of texts) follow({ run: text, isGuess }, () => [], system);
        // `eval "$(ssh-agent)"` is like a script in a file, which nobody looks into either.
        if (run === PRINTED) return;
        result.isKnown &&= !VARIABLE.test(run);
        const { commands, statements } = readLine(run, system);
        result.statements.push(...statements);
        for (const { meant, input: own } of commands)
          follow({ run: meant, isGuess }, () => [...input(), ...own()], system);
      }
    };
    follow({ run: command.meant, isGuess: false }, command.input, tabSystem);
    return result;
  });
}

/** Each command that a program in another language may have a shell run. */
function findProgramForms(program: string, tabSystem: LineSystem | undefined): string[][] {
  const shell = tabSystem === 'windows' ? 'cmd' : tabSystem;
  return findShellTexts(program).flatMap((text) => findForms(text, shell));
}

/** Each command of a text that a shell runs. */
function findForms(text: string, system: LineSystem | undefined): string[][] {
  const runs = findRuns(readLine(text, system).commands, system);
  return runs.flatMap(({ forms, guesses }) => [...forms, ...guesses]);
}
