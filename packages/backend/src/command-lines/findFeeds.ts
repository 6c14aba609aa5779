import type { CommandArgument, SyntaxNode } from 'unbash';
import { isShellName } from '../util/processes/isShellName.ts';
import { findNodes } from './findNodes.ts';
import { commandName } from './innerCommands.ts';
import { runnersOf } from './runners.ts';

/** The brackets of a substitution. */
const BRACKETS = /^[$<]?[(`]\s*|\s*[)`]$/g;

/**
 * What the node prints for a shell to run, as `a | sh` and `a | bash`: to a rule, `a | sudo /bin/bash -s`, `sh -c "$(a)"` and
 * `bash <(a)` are the same.
 */
export function findFeeds(node: SyntaxNode, line: string): string[] {
  const printed = node.type === 'Pipeline' ? findPiped(node.commands, line) : findSubstituted(node);
  return printed.flatMap((text) => [`${text} | sh`, `${text} | bash`]);
}

function findPiped(commands: readonly SyntaxNode[], line: string): string[] {
  const reader = commands.findIndex((command, index) => {
    const given = index > 0 && argumentsOfShell(command);
    return given && /^(-(?!\w*c)|$)/.test(given[0]?.text ?? '');
  });
  return reader > 0 ? [line.slice(commands[0]!.pos, commands[reader - 1]!.end)] : [];
}

function findSubstituted(node: SyntaxNode): string[] {
  const operand = argumentsOfShell(node)?.find(({ text }) => !text.startsWith('-'));
  return (operand ? findNodes(operand) : []).flatMap((part) =>
    part.type === 'CommandExpansion' || part.type === 'ProcessSubstitution'
      ? part.text.replaceAll(BRACKETS, '')
      : [],
  );
}

/** The words behind the name of a shell, which the command is or starts. */
function argumentsOfShell(node: SyntaxNode): readonly CommandArgument[] | undefined {
  if (node.type !== 'Command' || !node.name) return undefined;
  const words = [node.name, ...node.args];
  const shell = words.findIndex(
    ({ text }, index) => isShellName(text) || (index === 0 && /^(\.|eval|source)$/.test(text)),
  );
  const runsShell = shell === 0 || (shell > 0 && runnersOf(commandName([node.name.text])).length > 0);
  return runsShell ? words.slice(shell + 1) : undefined;
}
