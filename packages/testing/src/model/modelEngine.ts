import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { findFreePort } from '../network/findFreePort.ts';
import { temporaryDirectory } from '../temporaryDirectory.ts';
import { type ModelScript, writeScriptedWeights } from './scriptedWeights.ts';

/** The places of tokens would be lost in the usual halves of numbers. */
const CACHE_OPTIONS = ['-ctk', 'f32', '-ctv', 'f32'];

/**
 * Starts the real engine with a model's own chat template; answers its address. A `script` is what its model says: without
 * one, the template can only be asked what it makes of a request.
 */
export async function startModelEngine(
  t: TestContext,
  template: string,
  script?: ModelScript,
): Promise<string> {
  const port = await findFreePort();
  const options: string[] = [];
  if (script) {
    const weights = join(temporaryDirectory(t), 'model.gguf');
    writeScriptedWeights(weights, script);
    options.push('-m', weights, ...CACHE_OPTIONS);
  }
  const engine = spawn('model-engine', [String(port), template, ...options], { stdio: 'ignore' });
  t.after(async () => {
    const ended = once(engine, 'exit');
    if (engine.kill()) await ended;
  });
  const address = `http://127.0.0.1:${port}`;
  while (!(await isReady(address))) {
    if (engine.exitCode !== null || engine.signalCode !== null)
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
