const SIGNALS = ['SIGINT', 'SIGTERM'] as const;

const flushes = new Set<() => void>();
const hookedSignals = new Set<NodeJS.Signals>();
let isExitHooked = false;

/**
 * Calls `flush` when the process is about to end, be it by itself, by a failure or by a signal; the signal then has its
 * normal effect.
 * Returns the function that takes `flush` off the list again.
 */
export function flushOnExit(flush: () => void): () => void {
  flushes.add(flush);
  if (!isExitHooked) {
    isExitHooked = true;
    // In front of the host's own listeners, which close the stores.
    process.prependOnceListener('exit', flushAll);
  }
  for (const signal of SIGNALS) hookSignal(signal);
  return () => {
    flushes.delete(flush);
  };
}

function hookSignal(signal: NodeJS.Signals): void {
  if (hookedSignals.has(signal)) return;
  hookedSignals.add(signal);
  const onSignal = () => {
    flushAll();
    // Only now: without a listener, a second signal would end the process in the middle of the writing.
    process.removeListener(signal, onSignal);
    // A later service hooks the signal again.
    hookedSignals.delete(signal);
    // With no other handler, the signal would have ended the process.
    if (process.listenerCount(signal) === 0) process.kill(process.pid, signal);
  };
  // In front of the host's own handlers, which may end the process at once.
  process.prependListener(signal, onSignal);
}

function flushAll(): void {
  for (const flush of flushes) {
    try {
      flush();
    } catch {
      // The process ends either way, and the other services still have theirs to write.
    }
  }
}
