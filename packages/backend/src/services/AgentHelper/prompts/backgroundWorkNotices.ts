/*
 * Words what the model is told about work that runs in the background. Two builders make queued
 * notices for a finished command or transfer: a tagged JSON payload plus a key by which repeats
 * can be recognised. The other two make plain text, without a tag, that lists work still running.
 * Neither kind contains output or progress; both name the tool and the exact arguments with which
 * the model can look.
 */
import { AGENT_NOTIFICATION_TAG } from '../messageTags.ts';
import type {
  BackgroundExecCommandInput,
  BackgroundFileTransferInput,
  QueuedInsertionInput,
} from '../ToolExecutionContext.ts';

/**
 * Quotes a value as a JSON string, so that quotation marks and line breaks in names or commands
 * cannot break up the line: t"1 becomes "t\"1". Inside a notice the payload is encoded once more,
 * which doubles the escaping in the raw text.
 */
const quote = (value: string) => JSON.stringify(value);

/** The notice that a command of the run has ended in the background. */
export function buildExecCommandNowaitCompletedInsertion(
  command: Omit<BackgroundExecCommandInput, 'originAgentRunId'>,
): QueuedInsertionInput {
  const { terminalId, terminalName, historyCommandMatchId } = command;
  // An exit code of 0 is kept, as ?? replaces just null and undefined with "not seen". The tab is
  // named by its id, or by its name when the id is empty; the dedupeKey uses the id even then.
  return {
    kind: 'exec_command_nowait_completed',
    content: notification({
      notification_type: 'exec_command_nowait_completed',
      message: 'A background nowait exec_command has completed.',
      history_command_match_id: historyCommandMatchId,
      terminal_id: terminalId,
      terminal_name: terminalName,
      tool: 'exec_command',
      execution_mode: 'nowait',
      exit_code: command.exitCode ?? 'not seen',
      command: command.command,
      instruction:
        'The nowait exec_command has completed. Do not infer or summarize command output from this notification. ' +
        `Use read_command_output with tabIdOrName=${quote(terminalId || terminalName)} and ` +
        `history_command_match_id=${quote(historyCommandMatchId)} if you need to inspect the result.`,
    }),
    dedupeKey: `exec_command_nowait_completed:${terminalId}:${historyCommandMatchId}`,
  };
}

/**
 * Narrows the status to settled outcomes, so a transfer that is still running cannot be passed in
 * by type.
 */
export type FinishedFileTransfer = Omit<
  BackgroundFileTransferInput,
  'itemNames' | 'originAgentRunId' | 'status'
> & { status: 'success' | 'error' | 'cancelled' };

/** The notice that a file transfer of the run has settled. */
export function buildFileTransferFinishedInsertion(transfer: FinishedFileTransfer): QueuedInsertionInput {
  const { transferId, status } = transfer;
  // A failed and a cancelled transfer are treated alike: either may have left partial files
  // behind.
  const mayBeIncomplete = status !== 'success';
  const instruction =
    'The asynchronous copy_between_tabs file transfer has reached a terminal state. ' +
    `Use read_file_transfer_status with transferId=${quote(transferId)} if you need progress totals, ` +
    'final paths, or error details before continuing.';
  // Starts with a space because it is appended directly to the instruction.
  const caution =
    ' The target directory may contain incomplete files from the failed or cancelled transfer. ' +
    'Do not read them or use them as complete until you have verified them, retried the transfer, or cleaned them up.';
  // An empty error and a false flag become undefined, and so leave no key in the payload. The
  // status is not part of the dedupeKey, so two notices for one transfer share a key even if their
  // outcomes differ.
  return {
    kind: 'file_transfer_finished',
    content: notification({
      notification_type: 'file_transfer_finished',
      message: 'A background file transfer has finished.',
      transfer_id: transferId,
      source_terminal_id: transfer.sourceTerminalId,
      source_terminal_name: transfer.sourceTerminalName,
      target_terminal_id: transfer.targetTerminalId,
      target_terminal_name: transfer.targetTerminalName,
      source_paths: transfer.sourcePaths,
      target_dir_path: transfer.targetDirPath,
      status,
      error: transfer.error || undefined,
      target_output_may_be_incomplete: mayBeIncomplete || undefined,
      tool: 'copy_between_tabs',
      instruction: mayBeIncomplete ? instruction + caution : instruction,
    }),
    dedupeKey: `file_transfer_finished:${transferId}`,
  };
}

const INSPECT_BEFORE_ENDING =
  'Before you end this turn, you must inspect their progress and decide whether to wait longer, take another action, or explicitly go on without waiting.';

/** Sends the model back to commands of its run that still run when it wants to end its turn. */
export function buildUnfinishedExecCommandContinueInstruction(
  commands: readonly BackgroundExecCommandInput[],
): string {
  // Numbering starts at 1 and each command takes five lines. The last one spells out the arguments
  // for read_command_output, with the tab's name standing in for an empty id. An empty list would
  // still give the heading, so the call makes sense only with unfinished commands.
  return [
    'You earlier started one or more exec_command tasks in background or nowait mode that have not finished.',
    INSPECT_BEFORE_ENDING,
    'Use read_command_output with the given history_command_match_id and terminal id or name. Do not assume the output or the final status.',
    '',
    'Unfinished background exec_command tasks:',
    ...commands.flatMap(({ command, terminalId, terminalName, historyCommandMatchId }, index) => [
      `${index + 1}. command=${quote(command)}`,
      `   terminalId=${quote(terminalId)}`,
      `   terminalName=${quote(terminalName)}`,
      `   history_command_match_id=${quote(historyCommandMatchId)}`,
      `   suggested read_command_output args: tabIdOrName=${quote(terminalId || terminalName)}, history_command_match_id=${quote(historyCommandMatchId)}`,
    ]),
  ].join('\n');
}

/** Sends the model back to file transfers of its run that still run when it wants to end its turn. */
export function buildUnfinishedFileTransferContinueInstruction(
  transfers: readonly BackgroundFileTransferInput[],
): string {
  // Here the tab names come before the ids, the reverse of the command list: source and target
  // merely inform the reader, and transferId alone is the argument to pass on. The source paths
  // stay on one line as a JSON array.
  return [
    'You earlier started one or more copy_between_tabs file transfers that have not finished.',
    INSPECT_BEFORE_ENDING,
    'Use read_file_transfer_status with the given transferId. Do not assume the output or the final status of the transfer.',
    '',
    'Unfinished background file transfers:',
    ...transfers.flatMap((transfer, index) => [
      `${index + 1}. transferId=${quote(transfer.transferId)}`,
      `   source=${quote(transfer.sourceTerminalName || transfer.sourceTerminalId)}`,
      `   target=${quote(transfer.targetTerminalName || transfer.targetTerminalId)}`,
      `   sourcePaths=${JSON.stringify(transfer.sourcePaths)}`,
      `   targetDirPath=${quote(transfer.targetDirPath)}`,
      `   suggested read_file_transfer_status args: transferId=${quote(transfer.transferId)}`,
    ]),
  ].join('\n');
}

/** The payload behind the notification tag; missing values leave no key. */
function notification(payload: Record<string, unknown>): string {
  // JSON.stringify drops keys whose value is undefined but would keep null, so the builders above
  // use undefined for what is to be left out.
  return AGENT_NOTIFICATION_TAG + JSON.stringify(payload, null, 2);
}
