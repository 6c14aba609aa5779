import { PortTakenError } from '@tovrel/backend/runtimes/korbackend/requireFreePort.ts';
import { startKorBackend } from '@tovrel/backend/runtimes/korbackend/startKorBackend.ts';
import { logger } from '@tovrel/shared/logger.ts';

const log = logger('korbackend');

try {
  await startKorBackend();
  // From now on, a failure that nobody took care of must not take everybody's shells with it.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error: unknown) => log.error('Unexpected failure:', error));
  }
} catch (error) {
  if (error instanceof PortTakenError) log.error(error.message);
  else log.error('Fatal startup error:', error);
  process.exit(1);
}
