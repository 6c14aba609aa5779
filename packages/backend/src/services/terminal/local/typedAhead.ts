import { execFile } from 'node:child_process';
import { closeSync, constants, openSync, readSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { localEnvironment } from './localEnvironment.ts';

/** How `stty` names the keys that a terminal line may turn into signals. */
const SIGNAL_KEYS: Record<string, string> = { '\x03': '^C', '\x1a': '^Z', '\x1c': '^\\' };

/** What is typed meanwhile waits. */
const ANSWER_LIMIT_MS = 1000;

/** The system passes on what it holds in the background, within a fraction of this time. */
const NEXT_PART_MS = 5;

export const isSignalKey = (input: string) => input in SIGNAL_KEYS;

/** Whether the line itself acts on the key now. For programs such as editors and `ssh` it is a key like any other. */
export async function makesSignal(devicePath: string, key: string): Promise<boolean> {
  // As its input, since the option that names a device differs, and a Mac may have either `stty` first in its path.
  const { stdout } = await promisify(execFile)('sh', ['-c', 'exec stty -a <"$1"', 'sh', devicePath], {
    env: localEnvironment(),
    timeout: ANSWER_LIMIT_MS,
  });
  return stdout.includes(` = ${SIGNAL_KEYS[key]};`) && !stdout.includes('-isig');
}

/** Throws away what has been typed into the line and no program has read. */
export async function discardTypedAhead(devicePath: string): Promise<void> {
  const line = openSync(devicePath, constants.O_RDONLY | constants.O_NOCTTY | constants.O_NONBLOCK);
  try {
    while (discardHeld(line)) await pause(NEXT_PART_MS);
  } finally {
    closeSync(line);
  }
}

/** Answers whether there was anything. */
function discardHeld(line: number): boolean {
  const text = Buffer.allocUnsafe(4096);
  let hasRead = false;
  try {
    while (readSync(line, text) > 0) hasRead = true;
  } catch {
    // Nothing is left, or the line is gone.
  }
  return hasRead;
}
