import type { Logger } from '@tovrel/shared/util/logger.ts';

/** Messages of the host that wait for a reader; what comes on top of them is lost. */
const MAX_UNREAD_BYTES = 1_000_000;

/** Has a failure that nobody took care of logged; it must not take everybody's shells with it. */
export function surviveFailures(log: Pick<Logger, 'error'>): void {
  for (const stream of [process.stdout, process.stderr]) {
    // Whoever read the log may have gone. Unheard, that would be such a failure too, and so would each line about it.
    stream.on('error', () => {});
    waitForNoReader(stream);
  }
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error: unknown) => log.error('Unexpected failure:', error));
  }
}

/**
 * Whoever has pressed Ctrl+S in the host's terminal, or looks at it over a connection that hangs, reads no further. Node.js
 * would stop the whole process until they do.
 */
function waitForNoReader(stream: NodeJS.WriteStream): void {
  const handle: { setBlocking?(isBlocking: boolean): void } | undefined = Reflect.get(stream, '_handle');
  handle?.setBlocking?.(false);
  const write = stream.write.bind(stream) as (...args: unknown[]) => boolean;
  stream.write = (...args: unknown[]) => stream.writableLength < MAX_UNREAD_BYTES && write(...args);
}
