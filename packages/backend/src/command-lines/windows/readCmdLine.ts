import { commandsByWriting } from '../decisiveFiles.ts';
import type { LineCommand } from '../findCommands.ts';
import { isHarmless } from '../isHarmless.ts';

/** Its quotes end where they can, or else with the line: any other choice would be tried for ever. */
const OPERAND = String.raw`(?:"[^"\n]*(?:"|$)|\^.|=(?!=)|\([^\s()]*\)|[^\s"^&|<>()=])+`;
const COMPARISON = String.raw`${OPERAND}(?:\s*==\s*|\s+(?:equ|neq|lss|leq|gtr|geq)\s+)${OPERAND}`;
const CONDITION = String.raw`(?:(?:cmdextversion|defined|errorlevel|exist)\s+${OPERAND}|${COMPARISON})`;
/** What stands before a command and runs nothing itself. */
const CONDITIONAL = new RegExp(String.raw`if(?:\s+/i)?(?:\s+not)?\s+${CONDITION}|else(?=[\s(])`, 'imy');
const LOOP = /for\s[^()\n&|]*%\S+\s+in\s*\(/iy;
/** What a loop goes through, where quotes may hold a command. */
const LIST = /\s*(?:(['`])(?<command>[^\n]*?)\1\s*|(?:"[^"\n]*"|[^")])*)\)\s*do(?=[\s(@])/iy;
const OPENING = /\(/y;
const CLOSING = /\)/y;
const BETWEEN_COMMANDS = /[\s&|@]*/y;

/** A command with its redirections. What `^` stands before, and what double quotes hold, means nothing else. */
const COMMAND = /(?:"[^"\n]*"?|\^[\s\S]?|>&\d|[^"^&|\n])+/y;
const COMMAND_IN_BRACKETS = /(?:"[^"\n]*"?|\^[\s\S]?|>&\d|[^"^&|)\n])+/y;

const TEXT_OR_REDIRECTION = /("[^"]*"?)|\d?[<>]+(?:&\d|\s*(?:"[^"]*"?|[^\s<>]*))/g;
/** What stands in quotes is passed over. */
const WRITTEN_FILE = /"[^"]*"?|>\s*("[^"]*"?|[^\s<>]*)/g;

/** The name of a command needs no blank behind it. */
const NAME = /^\s*(\w+(?=[/,;=])|echo(?=[.:(]))?/i;

/** Finds the commands of a line for the older shell of Windows. */
export function readCmdLine(text: string): { commands: LineCommand[]; statements: string[] } {
  const line = text.replaceAll('^\n', '');
  const commands: LineCommand[] = [];
  const statements = [line];
  let position = 0;
  let depth = 0;
  const take = (expected: RegExp) => {
    expected.lastIndex = position;
    const taken = expected.exec(line);
    position += taken?.[0].length ?? 0;
    return taken;
  };
  for (take(BETWEEN_COMMANDS); position < line.length; take(BETWEEN_COMMANDS)) {
    if (take(OPENING)) depth++;
    else if (take(CLOSING)) depth = Math.max(0, depth - 1);
    else if (take(LOOP)) {
      const command = take(LIST)?.groups?.command ?? '';
      commands.push(...readCmdLine(command.replaceAll(/\^(.)/g, '$1')).commands);
    } else if (!take(CONDITIONAL)) {
      const [statement] = take(depth > 0 ? COMMAND_IN_BRACKETS : COMMAND)!;
      statements.push(statement);
      commands.push(...readStatement(statement));
    }
  }
  return { commands, statements };
}

function readStatement(statement: string): LineCommand[] {
  const text = statement.replace(TEXT_OR_REDIRECTION, '$1').replace(NAME, '$1 ');
  const files = Array.from(statement.matchAll(WRITTEN_FILE), ([, file = '']) => withoutSigns(file));
  const decisive = files.flatMap(commandsByWriting);
  const words = text.match(/(?:"[^"]*"?|[^\s"])+/g);
  if (!words) return decisive;
  const meant = words.map(withoutSigns);
  const written = [[meant[0]!, ...words.slice(1)]];
  return [{ written, meant, input: () => [], isHarmless: isHarmless(meant) }, ...decisive];
}

const withoutSigns = (word: string) => word.replaceAll(/["^]/g, '');
