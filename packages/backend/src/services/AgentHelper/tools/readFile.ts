import type { ChatMessage } from '@tovrel/shared/chat/chatMessages.ts';
import { parseTerminalScopedFilePath } from '@tovrel/shared/terminals/terminalScopedFilePath.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import { abortIfNeeded, isAbortError } from '../../../util/async/abort.ts';
import { detectFileKind, isBinaryFile, isImageFile, readImageFile } from '../../../util/disk/fileKinds.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import type { ReadFileSupport } from '../utils/client/modelConfig.ts';
import { DEFAULT_WINDOW_LINES, toLineNumber, WINDOW_MAX_BYTES } from './files/LineWindow.ts';
import { readTextWindow } from './files/readTextWindow.ts';
import { SeenFile } from './files/SeenFile.ts';
import { noteFilePlace, placeFiles } from './tabPlaces.ts';
import {
  checkFilesystemForTool,
  resolveTerminalForTool,
  type TerminalToolResolution,
  tabArgument,
  toToolTab,
} from './toolTabs.ts';

const CHUNK_BYTES = 1024 * 1024;
/** PDFs and images are held whole, and grow by a third on their way to the model. */
const MAX_WHOLE_FILE_BYTES = 100 * 1024 * 1024;
/** Otherwise every slightly damaged PDF writes warnings to the console. */
const PDF_ERRORS_ONLY = 0;
/** Some PDFs have no line ends, and a window shows only the beginning of a very long line. */
const PDF_LINE = /.{1000}(?=.)/gu;
/** Files of the kernel report no size and end where reading them ends. */
const UNKNOWN_SIZE = Number.MAX_SAFE_INTEGER;

export const readFileSchema = z.object({
  tabIdOrName: tabArgument,
  filePath: z
    .string()
    .describe(
      'The path to read: absolute, relative to the working directory of the tab, or home-relative (starting with "~").',
    ),
  offset: z.number().optional().describe('The line number to start reading from (0-based).'),
  limit: z.number().optional().describe('The number of lines to read (defaults to 2000).'),
});

export interface ReadFileToolResult {
  resultText: string;
  /** An image follows the tool result as user input, behind an assistant message that completes the tool's turn. */
  imageMessage?: ChatMessage;
  meaningLessAIMessage?: ChatMessage;
}

interface FileSource {
  context: ToolExecutionContext;
  terminalId: string;
  filePath: string;
  size: number;
}

/** Reads one file of a tab's machine. */
export async function runReadFile(
  args: z.infer<typeof readFileSchema>,
  context: ToolExecutionContext,
  readFileSupport: ReadFileSupport,
): Promise<ReadFileToolResult> {
  const scoped = parseTerminalScopedFilePath(args.filePath);
  const filePath = scoped?.filePath ?? (args.filePath || 'unknown file');
  const resolution = resolveTerminalForTool(context, scoped?.terminalId ?? args.tabIdOrName);
  const tab = resolution.ok && (await placeFiles(context, toToolTab(resolution.terminal)));
  let result: ReadFileToolResult = { resultText: '' };
  let level: 'info' | 'warning' = 'warning';
  try {
    const source = await findFile(resolution, filePath, args, context);
    if (typeof source === 'string') result = { resultText: source };
    else {
      result = await readFoundFile(source, args, readFileSupport);
      if (tab) result.resultText = noteFilePlace(context, tab) + result.resultText;
      level = 'info';
    }
  } catch (error) {
    if (isAbortError(error)) throw error;
    result = { resultText: messageOf(error) };
  } finally {
    context.sendEvent(context.sessionId, {
      type: 'file_read',
      messageId: context.messageId,
      level,
      ...(tab && { tabName: tab.place }),
      filePath,
      input: JSON.stringify(args ?? {}),
      output: result.resultText,
    });
  }
  return result;
}

/** The file to read, or the answer that says why there is none. */
async function findFile(
  resolution: TerminalToolResolution,
  filePath: string,
  args: { filePath: string },
  context: ToolExecutionContext,
): Promise<FileSource | string> {
  if (!resolution.ok) return resolution.message;
  const unavailable = checkFilesystemForTool(resolution, 'read files through this terminal');
  if (unavailable) return unavailable;
  if (!args.filePath) return `File not found: ${filePath}`;
  abortIfNeeded(context.signal);
  const terminalId = resolution.terminal.id;
  const stat = await context.terminalService.statFile(terminalId, filePath);
  abortIfNeeded(context.signal);
  if (!stat.exists) return `File not found: ${filePath}`;
  if (stat.isDirectory) return `Path is a directory, not a file: ${filePath}`;
  // An SFTP server that opens a pipe without a writer answers nothing any more, for any file of the tab.
  if (stat.isSpecial) return `Path is a pipe, a socket or a device, not a file: ${filePath}`;
  return { context, terminalId, filePath, size: stat.size || UNKNOWN_SIZE };
}

async function readFoundFile(
  source: FileSource,
  args: { offset?: number; limit?: number },
  readFileSupport: ReadFileSupport,
): Promise<ReadFileToolResult> {
  const { filePath } = source;
  const head = await readChunk(source, 0);
  const offset = Math.max(0, toLineNumber(args.offset, 0));
  const limit = Math.max(0, toLineNumber(args.limit, DEFAULT_WINDOW_LINES));
  switch (detectFileKind(filePath, head)) {
    case 'pdf': {
      const text = await readPdfFile(await readWhole(source), source);
      // A whole manual would fill a model's window.
      if (Buffer.byteLength(text) <= WINDOW_MAX_BYTES) return { resultText: text };
      const lines = text.replaceAll(PDF_LINE, '$&\n');
      return { resultText: await readTextWindow([Buffer.from(lines)], offset, limit) };
    }
    case 'image':
      // A provider that refuses it would refuse every later request of the conversation too.
      if (!isImageFile(head))
        throw new Error(`File is not a PNG, JPEG, GIF or WEBP image, whatever its name says: ${filePath}`);
      if (!readFileSupport.image) throw new Error('Current model does not support image input.');
      return createImageResult(await readWhole(source), filePath);
    default:
      if (isBinaryFile(filePath, head)) throw new Error(`Cannot read binary file: ${filePath}`);
      return { resultText: await readTextWindow(await readWatched(source, head), offset, limit) };
  }
}

async function readChunk(source: FileSource, offset: number): Promise<Uint8Array> {
  const { context, terminalId, filePath, size } = source;
  const { chunk } = await context.terminalService.readFileChunk(terminalId, filePath, offset, CHUNK_BYTES, {
    totalSizeHint: size,
  });
  abortIfNeeded(context.signal);
  return chunk;
}

async function readWatched(source: FileSource, head: Uint8Array): Promise<AsyncGenerator<Uint8Array>> {
  const seen = await SeenFile.find(source.context, source.terminalId, source.filePath);
  return seen.watch(chunksFrom(source, head));
}

async function* chunksFrom(source: FileSource, head: Uint8Array): AsyncGenerator<Uint8Array> {
  let chunk = head;
  let offset = 0;
  while (chunk.length > 0) {
    yield chunk;
    offset += chunk.length;
    if (offset >= source.size) return;
    chunk = await readChunk(source, offset);
  }
}

async function readWhole({ context, terminalId, filePath, size }: FileSource): Promise<Uint8Array> {
  if (size !== UNKNOWN_SIZE && size > MAX_WHOLE_FILE_BYTES) {
    throw new Error(
      `File is too large to read whole: ${filePath} has ${size} bytes, and read_file takes PDFs and images of at most ${MAX_WHOLE_FILE_BYTES}.`,
    );
  }
  const bytes = await context.terminalService.readFile(terminalId, filePath);
  abortIfNeeded(context.signal);
  return bytes;
}

async function readPdfFile(bytes: Uint8Array, { context, filePath }: FileSource): Promise<string> {
  // Large, and most runs never read a PDF.
  const { extractText, getDocumentProxy } = await import('unpdf');
  const document = await getDocumentProxy(new Uint8Array(bytes), { verbosity: PDF_ERRORS_ONLY });
  const { text } = await extractText(document, { mergePages: true }).finally(() =>
    document.loadingTask.destroy(),
  );
  abortIfNeeded(context.signal);
  return text.trim() || `No extractable text found in PDF: ${filePath}`;
}

function createImageResult(bytes: Uint8Array, filePath: string): ReadFileToolResult {
  const { base64, mimeType } = readImageFile({ bytes, filePath });
  return {
    resultText: 'Image read successfully.',
    meaningLessAIMessage: { type: 'ai', data: { content: 'let me see' } },
    imageMessage: {
      type: 'human',
      data: {
        content: [
          { type: 'text', text: 'This is the image of the file that was read. Please Continue.' },
          { type: 'image_url', image_url: { url: `data:${mimeType};base64,${base64}` } },
        ],
      },
    },
  };
}
