import { isShellName } from '../../../util/processes/isShellName.ts';
import { compactSingleLine } from '../../../util/text/clipText.ts';
import { withoutPrompt } from '../shell/prompts.ts';
import type { ShellActivity } from '../shellActivity.ts';
import type { TerminalTab } from './TerminalTab.ts';

/** Room for a login with its options and the long name that a cloud gives a machine, but not for a whole script. */
const MAX_LENGTH = 300;

export interface KeyHolder {
  /** Its command line, or its name where no more is known. */
  program: string;
  /** False while it is at work or asks something else, as an editor, a pager or a build does. */
  takesCommands: boolean;
}

/**
 * What has the tab's keys, such as "ssh db-01", "sudo -i" or "docker exec -it web sh": behind it another machine's shell,
 * a container's or another user's may read what is typed. Nothing where that is the tab's own shell, or one that its user
 * has started within it. Every program counts, since none can be known to lead nowhere.
 */
export async function findKeyHolder(tab: TerminalTab): Promise<KeyHolder | undefined> {
  const { record, backend, commands, screen } = tab;
  const { state, reader, isStarting } = commands.shell;
  if (record.runtimeState !== 'ready' || state.isPrompting) return undefined;
  const named = (line: string): KeyHolder => ({
    program: compactSingleLine(line, MAX_LENGTH),
    takesCommands: reader !== 'program' && !isStarting,
  });
  const typed = state.isRunning ? withoutPrompt(screen.signs.runningLine) : '';
  const running = backend.getForegroundCommand?.(record.ptyId) ?? '';
  const program = (await readActivity(tab))?.program;
  const isStartedHere = !typed || isShellName(typed.split(' ', 1)[0]!);
  if (program === undefined) return isStartedHere ? undefined : named(typed);
  // A login shell that "su" has started does not tell whose it is; an alias does not tell what it runs.
  const name = program.split(/[: ]/, 1)[0]!;
  return named([running, typed].find((line) => line.includes(name)) ?? program);
}

/** A device would take the question for a command, or never answer it. */
async function readActivity({ record, backend }: TerminalTab): Promise<ShellActivity | undefined> {
  const { type, ptyId } = record;
  const isAnswered =
    type === 'local' || backend.hasShellIntegration?.(ptyId) || backend.isPosixShell?.(ptyId);
  return isAnswered ? backend.getActivity?.(ptyId).catch(() => undefined) : undefined;
}
