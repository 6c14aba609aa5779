import { isShellName } from '../../../util/processes/isShellName.ts';
import { nameProgram } from '../../redaction/nameProgram.ts';
import { nameTypedProgram } from '../shell/nameTypedProgram.ts';
import { withoutPrompt } from '../shell/prompts.ts';
import type { ShellActivity } from '../shellActivity.ts';
import type { TerminalTab } from './TerminalTab.ts';

export interface KeyHolder {
  /** Its name and, where it leads to another machine, container or account, which: "ssh db-01". Empty where nobody knows. */
  program: string;
  /** Another one whenever the keys go elsewhere. It may hold passwords, so it is only there to be compared. */
  identity: string;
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
  const { state } = commands.shell;
  if (record.runtimeState !== 'ready' || state.isPrompting) return undefined;
  const process = (await readActivity(tab))?.program;
  // It may have ended meanwhile.
  if (state.isPrompting) return undefined;
  const { reader, isStarting, isWindows } = commands.shell;
  const typed = state.isRunning ? screen.signs.runningLine : '';
  const isStartedHere = !typed || isShellName(withoutPrompt(typed).split(' ', 1)[0]!);
  if (process === undefined && isStartedHere) return undefined;
  // A login shell that "su" has started does not tell whose it is; an alias does not tell what it runs.
  const name = process?.split(/[: ]/, 1)[0] ?? '';
  const words = (process && backend.getForegroundCommand?.(record.ptyId)) || [];
  const running = words.join(' ');
  return {
    program:
      (running.includes(name) && nameProgram(words)) || nameTypedProgram(typed, isWindows, name) || name,
    identity: [running, typed, name].join('\n'),
    takesCommands: reader !== 'program' && !isStarting,
  };
}

/** A device would take the question for a command, or never answer it. */
async function readActivity({ record, backend }: TerminalTab): Promise<ShellActivity | undefined> {
  const { type, ptyId } = record;
  const isAnswered =
    type === 'local' || backend.hasShellIntegration?.(ptyId) || backend.isPosixShell?.(ptyId);
  return isAnswered ? backend.getActivity?.(ptyId).catch(() => undefined) : undefined;
}
