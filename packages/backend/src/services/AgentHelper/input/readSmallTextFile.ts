import { readFile, stat } from 'node:fs/promises';
import type { TerminalScopedFile } from '@tovrel/shared/terminals/terminalScopedFilePath.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { detectFileKind, isBinaryFile } from '../../../util/disk/fileKinds.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';

const log = logger('InputParseHelper');

/** Files of this size and more are left for the model to read with its tools. */
const FILE_SIZE_LIMIT = 4000;

export type FileTerminals = Pick<TerminalService, 'statFile' | 'readFile'>;

/** The text of a small file on the host that runs the agent; nothing for any other file. */
export async function readSmallTextFileViaLocalPath(filePath: string): Promise<string | undefined> {
  try {
    const stats = await stat(filePath);
    if (!stats.isFile() || stats.size >= FILE_SIZE_LIMIT) return undefined;
    return decodeSmallText(filePath, await readFile(filePath));
  } catch (error) {
    log.warn(`Failed to read local file: ${filePath}`, error);
    return undefined;
  }
}

/** The text of a small file on a tab's machine; nothing for any other file. */
export async function readSmallTextFileViaTerminal(
  terminalService: FileTerminals,
  { terminalId, filePath }: TerminalScopedFile,
): Promise<string | undefined> {
  try {
    const { exists, isDirectory, size = 0 } = await terminalService.statFile(terminalId, filePath);
    if (!exists || isDirectory || size >= FILE_SIZE_LIMIT) return undefined;
    return decodeSmallText(filePath, await terminalService.readFile(terminalId, filePath));
  } catch (error) {
    log.warn(`Failed to read terminal-scoped file: terminal=${terminalId} path=${filePath}`, error);
    return undefined;
  }
}

function decodeSmallText(filePath: string, bytes: Uint8Array): string | undefined {
  // The kernel's own files report no size, so the length counts once more.
  if (bytes.length >= FILE_SIZE_LIMIT || detectFileKind(filePath, bytes) !== 'text') return undefined;
  // Names say little about such small files; their bytes do.
  return isBinaryFile('', bytes) ? undefined : Buffer.from(bytes).toString('utf8');
}
