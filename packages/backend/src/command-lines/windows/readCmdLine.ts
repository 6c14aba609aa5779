import { isDecisiveFile } from '../decisiveFiles.ts';
import { ANY_COMMAND, type LineCommand } from '../findCommands.ts';

/** A command with its redirections. What `^` stands before, and what double quotes hold, means nothing else. */
const COMMAND = /(?:"[^"\n]*"?|\^[\s\S]|>&\d|[^"^&|()\n])+/g;

const TEXT_OR_REDIRECTION = /("[^"]*"?)|\d?[<>]+(?:&\d|\s*(?:"[^"]*"?|[^\s<>]*))/g;
/** What stands in quotes is passed over. */
const WRITTEN_FILE = /"[^"]*"?|>\s*("[^"]*"?|[^\s<>]*)/g;

/** The name of a command needs no blank behind it. */
const NAME = /^\s*(@?\w+(?=[/,;=]))?/;

/** Finds the commands of a line for the older shell of Windows. */
export function readCmdLine(line: string) {
  const statements = line.match(COMMAND) ?? [];
  const commands = statements.flatMap((statement): LineCommand[] => {
    const text = statement.replace(TEXT_OR_REDIRECTION, '$1').replace(NAME, '$1 ');
    const files = Array.from(statement.matchAll(WRITTEN_FILE), ([, file = '']) => withoutSigns(file));
    const decisive = files.some(isDecisiveFile) ? [ANY_COMMAND] : [];
    const words = text.match(/(?:"[^"]*"?|[^\s"])+/g);
    if (!words) return decisive;
    const meant = words.map((word) => withoutSigns(word.replace(/^@/, '')));
    const written = [[meant[0]!, ...words.slice(1)]];
    return [{ written, meant, input: () => [], isHarmless: meant.join(' ') === 'ETX' }, ...decisive];
  });
  return { commands, statements: [line, ...statements] };
}

const withoutSigns = (word: string) => word.replaceAll(/["^]/g, '');
