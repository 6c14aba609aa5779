import type { LineCommand } from '../findCommands.ts';

/** A command with its redirections. What `^` stands before, and what double quotes hold, means nothing else. */
const COMMAND = /(?:"[^"\n]*"?|\^[\s\S]|>&\d|[^"^&|()\n])+/g;

const TEXT_OR_REDIRECTION = /("[^"]*"?)|\d?[<>]+(?:&\d|\s*(?:"[^"]*"?|[^\s<>]*))/g;

/** The name of a command needs no blank behind it. */
const NAME = /^\s*(@?\w+(?=[/,;=]))?/;

/** Finds the commands of a line for the older shell of Windows. */
export function readCmdLine(line: string) {
  const statements = line.match(COMMAND) ?? [];
  const commands = statements.flatMap((statement): LineCommand[] => {
    const text = statement.replace(TEXT_OR_REDIRECTION, '$1').replace(NAME, '$1 ');
    const words = text.match(/(?:"[^"]*"?|[^\s"])+/g);
    if (!words) return [];
    const meant = words.map((word) => word.replaceAll(/^@|["^]/g, ''));
    const written = [[meant[0]!, ...words.slice(1)]];
    return [{ written, meant, input: () => [], isHarmless: meant.join(' ') === 'ETX' }];
  });
  return { commands, statements: [line, ...statements] };
}
