import { isCommandFile, isStartFile } from '../../../../command-lines/decisiveFiles.ts';
import { isSameOrDescendantPath } from '../../../files/osPaths.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { ANY_LINE, checkCommandPolicy } from '../commands/commandPolicyCheck.ts';
import type { FileChange } from './askAboutOwnFiles.ts';

/** A repository that is copied brings its own settings, whether it is new there or not. */
const IN_REPOSITORY = /\.git([\\/]|$)/;

/** Also a whole directory of such files, as `.ssh`. */
const holdsCommands = (path: string) =>
  isCommandFile(path) || (!IN_REPOSITORY.test(path) && isCommandFile(`${path}/config`));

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
  const names = [...new Set([...startFiles, ...find(holdsCommands)])].join(', ');
  if (startFiles.length > 0) return { names: `${names}, which shells run by themselves`, line: ANY_LINE };
  return names ? { names: `${names}, by which commands can run unasked`, line: '' } : undefined;
}

/**
 * Answers what fails for a further place of the same kind where nobody has been asked about it, as in a directory that is
 * copied. It may outlive its call, and so holds nothing of it.
 */
export async function spareStartFiles(
  { terminalId, paths: judged }: Target,
  { terminalService, commandPolicyService, commandPolicyMode }: ToolExecutionContext,
): Promise<(path: string) => Promise<void>> {
  const [os] = terminalService.getLineSystems(terminalId);
  const isAllowed = async (line: string) =>
    (await commandPolicyService.evaluate(line, commandPolicyMode, os)) === 'allow';
  if (await isAllowed(ANY_LINE)) return async () => {};
  const places = await Promise.all(
    judged.map((path) => terminalService.resolvePathForFileSystem(terminalId, path)),
  );
  /** Who was asked about `.ssh` was asked about all in it. */
  const wasJudged = (path: string) =>
    places.some((place) => place === path || (holdsCommands(place) && isSameOrDescendantPath(path, place)));
  return async (path) => {
    if (IN_REPOSITORY.test(path)) return;
    const found = await findCommandFiles({ terminalId, paths: [path] }, { terminalService });
    if (found && !wasJudged(path) && !(await isAllowed(found.line)))
      throw new Error(
        `The copy would write to ${found.names}. Copy to it by itself, so that this is judged.`,
      );
  };
}
