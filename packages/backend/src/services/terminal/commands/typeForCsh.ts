import { parse, type SyntaxNode } from 'unbash';
import { findNodes } from '../../../command-lines/findNodes.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import type { TrackedCommand } from './TrackedCommand.ts';
import { isWhole, ONE_LINE_BEGIN, onOneLine, type TypedCommand, trimScript } from './typedCommand.ts';

/** What csh says of a command in the form of `sh`, of which it runs nothing. */
const REFUSAL = /^Illegal variable name\.$/m;

/** Only csh takes "$?path" for the question whether there is such a variable. Other shells run nothing behind it. */
const IN_CSH = 'test $?path = 1 &&';
/** What csh cannot read, it has a `sh` run. */
const BY_SH = `${IN_CSH} sh -c `;

/** What stands for the same in both languages. */
const SHARED =
  /^(?:Script|Statement|AndOr|Pipeline|Command|Word|Literal|\w+Quoted|Glob|BraceExpansion|SimpleExpansion)$/;
/** A quoted text, which stays, or a comment. */
const COMMENT = /\\.|'[^'\n]*'|"[^"\n]*"|(?<![^\s;&|()])(#.*)/g;

/** It looks for an earlier line also within `eval`. */
const RECALL = /![^\s=("']/;

/** What a shell keeps for the next command. */
const KEPT = /\b(?:cd|pushd|popd|export|unset|umask|ulimit|alias)\b|\b\w+=/;
const NOTHING_KEPT =
  '[Note: The shell of this tab is csh, so a sh of its own has run this command. Directories and variables that it has set are gone.]';

/**
 * For csh, which would run several lines one by one, recall lines in quotes, and complete a word at a tab. Where it only seems to
 * be one, no other shell may run the command for the second time.
 */
export function typeForCsh(command: string, isSure: boolean): TypedCommand {
  const script = trimScript(command);
  const isForCsh = isReadByCsh(script);
  const lines = isForCsh ? script.replace(COMMENT, (text, comment) => (comment ? '' : text)) : script;
  if (isForCsh && isSure && !/[\t\n!]/.test(lines)) return { wireCommand: lines, keys: lines };
  const quoted = quotePosixWord(isForCsh ? lines : onOneLine(lines)).replace(/[\n!]/g, '\\$&');
  const wireCommand = (isForCsh ? `${IN_CSH} eval ` : BY_SH) + quoted;
  return { wireCommand, keys: wireCommand.replaceAll('\t', '\x16\t') };
}

/** Whether the command is none of `sh`, or says the same in both languages. */
function isReadByCsh(command: string): boolean {
  const script = parse(command);
  if (script.errors) return true;
  const isShared = (node: SyntaxNode) =>
    node.type === 'Redirect' ? /^(?:<|>>?)$/.test(node.operator) : SHARED.test(node.type);
  return !RECALL.test(command) && command.split('\n').every(isWhole) && findNodes(script).every(isShared);
}

/** Whether the command has come to a csh in the form of `sh`. */
export function isRefusedByCsh(command: TrackedCommand): boolean {
  return command.task.wireCommand.startsWith(ONE_LINE_BEGIN) && REFUSAL.test(command.readOutput().output);
}

/** What there is to say of a command that has not run in the tab's shell; empty where nothing is lost. */
export function noteShWithinCsh({ task }: TrackedCommand): string {
  return task.wireCommand.startsWith(BY_SH) && KEPT.test(task.command) ? NOTHING_KEPT : '';
}
