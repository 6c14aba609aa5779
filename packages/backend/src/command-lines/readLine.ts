import { parse } from 'unbash';
import { ANY_COMMAND, findCommands, type LineCommand } from './findCommands.ts';
import { findNodes } from './findNodes.ts';
import { hidesCommands } from './hidesCommands.ts';
import { splitWindowsLine } from './splitWindowsLine.ts';

const STATEMENT = /^(Script|Statement|AndOr|Pipeline|Command|Redirected)$/;

export interface LineReading {
  /** What the shell runs, with `ANY_COMMAND` where that may be more than stands there. */
  commands: LineCommand[];
  /** The line, each statement of it and each part of one, as written. */
  statements: string[];
}

export function readLine(line: string, isWindows: boolean): LineReading {
  if (isWindows) return { commands: splitWindowsLine(line), statements: [line, ...line.split(/[;\n]/)] };
  const script = parse(line);
  const nodes = findNodes(script);
  return {
    commands: [...findCommands(script, line), ...(hidesCommands(nodes) ? [ANY_COMMAND] : [])],
    statements: nodes.flatMap(({ type, pos, end }) => (STATEMENT.test(type) ? line.slice(pos, end) : [])),
  };
}
