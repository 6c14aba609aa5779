import { parse } from 'unbash';
import { findCommands, type LineCommand } from './findCommands.ts';
import { findStatements, tidyBlanks } from './findStatements.ts';
import { hidesCommands } from './hidesCommands.ts';
import { splitWindowsLine } from './splitWindowsLine.ts';

/** Runs what a variable or an expression names, in PowerShell. */
const CALLS_VALUE = /(^|[\s;|{(=])(&|iex|Invoke-Expression)\s*[$(]/i;

export interface LineReading {
  line: string;
  commands: LineCommand[];
  /** Whether a shell may run more than stands there. */
  hidesOthers: boolean;
  findStatements(): string[];
}

export function readLine(line: string, isWindows: boolean): LineReading {
  if (isWindows) {
    const findStatements = () => [line, ...line.split(/[;\n]/)].map(tidyBlanks);
    return { line, commands: splitWindowsLine(line), hidesOthers: CALLS_VALUE.test(line), findStatements };
  }
  const script = parse(line);
  return {
    line,
    commands: findCommands(script, line),
    hidesOthers: hidesCommands(script),
    findStatements: () => findStatements(script, line),
  };
}
