import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import { findProgram } from '@tovrel/backend/util/processes/findProgram.ts';

const TICK_MS = 2000;
/** No busy moment keeps a timer waiting this long: the machine has slept. */
const SLEEP_GAP_MS = 10_000;

/** The monitor ends with the shell's input, and so with the host. */
const LOGIN_MONITOR = 'gdbus monitor --system --dest org.freedesktop.login1 & read _; kill $!';
const UNLOCKED = /\.Session\.Unlock |'LockedHint': <false>/;

/** Tells when the machine has woken up and, where a login manager says so, when the screen was unlocked. */
export function watchPower(tell: (event: 'resume' | 'unlock-screen') => void): void {
  let lastTick = Date.now();
  setInterval(() => {
    if (Date.now() - lastTick > SLEEP_GAP_MS) tell('resume');
    lastTick = Date.now();
  }, TICK_MS).unref();

  if (process.platform !== 'linux' || !findProgram(['gdbus'])) return;
  const monitor = spawn('/bin/sh', ['-c', LOGIN_MONITOR], {
    env: childEnvironment(),
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  // Without the hint a terminal is still fitted when its page becomes visible.
  monitor.on('error', () => {});
  createInterface({ input: monitor.stdout }).on(
    'line',
    (line) => UNLOCKED.test(line) && tell('unlock-screen'),
  );
}
