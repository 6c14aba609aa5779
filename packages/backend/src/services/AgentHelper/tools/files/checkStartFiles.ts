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

/**
 * What stands in a start file runs in every new tab, so writing there is judged like a line that may run anything, and what
 * others run like a command that no rule names. Answers whether there was anything to judge, and fails when the change must
 * not be made.
 */
export async function checkStartFiles(
  { terminalId, tabName, toolName, paths, describe }: FileChange,
  context: ToolExecutionContext,
): Promise<boolean> {
  const { terminalService } = context;
  // A repository may hold a link to such a file under any name.
  const reached = await Promise.all(paths.map((path) => terminalService.realPath(terminalId, path)));
  const find = (isFound: (path: string) => boolean) =>
    paths.flatMap((path, index) => [path, reached[index]!].find(isFound) ?? []);
  const home = (await terminalService.getHomeDir(terminalId)) ?? '';
  const startFiles = find(isStartFile);
  // Shells read the start files of a copied directory only where it takes in one of these places.
  const homes = find((path) =>
    ['/etc/profile.d', `${home}/.config/fish`].some((place) => isSameOrDescendantPath(place, path)),
  );
  const names = [...new Set([...startFiles, ...homes, ...find(holdsCommands)])].join(', ');
  if (!names) return false;
  const reason =
    startFiles.length > 0 ? 'which shells run by themselves' : 'by which commands can run unasked';
  const question = `Write to ${names}, ${reason}`;
  const line = startFiles.length + homes.length > 0 ? ANY_LINE : '';
  const { allowed, message } = await checkCommandPolicy(line, toolName, context, {
    tabs: [{ id: terminalId, name: tabName }],
    machines: [tabName],
    show: () => (describe ? `${question}:\n\n${describe()}` : question),
  });
  if (!allowed) throw new Error(message.split(':\n')[0]);
  return true;
}
