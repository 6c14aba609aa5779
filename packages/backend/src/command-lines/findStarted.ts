import type { LineCommand } from './findCommands.ts';
import { commandName, findInnerCommands } from './innerCommands.ts';
import { isHarmless } from './isHarmless.ts';
import { findShellTexts } from './programTexts.ts';
import { readLine } from './readLine.ts';
import { sameCommands } from './sameCommands.ts';
import { PRINTED } from './unquote.ts';

/** They are known for what they show or measure, and start any other command when told to. */
const ALSO_STARTS = /^([gmn]?awk|env|find|ionice|nice|nohup|setsid|stdbuf|time|timeout|watch|xargs)$/;

export interface StartedCommands {
  commands: LineCommand[];
  /** Where they begin among the words of the command that starts them. */
  start: number;
}

/** What such a command of bash starts, which is another matter than the command itself. */
export function findStarted(command: LineCommand): StartedCommands[] {
  const { written, meant } = command;
  // To bash, `time` is no command.
  if (written.length > 1) return [{ commands: [{ ...command, written: written.slice(0, 1) }], start: 1 }];
  const name = commandName(meant);
  if (!ALSO_STARTS.test(name)) return [];
  const inner = findInnerCommands(meant).filter(({ run, isGuess }) => !isGuess && run !== PRINTED);
  const started = inner.map(({ run, reader, start }) => {
    if (typeof run !== 'string') return { commands: [toCommand(run)], start };
    const texts = reader === 'interpreter' ? findShellTexts(run) : [run];
    return { commands: texts.flatMap((text) => readLine(text, undefined).commands), start };
  });
  const deletes = name === 'find' ? meant.indexOf('-delete') : -1;
  return deletes < 0
    ? started
    : [...started, { commands: sameCommands(meant.with(0, name)).map(toCommand), start: deletes }];
}

const toCommand = (words: string[]): LineCommand => ({
  written: [words],
  meant: words,
  input: () => [],
  isHarmless: isHarmless(words),
});
