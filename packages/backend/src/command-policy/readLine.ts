import { parse } from 'unbash';
import { findCommands, type LineCommand } from './findCommands.ts';
import { hidesCommands } from './hidesCommands.ts';
import { splitWindowsLine } from './splitWindowsLine.ts';

/** Runs what a variable or an expression names, in PowerShell. */
const CALLS_VALUE = /(^|[\s;|{(=])(&|iex|Invoke-Expression)\s*[$(]/i;

/** The commands of a line; `hidesOthers` when a shell may run more than stands there. */
export function readLine(
  line: string,
  isWindows: boolean,
): { commands: LineCommand[]; hidesOthers: boolean } {
  if (isWindows) return { commands: splitWindowsLine(line), hidesOthers: CALLS_VALUE.test(line) };
  const script = parse(line);
  return { commands: findCommands(script), hidesOthers: hidesCommands(script) };
}
