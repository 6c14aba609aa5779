import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { KeyedTurns } from '../../../util/async/KeyedTurns.ts';
import { refuseSpecialTarget } from '../../terminal/fileSystemEntries.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';

/** Two texts that are written to one file at once would become a mixture of both. */
const turns = new KeyedTurns();

/**
 * Writes a file in its place, which keeps its links, owner and mode. When that fails half-way, as on a full disk,
 * `oldBytes` go back into the room that they had; the failure says what the file holds now. Behind a lost connection
 * they cannot, and are kept on this machine instead.
 */
export async function overwriteFile(
  terminals: TerminalService,
  terminalId: string,
  filePath: string,
  data: string | Uint8Array,
  oldBytes: Uint8Array | undefined,
): Promise<void> {
  const path = await terminals.resolvePathForFileSystem(terminalId, filePath);
  const file = `${terminals.getTransferMachineIdentity(terminalId)} ${path}`;
  return turns.take([file], () => overwrite(terminals, terminalId, filePath, data, oldBytes));
}

async function overwrite(
  terminals: TerminalService,
  terminalId: string,
  filePath: string,
  data: string | Uint8Array,
  oldBytes: Uint8Array | undefined,
): Promise<void> {
  const before = oldBytes ? undefined : await terminals.statFile(terminalId, filePath);
  if (before) refuseSpecialTarget(filePath, before);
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
    if (isRestored) throw new Error(`${messageOf(error)}. The old content was put back.`, { cause: error });
    const copy = oldBytes?.length ? await keepCopy(oldBytes).catch(() => undefined) : undefined;
    const rescue = copy ? `. The machine that runs Tovrel keeps its old content in ${copy}` : '';
    throw new Error(`${messageOf(error)}. The file may be incomplete now: ${filePath}${rescue}`, {
      cause: error,
    });
  }
}

/** Answers the path of a file that only this user can read. */
async function keepCopy(bytes: Uint8Array): Promise<string> {
  const path = join(await mkdtemp(join(tmpdir(), 'tovrel-')), 'old-content');
  await writeFile(path, bytes);
  return path;
}
