import { readLine } from '../../../command-lines/readLine.ts';
import { nameProgram } from '../../redaction/nameProgram.ts';
import { CONTINUATION_PROMPT, withoutPrompt } from './prompts.ts';

/**
 * What a system text may call the program that a line on the screen has started: the one whose process has that name, or the
 * only one of the line. Nothing where that cannot be told.
 */
export function nameTypedProgram(line: string, isWindows: boolean, processName = ''): string | undefined {
  // Of a command of several lines only the last one is known, which may hold nothing but a password.
  if (CONTINUATION_PROMPT.test(line) || /^(\s|$)/.test(line)) return undefined;
  const { commands } = readLine(withoutPrompt(line), isWindows ? 'windows' : undefined);
  const names = commands.map(({ meant }) => nameProgram(meant)).filter((name) => name.includes(processName));
  const [name] = names;
  // An expansion is not told what it gives.
  const isKnown = name && !name.includes('$') && names.every((other) => other === name);
  return isKnown ? name : undefined;
}
