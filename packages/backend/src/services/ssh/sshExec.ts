import type { Client, ClientChannel } from 'ssh2';

export const DEFAULT_EXEC_TIMEOUT_MS = 6000;

/**
 * Runs a command beside the shell and collects its output; its exit status does not matter. A command that outlives
 * the limit is killed, because a server allows only few sessions at once.
 */
export function execCollect(
  client: Client,
  command: string,
  timeoutMs = DEFAULT_EXEC_TIMEOUT_MS,
  stdin?: string,
): Promise<{ stdout: string; stderr: string }> {
  return new Promise((resolve, reject) => {
    let channel: ClientChannel | undefined;
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      if (channel) stopCommand(channel);
      reject(new Error(`exec timeout: ${command}`));
    }, timeoutMs);
    const fail = (error: Error) => {
      clearTimeout(timer);
      reject(error);
    };

    startCommand(client, command).then((opened) => {
      channel = opened;
      if (isLate) return stopCommand(opened);
      const stdout: Buffer[] = [];
      const stderr: Buffer[] = [];
      opened.on('data', (chunk: Buffer) => stdout.push(chunk));
      opened.stderr.on('data', (chunk: Buffer) => stderr.push(chunk));
      opened.on('error', fail);
      opened.on('close', () => {
        clearTimeout(timer);
        resolve({ stdout: Buffer.concat(stdout).toString(), stderr: Buffer.concat(stderr).toString() });
      });
      if (stdin !== undefined) opened.end(stdin);
    }, fail);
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

  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      starting.then(stopCommand, () => {});
      reject(new Error(`exec timeout: ${command}`));
    }, timeoutMs);
  });
  try {
    return readOutput(await Promise.race([starting, limit]), command);
  } finally {
    clearTimeout(timer);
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

async function* readOutput(channel: ClientChannel, command: string): AsyncGenerator<Uint8Array> {
  let exitCode: number | null | undefined;
  let isClosed = false;
  let failure: Error | undefined;
  let wake = () => {};
  channel.stderr.resume();
  channel.on('readable', () => wake());
  channel.on('exit', (code: number | null) => {
    exitCode = code;
  });
  channel.on('error', (error: Error) => {
    failure = error;
    wake();
  });
  channel.on('close', () => {
    isClosed = true;
    wake();
  });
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
