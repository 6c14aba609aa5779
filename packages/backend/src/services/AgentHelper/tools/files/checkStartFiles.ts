import { isCommandFile, isStartFile } from '../../../../command-lines/decisiveFiles.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { ANY_LINE, checkCommandPolicy } from '../commands/commandPolicyCheck.ts';
import type { FileChange } from './askAboutOwnFiles.ts';

type Target = Pick<FileChange, 'terminalId' | 'paths'>;

/**
 * What stands in a start file runs in every new tab, so writing there is judged like a line that may run anything, and what
 * others run like a command that no rule names. Answers whether there was anything to judge, and fails when the change must
 * not be made.
 */
export async function checkStartFiles(
  { terminalId, tabName, toolName, paths, describe }: FileChange,
  context: ToolExecutionContext,
): Promise<boolean> {
  const found = await findCommandFiles({ terminalId, paths }, context);
  if (!found) return false;
  const question = `Write to ${found.names}`;
  const { allowed, message } = await checkCommandPolicy(found.line, toolName, context, {
    tabs: [{ id: terminalId, name: tabName }],
    machines: [tabName],
    show: () => (describe ? `${question}:\n\n${describe()}` : question),
  });
  if (!allowed) throw new Error(message.split(':\n')[0]);
  return true;
}

/** Those of the paths whose content others run, as a question names them, with the line that stands for writing there. */
async function findCommandFiles(
  { terminalId, paths }: Target,
  { terminalService }: Pick<ToolExecutionContext, 'terminalService'>,
): Promise<{ names: string; line: string } | undefined> {
  // A repository may hold a link to such a file under any name.
  const reached = await Promise.all(paths.map((path) => terminalService.realPath(terminalId, path)));
  const find = (isFound: (path: string) => boolean) =>
    paths.flatMap((path, index) => [path, reached[index]!].find(isFound) ?? []);
  const startFiles = find(isStartFile);
  const names = [...new Set([...startFiles, ...find(isCommandFile)])].join(', ');
  if (startFiles.length > 0) return { names: `${names}, which shells run by themselves`, line: ANY_LINE };
  return names ? { names: `${names}, by which commands can run unasked`, line: '' } : undefined;
}
