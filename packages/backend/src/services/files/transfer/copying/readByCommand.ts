import { randomUUID } from 'node:crypto';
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
  const mark = randomUUID();
  const command = `printf %s ${mark}; ${catCommand(path)}`;
  const opening = terminals.execOnTerminal(terminalId, command, 0, { streamStdout: true });
  const result = await cancellation
    .awaitWithCancellation(() => opening)
    .catch((error) => {
      void opening.then(stopReading).catch(() => {});
      throw error;
    });
  const stdoutStream = result?.stdoutStream;
  if (!stdoutStream) throw new Error(`The content of ${path} cannot be streamed.`);

  const output = readBehind(mark, stdoutStream);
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
    void output.return(undefined).catch(() => {});
  }
  if (length > 0) yield Buffer.concat(parts, length);
}

/** The start files of a shell may print something too, and do so before the command. */
async function* readBehind(mark: string, output: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let isFound = false;
  let seen = Buffer.alloc(0);
  for await (const chunk of output) {
    if (isFound) {
      yield chunk;
      continue;
    }
    seen = Buffer.concat([seen.subarray(-mark.length), chunk]);
    const start = seen.indexOf(mark);
    if (start === -1) continue;
    isFound = true;
    yield seen.subarray(start + mark.length);
  }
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
