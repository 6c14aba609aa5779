import {
  CONFLICT_STRATEGIES,
  type FileTransferTaskSnapshot,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { present } from '../../../util/present.ts';
import { basenamePathForOs, joinPathForOs } from '../../files/osPaths.ts';
import {
  buildFileTransferFinishedInsertion,
  type FinishedFileTransfer,
} from '../prompts/backgroundWorkNotices.ts';
import type {
  BackgroundFileTransferInput,
  BackgroundReports,
  ToolExecutionContext,
} from '../ToolExecutionContext.ts';
import { askAboutOwnFiles } from './files/askAboutOwnFiles.ts';
import { checkStartFiles } from './files/checkStartFiles.ts';
import { finishSubTool, startSubTool } from './toolEvents.ts';
import {
  checkFilesystemForTool,
  resolveTerminalForTool,
  type TerminalToolResolution,
  terminalDisplayName,
} from './toolTabs.ts';

const NO_SERVICE = 'Error: File transfer service is not available.';

export const copyBetweenTabsSchema = z.object({
  sourceTabIdOrName: z.string().describe('The ID or exact name of the source terminal tab'),
  sourcePaths: z
    .array(z.string().min(1))
    .min(1)
    .describe('One or more files or directories on the source tab to copy'),
  targetTabIdOrName: z.string().describe('The ID or exact name of the target terminal tab'),
  targetDirPath: z
    .string()
    .min(1)
    .describe('An existing directory on the target tab that receives the copies'),
  conflictStrategy: z
    .enum(CONFLICT_STRATEGIES)
    .default('rename')
    .describe(
      'What to do when a name is taken in the target directory. "rename" keeps both files; use "overwrite" only when the user explicitly asked for replacement.',
    ),
});

/** Starts a copy between the machines of two tabs and answers at once; a notice tells the run of its end. */
export async function copyBetweenTabs(
  args: z.infer<typeof copyBetweenTabsSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { fileTransferService, sessionId, agentRunId, messageId, background } = context;
  if (!fileTransferService) return NO_SERVICE;
  const source = findSide(
    context,
    args.sourceTabIdOrName,
    'source terminal tab',
    'copy files from this source terminal',
  );
  if (!source.ok) return source.message;
  const target = findSide(
    context,
    args.targetTabIdOrName,
    'target terminal tab',
    'copy files into this target terminal',
  );
  if (!target.ok) return target.message;

  startSubTool(context, {
    toolName: 'copy_between_tabs',
    title: 'Copy between tabs',
    hint: `${terminalDisplayName(source.terminal)} -> ${terminalDisplayName(target.terminal)}`,
    input: args,
  });
  try {
    const checkTarget = await askAboutSides(source, target, args, context);
    const transfer = fileTransferService.startTransfer({
      origin: 'agent',
      mode: 'copy',
      sourceTerminalId: source.terminal.id,
      sourcePaths: args.sourcePaths,
      targetTerminalId: target.terminal.id,
      targetDirPath: args.targetDirPath,
      conflictStrategy: args.conflictStrategy,
      requireDistinctMachine: true,
      sessionId,
      ...present({ agentRunId }),
      toolMessageId: messageId,
      checkTarget,
      onSettled: tellRun.bind(undefined, background),
    });
    // The copy begins only after this turn, so the run knows of it before it can end.
    background.registerBackgroundFileTransfer?.(buildBackgroundTransferInput(transfer));
    return finishSubTool(
      context,
      toText({
        message: 'File copy started asynchronously. Do not assume it has completed.',
        transfer: summarizeTransfer(transfer),
        next_step: `Use read_file_transfer_status with transferId=${JSON.stringify(transfer.id)} to check progress or final status.`,
        failure_caution:
          'If the final status is error or cancelled, the target directory may contain incomplete files. Verify, retry, or clean them up before reading or using them as complete.',
      }),
    );
  } catch (error) {
    return finishSubTool(context, `Error: ${messageOf(error)}`);
  }
}

export const readFileTransferStatusSchema = z.object({
  transferId: z
    .string()
    .optional()
    .describe(
      'The transfer id returned by copy_between_tabs. Leave it out to list the active transfers of this agent run.',
    ),
  includeCompleted: z
    .boolean()
    .default(true)
    .describe('Whether a listing includes completed, failed and cancelled transfers'),
});

export async function readFileTransferStatus(
  { transferId, includeCompleted }: z.infer<typeof readFileTransferStatusSchema>,
  { fileTransferService, sessionId, agentRunId }: ToolExecutionContext,
): Promise<string> {
  if (!fileTransferService) return NO_SERVICE;
  if (transferId) {
    const transfer = fileTransferService.getTransfer(transferId);
    return transfer
      ? toText({ transfer: summarizeTransfer(transfer) })
      : `Error: File transfer not found: ${transferId}`;
  }
  const transfers = fileTransferService.listTransfers({
    includeCompleted,
    origin: 'agent',
    ...present({ sessionId, agentRunId }),
  });
  return toText({ transfers: transfers.map(summarizeTransfer) });
}

function findSide(
  context: ToolExecutionContext,
  tabIdOrName: string,
  label: string,
  operation: string,
): TerminalToolResolution {
  const resolution = resolveTerminalForTool(context, tabIdOrName, label);
  if (!resolution.ok) return resolution;
  const message = checkFilesystemForTool(resolution, operation, label);
  return message === undefined ? resolution : { ok: false, message };
}

/** Has everything judged that the names of the copies tell, and answers what must still be looked at when all are known. */
async function askAboutSides(
  source: { terminal: TerminalRecord },
  { terminal }: { terminal: TerminalRecord },
  { targetDirPath, sourcePaths }: z.infer<typeof copyBetweenTabsSchema>,
  context: ToolExecutionContext,
): Promise<(path: string) => Promise<void>> {
  const { ownFiles } = context;
  const toolName = 'copy_between_tabs';
  const tabName = terminalDisplayName(terminal);
  const sourceTab = { terminalId: source.terminal.id, tabName: terminalDisplayName(source.terminal) };
  await askAboutOwnFiles({ ...sourceTab, toolName, paths: sourcePaths, copiedTo: tabName }, context);

  const paths = sourcePaths.map((path) =>
    joinPathForOs(targetDirPath, basenamePathForOs(path), terminal.remoteOs),
  );
  const write = { terminalId: terminal.id, tabName, toolName, paths };
  await checkStartFiles(write, context);
  const wasAsked = await askAboutOwnFiles(write, context);
  // A copied directory may hold names that lead there, by which nobody has been asked.
  return async (path) => {
    if (wasAsked || !(await ownFiles.includes(path))) return;
    throw new Error(
      `${path} leads to where Tovrel keeps its own rules, settings and secrets. Copy to it by itself, so that the user is asked.`,
    );
  };
}

function tellRun(background: BackgroundReports, transfer: FileTransferTaskSnapshot): void {
  const record = {
    ...buildBackgroundTransferInput(transfer),
    status: transfer.status as FinishedFileTransfer['status'],
    ...present({ error: transfer.errorMessage || undefined }),
  };
  // The run may end its turn on the notice, so by then the transfer must count as finished.
  background.completeBackgroundFileTransfer?.(record);
  background.enqueueQueuedInsertion?.(buildFileTransferFinishedInsertion(record));
}

function buildBackgroundTransferInput(transfer: FileTransferTaskSnapshot): BackgroundFileTransferInput {
  return {
    transferId: transfer.id,
    sourceTerminalId: transfer.sourceTerminalId,
    sourceTerminalName: transfer.sourceTerminalName,
    targetTerminalId: transfer.targetTerminalId,
    targetTerminalName: transfer.targetTerminalName,
    sourcePaths: transfer.sourcePaths,
    targetDirPath: transfer.targetDirPath,
    itemNames: transfer.itemNames,
  };
}

/** A transfer as the model reads it, always with its keys in this order. */
function summarizeTransfer(transfer: FileTransferTaskSnapshot) {
  const mayBeIncomplete = transfer.status === 'error' || transfer.status === 'cancelled';
  return {
    transfer_id: transfer.id,
    origin: transfer.origin,
    status: transfer.status,
    source_terminal_id: transfer.sourceTerminalId,
    source_terminal_name: transfer.sourceTerminalName,
    source_machine_identity: transfer.sourceMachineIdentity,
    target_terminal_id: transfer.targetTerminalId,
    target_terminal_name: transfer.targetTerminalName,
    target_machine_identity: transfer.targetMachineIdentity,
    target_dir_path: transfer.targetDirPath,
    item_names: transfer.itemNames,
    conflict_strategy: transfer.conflictStrategy,
    bytes_done: transfer.bytesDone,
    total_bytes: transfer.totalBytes,
    transferred_files: transfer.transferredFiles,
    total_files: transfer.totalFiles,
    percent: transfer.percent,
    message: transfer.message,
    error_message: transfer.errorMessage,
    ...(mayBeIncomplete && {
      target_output_may_be_incomplete: true,
      caution:
        'The target directory may contain incomplete files from the failed or cancelled transfer. Verify, retry, or clean them up before reading or using them as complete.',
    }),
    created_at: transfer.createdAt,
    updated_at: transfer.updatedAt,
    completed_at: transfer.completedAt,
  };
}

function toText(answer: object): string {
  return JSON.stringify(answer, null, 2);
}
