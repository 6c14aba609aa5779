import { UNSEEN_END_NOTES } from '@tovrel/shared/terminals/unseenEnds.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import {
  type CommandCaptureStatus,
  type TerminalCommandResult,
  UnknownTask,
} from '../../../terminal/commands/commandTasks.ts';
import { BegunLineStands, BusyTab, RefusedCommand } from '../../../terminal/commands/TabLine.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import { frameTerminalContent, type ToolTab } from '../toolTabs.ts';
import { truncateCommandOutput } from './commandOutput.ts';

const LOST_BEGINNING_NOTE =
  '[Note: A terminal keeps only the end of a very long output, so its first lines may be missing here. Write such output to a file and read that.]\n';
const PARTIAL_OUTPUT_NOTE =
  '[Note: The terminal may have left out lines of this output, also in its middle, so do not count them. Write the output to a file and read that.]\n';

/** Says before the first line, whose number is 1, that it or others may not be what the command has printed there. */
export function frameKeptOutput(output: string, captureStatus: CommandCaptureStatus | undefined): string {
  const lead = {
    complete: '',
    partial: PARTIAL_OUTPUT_NOTE,
    'display-truncated': LOST_BEGINNING_NOTE,
  }[captureStatus ?? 'complete'];
  return lead + frameTerminalContent(output);
}

function frameOutput(result: TerminalCommandResult, tab: ToolTab): string {
  const { stdoutDelta, captureStatus, history_command_match_id: id } = result;
  const output = truncateCommandOutput(stdoutDelta ?? '', id, tab.id);
  return frameKeptOutput(output, captureStatus);
}

export function formatFinishedCommand(result: TerminalCommandResult, tab: ToolTab): string {
  const id = result.history_command_match_id;
  return `The command has finished executing. The following is the output (history_command_match_id=${id}):\n${frameOutput(result, tab)}${describeEnd(result)}`;
}

/** What the output alone would leave to guess; nothing for a command that succeeded. */
function describeEnd({ exitCode, unseen, captureStatus }: TerminalCommandResult): string {
  if (unseen) return `\n${UNSEEN_END_NOTES[unseen]}`;
  return captureStatus && exitCode !== 0 ? `\n[Exit code: ${exitCode}]` : '';
}

export function formatEndedSession(result: TerminalCommandResult, tab: ToolTab): string {
  const id = result.history_command_match_id;
  return (
    `The session of the terminal tab "${tab.name}" ended while the command was running, so the command did not report its completion. ` +
    `The following is the output until then (history_command_match_id=${id}):\n${frameOutput(result, tab)}`
  );
}

/** `reason` is the action model's; without one the user chose. */
export function formatSkippedWait(matchId: string, tab: ToolTab, reason: string): string {
  const change = reason
    ? `This command has been switched to nowait mode because ${reason}. The command`
    : 'The command has been switched to asynchronous mode by user choice. It';
  return (
    `${change} is currently running in the background. Please DO NOT wait for it to finish unless specifically asked. ` +
    `${readOutputOf(matchId, tab)} shows its progress if needed.`
  );
}

export function formatTimedOutWait(matchId: string, tab: ToolTab): string {
  return (
    'The command has been running for over 120s and has been switched to nowait mode (running in the background). ' +
    `${readOutputOf(matchId, tab)} shows its progress.`
  );
}

function readOutputOf(matchId: string, tab: ToolTab): string {
  return `read_command_output with tabIdOrName=${tab.id} and history_command_match_id=${matchId}`;
}

export function formatStartedInBackground(matchId: string, tab: ToolTab): string {
  return `Command started in background. ${readOutputOf(matchId, tab)} shows its output, and whether it still runs.`;
}

/** Why a command has not run, or has no result. */
export function explainCommandFailure(error: unknown, tab: ToolTab): string {
  // A tab takes the records of its commands with it. Of one that was closed before, the message says that it is gone.
  return error instanceof UnknownTask
    ? `The terminal tab "${tab.name}" was closed before the command had ended, so its result is unknown.`
    : messageOf(error);
}

/** A tab that cannot take the command shows what runs there, so that the model can decide what to do about it. */
export function formatCommandFailure(error: unknown, tab: ToolTab, terminalService: TerminalService): string {
  const reason = explainCommandFailure(error, tab);
  if (!(error instanceof RefusedCommand)) return reason;
  // It says what stands there. A password that was typed by mistake may stand above.
  if (error instanceof BegunLineStands) return `Error: ${reason}`;
  const isBusy = error instanceof BusyTab;
  const screen = terminalService.getProgramOutput(tab.id);
  const activeId = terminalService.getActiveTaskId(tab.id);
  return [
    `Error: ${reason}`,
    '',
    `The current visible state of the terminal tab "${tab.name}" is:`,
    frameTerminalContent(screen.trim() ? screen : '(No recent output available)'),
    ...(isBusy
      ? [
          '',
          'If you think you need to exit the current command, use write_stdin.' +
            (activeId ? ` ${readOutputOf(activeId, tab)} shows its output so far.` : ''),
        ]
      : []),
  ].join('\n');
}
