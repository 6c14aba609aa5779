import type { Logger } from '@tovrel/shared/util/logger.ts';

/** Has a failure that nobody took care of logged; it must not take everybody's shells with it. */
export function surviveFailures(log: Pick<Logger, 'error'>): void {
  // Whoever read the log may have gone. Unheard, that would be such a failure too, and so would each line about it.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error: unknown) => log.error('Unexpected failure:', error));
  }
}
