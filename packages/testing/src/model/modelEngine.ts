import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Starts the real engine with a model's own chat template; answers its address. Its model is a script, which runs "df -h"
 * in the tab "Local" and then says "The disk is fine.".
 */
export async function startModelEngine(t: TestContext, template: string): Promise<string> {
  const port = await findFreePort();
  const engine = spawn('model-engine', [String(port), template], { stdio: 'ignore' });
  t.after(async () => {
    const ended = once(engine, 'exit');
    if (engine.kill()) await ended;
  });
  const address = `http://127.0.0.1:${port}`;
  while (!(await isReady(address))) {
    if (engine.exitCode !== null)
      throw new Error(`The model engine does not start with the template ${template}.`);
    await sleep(100);
  }
  return `${address}/v1`;
}

async function isReady(address: string): Promise<boolean> {
  try {
    return (await fetch(`${address}/health`)).ok;
  } catch {
    return false;
  }
}

async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  await once(server, 'close');
  return port;
}
