import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { fileChangedMessage } from '@tovrel/shared/terminals/fileChanged.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { KeyedTurns } from '../../../util/async/KeyedTurns.ts';
import { refuseSpecialTarget } from '../../terminal/fileSystemEntries.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { WholeFileError } from '../../terminal/WholeFileError.ts';

/** Whoever changes a file begins with what the one before has left there. */
const turns = new KeyedTurns();

/** Lets nobody else write the file, by whichever tab and link, until `task` is done. */
export async function inTurnFor<T>(
  terminals: TerminalService,
  terminalId: string,
  filePath: string,
  task: () => Promise<T>,
): Promise<T> {
  const path = await terminals.realPath(terminalId, filePath);
  return turns.take([`${terminals.getTransferMachineIdentity(terminalId)} ${path}`], task);
}

/**
 * Puts `data` into a file that still holds `oldBytes`, where these are known; a missing file holds none. Fails when somebody
 * else has changed it since.
 */
export function overwriteFile(
  terminals: TerminalService,
  terminalId: string,
  filePath: string,
  data: string | Uint8Array,
  oldBytes: Uint8Array | undefined,
): Promise<void> {
  return inTurnFor(terminals, terminalId, filePath, async () => {
    // A file that may be written but not read is written all the same.
    const bytes = oldBytes && (await terminals.readFile(terminalId, filePath).catch(() => undefined));
    if (bytes && Buffer.compare(bytes, oldBytes) !== 0) throw new Error(fileChangedMessage(filePath));
    await writeOver(terminals, terminalId, filePath, data, oldBytes);
  });
}

/**
 * Writes a file within its turn. Where it had to be written in place and that fails half-way, as on a full disk, `oldBytes`
 * go back into the room that they had; the failure says what the file holds now. Behind a lost connection they cannot, and
 * are kept on this machine instead.
 */
export async function writeOver(
  terminals: TerminalService,
  terminalId: string,
  filePath: string,
  data: string | Uint8Array,
  oldBytes: Uint8Array | undefined,
): Promise<void> {
  const before = oldBytes?.length ? undefined : await terminals.statFile(terminalId, filePath);
  if (before) refuseSpecialTarget(filePath, before);
  try {
    if (typeof data === 'string') await terminals.writeFile(terminalId, filePath, data);
    else await terminals.writeFileBytes(terminalId, filePath, data);
  } catch (error) {
    if (error instanceof WholeFileError) throw error;
    const isUnchanged = async () => {
      if (before) return isDeepStrictEqual(await terminals.statFile(terminalId, filePath), before);
      return Buffer.compare(await terminals.readFile(terminalId, filePath), oldBytes!) === 0;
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
