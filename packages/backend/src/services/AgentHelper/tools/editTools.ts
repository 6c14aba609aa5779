import type { AgentEvent } from '@tovrel/shared/chat/agentEvents.ts';
import { fileChangedMessage } from '@tovrel/shared/terminals/fileChanged.ts';
import { parseTerminalScopedFilePath } from '@tovrel/shared/terminals/terminalScopedFilePath.ts';
import {
  EDIT_FILE_TOOL_NAME,
  type FileMutationToolName,
  LEGACY_CREATE_OR_EDIT_TOOL_NAME,
  WRITE_FILE_TOOL_NAME,
} from '@tovrel/shared/tools/toolCapabilities.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { abortIfNeeded } from '../../../util/async/abort.ts';
import { KeyedTurns } from '../../../util/async/KeyedTurns.ts';
import { looksBinary } from '../../../util/disk/looksBinary.ts';
import { overwriteFile } from '../../files/content/overwriteFile.ts';
import { decodesWithoutLoss, decodeTextBytes, encodeOver } from '../../files/content/textDetection.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import { AmbiguousQuoteError, replace } from '../textReplacement/replace.ts';
import { hostKeyForTab } from './commands/hostConcurrency.ts';
import { askAboutOwnFiles } from './files/askAboutOwnFiles.ts';
import { checkStartFiles } from './files/checkStartFiles.ts';
import { MAX_OLD_FILE_BYTES, SeenFile } from './files/SeenFile.ts';
import { createUnifiedDiff, trimDiff } from './files/unifiedDiff.ts';
import { noteFilePlace, placeFiles } from './tabPlaces.ts';
import { reportToolCall } from './toolEvents.ts';
import { checkFilesystemForTool, resolveTerminalForTool, tabArgument, toToolTab } from './toolTabs.ts';

const BYTE_ORDER_MARK = '\uFEFF';

/** What `read_file` puts before each line, and models quote with it, of an empty one without the blank. */
const LINE_NUMBER = /^\d{5,}\|(?: |$)/;
const LINE_NUMBERS = /^\d{5,}\|(?: |$)/gm;

/** The names of the files, which whoever is asked has read already. */
const DIFF_HEADER = /^--- .*\n\+\+\+ .*\n/;

const EMPTY_OLD_STRING = 'oldString must not be empty; use write_file to create or overwrite full files.';
const PATH_RULE =
  'Use an absolute path when possible; a relative path resolves from the working directory of the terminal tab.';

export const writeFileSchema = z.object({
  tabIdOrName: tabArgument,
  filePath: z.string().describe(`The file to write. ${PATH_RULE}`),
  content: z.string().describe('The full content to write. It overwrites the existing content.'),
});

export const editFileSchema = z.object({
  tabIdOrName: tabArgument,
  filePath: z.string().describe(`The file to edit. ${PATH_RULE}`),
  oldString: z
    .string()
    .min(1, EMPTY_OLD_STRING)
    .describe(
      'The exact text to replace. It must match the file precisely, including indentation and line breaks, with enough surrounding context to be unique.',
    ),
  newString: z
    .string()
    .describe('The replacement text. It must differ from oldString; keep the indentation consistent.'),
  replaceAll: z
    .boolean()
    .optional()
    .describe('Replace all occurrences of oldString (default false), for safe bulk renames.'),
});

/** The former combined tool, which is carried out but no longer offered. */
export const writeAndEditSchema = z
  .object({
    tabIdOrName: tabArgument,
    filePath: z.string().describe(`The file to edit or write. ${PATH_RULE}`),
    content: z.string().optional().describe('Full content to write (write mode)'),
    oldString: z.string().optional().describe('Exact text to replace (edit mode)'),
    newString: z.string().optional().describe('Replacement text (edit mode)'),
    replaceAll: z.boolean().optional().describe('Replace all occurrences in edit mode'),
  })
  .superRefine(({ content, oldString, newString }, check) => {
    const refuse = (message: string) => check.addIssue({ code: 'custom', message });
    if (content && (oldString || newString)) {
      refuse('Provide either content (write) OR oldString/newString (edit), not both.');
    } else if (!content && (oldString === undefined) !== (newString === undefined)) {
      refuse('Both oldString and newString are required for edit mode.');
    } else if (content === undefined && oldString === undefined) {
      refuse('Provide content for write mode or oldString/newString for edit mode.');
    }
  });

type WriteFileArgs = z.infer<typeof writeFileSchema>;
type EditFileArgs = z.infer<typeof editFileSchema>;
type WriteAndEditArgs = z.infer<typeof writeAndEditSchema>;

/** Creates a file or replaces its whole content. */
export function writeFile(
  args: WriteFileArgs,
  context: ToolExecutionContext,
  toolName: FileMutationToolName = WRITE_FILE_TOOL_NAME,
): Promise<string> {
  return runFileMutationTool(args, context, toolName, 'write files through this terminal', (target) =>
    runWriteTool(target, args.content),
  );
}

/** Replaces one piece of text in a file, or every occurrence of it. */
export function editFile(
  args: EditFileArgs,
  context: ToolExecutionContext,
  toolName: FileMutationToolName = EDIT_FILE_TOOL_NAME,
): Promise<string> {
  return runFileMutationTool(args, context, toolName, 'edit files through this terminal', (target) =>
    runEditTool(target, args),
  );
}

export async function writeAndEdit(args: WriteAndEditArgs, context: ToolExecutionContext): Promise<string> {
  const call = normalizeLegacyWriteAndEditArgs(args);
  return call.mode === 'write'
    ? writeFile(call.args, context, LEGACY_CREATE_OR_EDIT_TOOL_NAME)
    : editFile(call.args, context, LEGACY_CREATE_OR_EDIT_TOOL_NAME);
}

function normalizeLegacyWriteAndEditArgs({
  content,
  oldString,
  newString,
  replaceAll,
  ...file
}: WriteAndEditArgs): { mode: 'write'; args: WriteFileArgs } | { mode: 'edit'; args: EditFileArgs } {
  if (content !== undefined && !oldString && !newString) return { mode: 'write', args: { ...file, content } };
  if (oldString === undefined || newString === undefined) {
    throw new Error('Provide content for write mode or oldString/newString for edit mode.');
  }
  if (oldString) return { mode: 'edit', args: { ...file, oldString, newString, replaceAll } };
  if (!newString) {
    throw new Error('Provide content for write mode or a non-empty oldString for edit mode.');
  }
  return { mode: 'write', args: { ...file, content: newString } };
}

interface FileTarget {
  terminalService: TerminalService;
  terminalId: string;
  filePath: string;
  signal?: AbortSignal;
  listReadTexts?: ToolExecutionContext['listReadTexts'];
  seen: SeenFile;
  /** Has the change judged where the file decides what may run, and answers whether that took time. */
  askFirst(describe: () => string): Promise<boolean>;
}

interface FileMutationResult {
  output: string;
  diff: string;
  action: 'created' | 'edited';
}

/** Changes to one file take turns: of two that begin with the same content, the later one would undo the other. */
const turns = new KeyedTurns();

/** Finds the tab, runs the change, and reports it once, whatever came of it. */
async function runFileMutationTool(
  args: { tabIdOrName: string; filePath: string },
  context: ToolExecutionContext,
  toolName: FileMutationToolName,
  unavailableOperation: string,
  change: (target: FileTarget) => Promise<FileMutationResult>,
): Promise<string> {
  const { sessionId, messageId, sendEvent, signal, terminalService, listReadTexts } = context;
  const scoped = parseTerminalScopedFilePath(args.filePath);
  const filePath = scoped?.filePath ?? args.filePath;
  abortIfNeeded(signal);
  const resolution = resolveTerminalForTool(context, scoped?.terminalId ?? args.tabIdOrName);
  if (!resolution.ok) {
    reportToolCall(context, toolName, args, resolution.message);
    return resolution.message;
  }

  type FileEdit = Omit<
    Extract<AgentEvent, { type: 'file_edit' }>,
    'type' | 'messageId' | 'toolName' | 'tabName' | 'filePath'
  >;
  const { terminal } = resolution;
  const tab = await placeFiles(context, toToolTab(terminal));
  const tabName = tab.place;
  const report = (edit: FileEdit) => {
    sendEvent(sessionId, { type: 'file_edit', messageId, toolName, tabName, filePath, ...edit });
    return edit.output;
  };
  const unavailable = checkFilesystemForTool(resolution, unavailableOperation);
  if (unavailable) return report({ output: unavailable, action: 'error', diff: '' });
  const file = `${hostKeyForTab(terminal, terminalService.getTerminalConfig(terminal.id))}:${filePath}`;
  try {
    const result = await turns.take([file], async () =>
      change({
        ...{ terminalService, terminalId: terminal.id, filePath, signal, listReadTexts },
        seen: await SeenFile.find(context, terminal.id, filePath),
        askFirst: async (describe) => {
          const write = { terminalId: terminal.id, tabName, toolName, paths: [filePath], describe };
          return (await askAboutOwnFiles(write, context)) || (await checkStartFiles(write, context));
        },
      }),
    );
    return report({
      ...result,
      output: noteFilePlace(context, tab) + formatFileMutationOutput(filePath, result),
    });
  } catch (error) {
    return report({ output: messageOf(error), action: 'error', diff: '' });
  }
}

function formatFileMutationOutput(filePath: string, { output, diff, action }: FileMutationResult): string {
  const headline = `${action === 'created' ? 'Created' : 'Edited'} file: ${filePath}\n${output}`;
  return diff ? `${headline}\n\n${diff}` : headline;
}

async function runWriteTool(target: FileTarget, content: string): Promise<FileMutationResult> {
  const { terminalService, terminalId, filePath, seen } = target;
  const { exists, size = 0 } = await statTarget(target);
  const isComparable = size <= MAX_OLD_FILE_BYTES;
  const readOld = async () => (exists ? terminalService.readFile(terminalId, filePath) : new Uint8Array());
  const oldBytes = isComparable ? await readOld() : undefined;
  if (exists && oldBytes && seen.isOutdatedBy(oldBytes)) throw new Error(fileChangedMessage(filePath));
  const data = encodeOver(filePath, content, oldBytes);
  const isText = oldBytes && !looksBinary(oldBytes);
  const diff = isText ? createUnifiedDiff(filePath, decodeTextBytes(oldBytes), content) : '';
  await overwrite(target, data, oldBytes, () => diff || content);
  seen.noteWritten(data);
  const isConverted = isText && !decodesWithoutLoss(oldBytes);
  const note = isConverted ? ' Its old text was in another encoding; it is UTF-8 now.' : '';
  const action = exists ? 'edited' : 'created';
  return { output: `Wrote file successfully.${note}`, diff: trimDiff(diff), action };
}

async function runEditTool(
  target: FileTarget,
  { oldString, newString, replaceAll = false }: Pick<EditFileArgs, 'oldString' | 'newString' | 'replaceAll'>,
): Promise<FileMutationResult> {
  const { terminalService, terminalId, filePath, signal, listReadTexts, seen } = target;
  if (!filePath) throw new Error('filePath is required');
  if (!oldString) throw new Error(EMPTY_OLD_STRING);
  if (oldString === newString) throw new Error('oldString and newString must be different');
  const { exists, size = 0 } = await statTarget(target);
  if (!exists) throw new Error(`File not found: ${filePath}`);
  if (size > MAX_OLD_FILE_BYTES) {
    throw new Error(
      `File is too large to edit: ${filePath} has ${size} bytes, and edit_file takes at most ${MAX_OLD_FILE_BYTES}. The file was not changed.`,
    );
  }
  const oldBytes = await terminalService.readFile(terminalId, filePath);
  const oldText = decodeForEditing(oldBytes, filePath);
  abortIfNeeded(signal);

  // A byte order mark is no part of the first line, so no edit may take it away or double it.
  const mark = oldText.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const unmarked = (text: string) => (text.startsWith(mark) ? text.slice(mark.length) : text);
  // Models quote and write lines that end in a line feed, whatever those of the file do.
  const isCrLf = oldText.includes('\r\n') && !/(?<!\r)\n/.test(oldText);
  const plain = (text: string) => (isCrLf ? normalizeLineEndings(unmarked(text)) : unmarked(text));
  const isNumbered =
    oldString.split('\n').every((line) => line === '' || LINE_NUMBER.test(line)) &&
    !oldText.includes(oldString);
  const quoted = (text: string) => plain(isNumbered ? text.replaceAll(LINE_NUMBERS, '') : text);
  const findTextAsRead = (quote: string) =>
    listReadTexts?.()
      .map((text) => normalizeLineEndings(text.replaceAll(LINE_NUMBERS, '')))
      .find((text) => text.includes(quote));
  const edited = await replace(
    plain(oldText),
    quoted(oldString),
    quoted(newString),
    replaceAll,
    findTextAsRead,
  ).catch((error) => {
    throw error instanceof AmbiguousQuoteError ? new Error(`${error.message} ${error.whereabouts}`) : error;
  });
  const newText = mark + (isCrLf ? edited.replaceAll('\n', '\r\n') : edited);
  await overwrite(target, newText, oldBytes, () => createUnifiedDiff(filePath, oldText, newText) || newText);
  seen.noteEdit(oldBytes, newText);
  const storedText = await readBack(target, newText);
  const diff = createUnifiedDiff(filePath, normalizeLineEndings(oldText), normalizeLineEndings(storedText));
  return { output: 'Edit applied successfully.', diff: trimDiff(diff), action: 'edited' };
}

async function overwrite(
  target: FileTarget,
  data: string | Uint8Array,
  oldBytes: Uint8Array | undefined,
  describe: () => string,
): Promise<void> {
  const { terminalService, terminalId, filePath, signal, askFirst } = target;
  abortIfNeeded(signal);
  await askFirst(() => describe().replace(DIFF_HEADER, ''));
  await overwriteFile(terminalService, terminalId, filePath, data, oldBytes);
}

async function statTarget({ terminalService, terminalId, filePath, signal }: FileTarget) {
  if (!filePath) throw new Error('filePath is required');
  const stat = await terminalService.statFile(terminalId, filePath);
  abortIfNeeded(signal);
  if (stat.isDirectory) throw new Error(`Path is a directory, not a file: ${filePath}`);
  return stat;
}

/** Refuses what would not come back byte for byte where the edit does not touch it. */
function decodeForEditing(bytes: Uint8Array, filePath: string): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new Error(
      `File is not valid UTF-8 text: ${filePath}. edit_file would change bytes outside the replaced text, so the file was not changed.`,
    );
  }
}

/** What the file holds after the write; the edit has succeeded whether or not that can be seen. */
async function readBack(
  { terminalService, terminalId, filePath }: FileTarget,
  writtenText: string,
): Promise<string> {
  try {
    return Buffer.from(await terminalService.readFile(terminalId, filePath)).toString('utf8');
  } catch {
    return writtenText;
  }
}

function normalizeLineEndings(text: string): string {
  return text.replaceAll('\r\n', '\n');
}
