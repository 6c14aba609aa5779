import { quoteUnixWord } from '../../../../util/text/quoteUnixWord.ts';
import type { ExecOnSessionResult } from '../../../terminal/TerminalBackend.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import type { TransferCancellation } from '../transferCancellation.ts';
import type { TransferSide } from '../transferSides.ts';

/** Reads a file of a Unix machine as one continuous stream, joined into pieces worth sending. */
export async function* readByCommand(
  terminals: TerminalService,
  { terminalId }: TransferSide,
  path: string,
  pieceBytes: number,
  cancellation: TransferCancellation,
): AsyncGenerator<Uint8Array> {
  const opening = terminals.execOnTerminal(terminalId, catCommand(path), 0, { streamStdout: true });
  const result = await cancellation
    .awaitWithCancellation(() => opening)
    .catch((error) => {
      void opening.then(stopReading).catch(() => {});
      throw error;
    });
  const stdoutStream = result?.stdoutStream;
  if (!stdoutStream) throw new Error(`The content of ${path} cannot be streamed.`);

  const output = stdoutStream[Symbol.asyncIterator]();
  let parts: Uint8Array[] = [];
  let length = 0;
  try {
    while (true) {
      const { done, value } = await cancellation.awaitWithCancellation(() => output.next());
      if (done) break;
      parts.push(value);
      length += value.length;
      if (length < pieceBytes) continue;
      yield Buffer.concat(parts, length);
      parts = [];
      length = 0;
    }
  } finally {
    // On a dead line this ends only with the connection.
    void output.return?.().catch(() => {});
  }
  if (length > 0) yield Buffer.concat(parts, length);
}

/** A command that nobody reads would hold one of the few channels of its connection. */
async function stopReading(result: ExecOnSessionResult | null): Promise<void> {
  if (!result?.stdoutStream) return;
  for await (const _ of result.stdoutStream) break;
}

/** Runs the program itself, whatever the start files call by its name. */
function catCommand(path: string): string {
  // A leading hyphen would make the path an option.
  const operand = path.startsWith('-') ? `./${path}` : path;
  return `exec cat ${quoteUnixWord(operand)}`;
}
