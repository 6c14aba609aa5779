import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { GatewayClient } from './GatewayClient.ts';
import { HOST_FLAGS } from './hostFlags.ts';
import { findFreePort } from './network/findFreePort.ts';
import { temporaryDirectory } from './temporaryDirectory.ts';

const MAIN = join(import.meta.dirname, '../../../apps/korbackend/src/main.ts');

/** The last line that a server prints at its start, or its reason for not starting. */
const IS_STARTED = /Access token file|Fatal startup error|is taken/;

export interface StartedServer {
  pid: number;
  url: string;
  dataDir: string;
  /** Everything that the server has printed. */
  output(): string;
  /** Resolves once the server has printed the text. */
  printed(text: string): Promise<void>;
  connect(headers?: Record<string, string>): Promise<GatewayClient>;
  /** Ends the process; answers its exit code, or null when the signal ended it. */
  stop(signal?: NodeJS.Signals): Promise<number | null>;
}

/** Runs the headless server as a process of its own, as its users do, on a free port and a directory of its own. */
export async function startServer(
  t: TestContext,
  { dataDir = temporaryDirectory(t), env = {} }: { dataDir?: string; env?: NodeJS.ProcessEnv } = {},
): Promise<StartedServer> {
  const port = await findFreePort();
  // By one pipe the output comes in the order in which it was written, warnings included.
  const child = spawn('/bin/sh', ['-c', 'exec "$@" 2>&1', 'sh', process.execPath, ...HOST_FLAGS, MAIN], {
    cwd: dataDir,
    env: {
      PATH: process.env.PATH,
      HOME: dataDir,
      TMPDIR: dataDir,
      KORBACKEND_DATA_DIR: dataDir,
      KORBACKEND_WS_PORT: String(port),
      KORBACKEND_TERMINAL_SHELL: '/bin/bash',
      ...env,
    },
    stdio: 'pipe',
  });
  const exited = once(child, 'exit') as Promise<[number | null]>;
  t.after(async () => {
    child.kill('SIGKILL');
    await exited;
  });
  let output = '';
  const started = new Promise<void>((resolve) => {
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      if (IS_STARTED.test(output)) resolve();
    });
  });
  const exitedEarly = exited.then(([code]) => {
    throw new Error(`The server has ended with code ${code} at its start:\n${output}`);
  });
  await Promise.race([started, exitedEarly]);
  // Another process was faster with the port.
  if (output.includes('is taken')) {
    child.kill('SIGKILL');
    return startServer(t, { dataDir, env });
  }
  return {
    pid: child.pid!,
    url: `http://127.0.0.1:${port}`,
    dataDir,
    output: () => output,
    async printed(text) {
      while (!output.includes(text)) await once(child.stdout, 'data');
    },
    connect: (headers) => GatewayClient.connect(`ws://127.0.0.1:${port}/`, headers),
    async stop(signal = 'SIGTERM') {
      child.kill(signal);
      const [code] = await exited;
      return code;
    },
  };
}
