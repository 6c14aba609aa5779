import type { Client, ClientChannel } from 'ssh2';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';

export const DEFAULT_EXEC_TIMEOUT_MS = 6000;

/** Room for the process list of a machine with tens of thousands of processes. */
const MAX_OUTPUT_BYTES = 32 * 1024 * 1024;

interface CollectedOutput {
  stdout: string;
  stderr: string;
  /** As the login shell has handed it on. */
  exitCode?: number;
}

/**
 * Runs a command beside the shell and collects its output, whatever its exit status. A command that outlives
 * the limit or prints too much is killed, because a server allows only few sessions at once.
 */
export async function execCollect(
  client: Client,
  command: string,
  timeoutMs = DEFAULT_EXEC_TIMEOUT_MS,
  stdin?: string,
): Promise<CollectedOutput> {
  const starting = startCommand(client, command);
  try {
    return await withTimeLimit(
      starting.then((channel) => collectOutput(channel, stdin)),
      timeoutMs,
      `exec timeout: ${command}`,
    );
  } catch (error) {
    starting.then(stopCommand, () => {});
    throw error;
  }
}

function collectOutput(channel: ClientChannel, stdin?: string): Promise<CollectedOutput> {
  return new Promise((resolve, reject) => {
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    let outputBytes = 0;
    const collect = (chunks: Buffer[]) => (chunk: Buffer) => {
      chunks.push(chunk);
      outputBytes += chunk.length;
      if (outputBytes > MAX_OUTPUT_BYTES)
        reject(new Error(`The command printed over ${MAX_OUTPUT_BYTES} bytes.`));
    };
    channel.on('data', collect(output.stdout));
    channel.stderr.on('data', collect(output.stderr));
    channel.on('error', reject);
    channel.on('close', (code?: number | null) =>
      resolve({
        stdout: Buffer.concat(output.stdout).toString(),
        stderr: Buffer.concat(output.stderr).toString(),
        exitCode: code ?? undefined,
      }),
    );
    if (stdin !== undefined) channel.end(stdin);
  });
}

/**
 * Runs a command and hands its output on as it comes; the server waits while nobody reads. The limit, when above 0,
 * covers only the start. The output fails instead of ending when the command did not end well, so that a file read
 * this way is never taken for whole when it is not.
 */
export async function execStream(
  client: Client,
  command: string,
  timeoutMs: number,
): Promise<AsyncIterable<Uint8Array>> {
  const starting = startCommand(client, command);
  if (timeoutMs <= 0) return readOutput(await starting, command);
  try {
    return readOutput(await withTimeLimit(starting, timeoutMs, `exec timeout: ${command}`), command);
  } catch (error) {
    starting.then(stopCommand, () => {});
    throw error;
  }
}

function startCommand(client: Client, command: string): Promise<ClientChannel> {
  return new Promise((resolve, reject) => {
    client.exec(command, (error, channel) => (error ? reject(error) : resolve(channel)));
  });
}

function stopCommand(channel: ClientChannel): void {
  channel.signal('KILL');
  channel.close();
}

/** Watches the command from its start, however late the reader comes. */
function readOutput(channel: ClientChannel, command: string): AsyncIterable<Uint8Array> {
  let exitCode: number | null | undefined;
  let isClosed = false;
  let failure: Error | undefined;
  let wake = () => {};
  channel.stderr.resume();
  channel.on('readable', () => wake());
  channel.on('error', (error: Error) => {
    failure = error;
    wake();
  });
  // A short command's own exit event may have passed before anybody could listen; the closing repeats its code.
  channel.on('close', (code?: number | null) => {
    exitCode = code;
    isClosed = true;
    wake();
  });

  async function* read(): AsyncGenerator<Uint8Array> {
    try {
      while (true) {
        if (failure) throw failure;
        const chunk: Buffer | null = channel.read();
        if (chunk) {
          yield chunk;
        } else if (isClosed) {
          if (exitCode === 0) return;
          throw new Error(`The command ended with exit code ${exitCode ?? 'unknown'}: ${command}`);
        } else {
          await new Promise<void>((resolve) => {
            wake = resolve;
          });
        }
      }
    } finally {
      if (!isClosed) stopCommand(channel);
    }
  }
  return read();
}
