/*
 * Runs nats-server as a child process for one test. Port and store directory are chosen once, so a
 * test can `kill` the server and `start` it again at the same URL with what it had stored.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import type { TestContext } from 'node:test';
import { requirePrograms } from '../lacks.ts';
import { temporaryDirectory } from '../temporaryDirectory.ts';
import { findFreePort } from './findFreePort.ts';

await requirePrograms('nats-server');

/** A real NATS server with JetStream on a loopback port; it is not running until `start`. */
export async function prepareNatsServer(t: TestContext, flags: string[] = []) {
  const port = await findFreePort();
  let server: ChildProcess | undefined;
  const kill = async () => {
    // A process that has already ended takes no signal and sends no second `exit` to wait for.
    if (server?.kill('SIGKILL')) await once(server, 'exit');
    server = undefined;
  };
  t.after(kill);
  const store = temporaryDirectory(t);
  const start = () =>
    new Promise<void>((resolve, reject) => {
      let log = '';
      server = spawn('nats-server', ['-a', '127.0.0.1', '-p', `${port}`, '-js', '-sd', store, ...flags]);
      server.on('error', reject).on('exit', () => reject(new Error(`nats-server has ended:\n${log}`)));
      server.stderr?.on('data', (text) => {
        // Gathered, because the awaited words may arrive in two pieces.
        log += text;
        if (log.includes('Server is ready')) resolve();
      });
    });
  return { url: `nats://127.0.0.1:${port}`, start, kill };
}
