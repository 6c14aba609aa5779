import type { IPty } from '@lydell/node-pty';

const SECOND_CALL_MS = 250;
/** Time for a shell to write its history and to run its exit traps. */
const FAREWELL_MS = 1500;

/** Ends a shell for certain: bash misses a hang-up that comes while it is about to prompt, and others ignore it. */
export function hangUp(pty: IPty): void {
  pty.kill();
  if (process.platform === 'win32') return;
  const secondCall = setTimeout(() => pty.kill(), SECOND_CALL_MS).unref();
  const end = setTimeout(() => pty.kill('SIGKILL'), FAREWELL_MS).unref();
  pty.onExit(() => {
    clearTimeout(secondCall);
    clearTimeout(end);
  });
}
