import { isStartFile } from '../../../../command-lines/decisiveFiles.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { ANY_LINE, checkCommandPolicy } from '../commands/commandPolicyCheck.ts';
import type { FileChange } from './askAboutOwnFiles.ts';

/**
 * What stands in a start file runs in every new tab, so writing there is judged like a line that may run anything. Answers
 * whether there was anything to judge, and fails when the change must not be made.
 */
export async function checkStartFiles(
  { terminalId, tabName, toolName, paths, describe }: FileChange,
  context: ToolExecutionContext,
): Promise<boolean> {
  const startFiles = paths.filter(isStartFile);
  if (startFiles.length === 0) return false;
  const question = `Write to ${startFiles.join(', ')}, which shells run by themselves`;
  const { allowed, message } = await checkCommandPolicy(ANY_LINE, toolName, context, {
    tabs: [{ id: terminalId, name: tabName }],
    machines: [tabName],
    show: () => (describe ? `${question}:\n\n${describe()}` : question),
  });
  if (!allowed) throw new Error(message.split(':\n')[0]);
  return true;
}
