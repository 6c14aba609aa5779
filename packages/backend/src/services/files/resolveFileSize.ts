import type { TerminalService } from '../terminal/TerminalService.ts';
import { TransferCancellation } from './transfer/transferCancellation.ts';

/** The size of a file whose status does not tell it. */
export async function resolveFileSize(
  terminals: TerminalService,
  terminalId: string,
  path: string,
  cancellation = new TransferCancellation(),
): Promise<number> {
  const { totalSize } = await cancellation.awaitWithCancellation(() =>
    terminals.readFileChunk(terminalId, path, 0, 1),
  );
  cancellation.check();
  return Math.max(0, totalSize);
}
