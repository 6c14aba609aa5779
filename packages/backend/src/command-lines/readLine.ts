import type { LineSystem } from '@tovrel/shared/terminals/terminals.ts';
import { forEachChild, parse, type SyntaxNode } from 'unbash';
import { commandsByRedirecting } from './decisiveFiles.ts';
import { ANY_COMMAND, findCommands, HIDDEN_COMMAND, type LineCommand } from './findCommands.ts';
import { findNodes } from './findNodes.ts';
import { hidesCommands } from './hidesCommands.ts';
import { PowerShellReader } from './windows/PowerShellReader.ts';
import { readCmdLine } from './windows/readCmdLine.ts';

/** Nobody writes so many nodes into each other, nor such a pipe. Looking through them would take minutes. */
const MAX_DEPTH = 100;

const STATEMENT = /^(Script|Statement|AndOr|Pipeline|Command|Redirected)$/;

export interface LineReading {
  /** What the shell runs, with `ANY_COMMAND` where that may be more than stands there. */
  commands: LineCommand[];
  /** The line, each statement of it and each part of one, as written. */
  statements: string[];
}

export function readLine(line: string, system: LineSystem | undefined): LineReading {
  if (system === 'windows') return new PowerShellReader(line);
  if (system === 'cmd') return readCmdLine(line);
  const script = parse(line);
  if (isDeeper(script, MAX_DEPTH)) return { commands: [ANY_COMMAND], statements: [line] };
  const nodes = findNodes(script);
  const commands = [...findCommands(script, line), ...commandsByRedirecting(nodes)];
  if (hidesCommands(nodes)) commands.push(HIDDEN_COMMAND);
  return {
    commands,
    statements: nodes.filter(({ type }) => STATEMENT.test(type)).map(({ pos, end }) => line.slice(pos, end)),
  };
}

function isDeeper(node: SyntaxNode, levels: number): boolean {
  if (levels <= 0) return true;
  // Each command of a pipe reads what all before it print, as if it held them.
  const below = levels - (node.type === 'Pipeline' ? node.commands.length : 1);
  let isDeep = false;
  forEachChild(node, (child) => {
    isDeep ||= isDeeper(child, below);
  });
  return isDeep;
}
