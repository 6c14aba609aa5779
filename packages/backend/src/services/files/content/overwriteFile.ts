import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';

/**
 * Writes a file in its place, which keeps its links, owner and mode. When that fails half-way, as on a full disk,
 * `oldBytes` go back into the room that they had; the failure says what the file holds now.
 */
export async function overwriteFile(
  terminals: TerminalService,
  terminalId: string,
  filePath: string,
  data: string | Uint8Array,
  oldBytes: Uint8Array | undefined,
): Promise<void> {
  const before = oldBytes ? undefined : await terminals.statFile(terminalId, filePath);
  try {
    if (typeof data === 'string') await terminals.writeFile(terminalId, filePath, data);
    else await terminals.writeFileBytes(terminalId, filePath, data);
  } catch (error) {
    const isUnchanged = async () => {
      if (oldBytes) return Buffer.compare(await terminals.readFile(terminalId, filePath), oldBytes) === 0;
      return isDeepStrictEqual(await terminals.statFile(terminalId, filePath), before);
    };
    if (await isUnchanged().catch(() => false)) throw error;
    const restoring = oldBytes && terminals.writeFileBytes(terminalId, filePath, oldBytes);
    const isRestored = await restoring?.then(
      () => true,
      () => false,
    );
    const state = isRestored
      ? 'The old content was put back.'
      : `The file may be incomplete now: ${filePath}`;
    throw new Error(`${messageOf(error)}. ${state}`, { cause: error });
  }
}
