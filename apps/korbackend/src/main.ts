import { StartRefusal } from '@tovrel/backend/runtimes/korbackend/startChecks.ts';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('korbackend');

// A failure that nobody took care of must not take everybody's shells with it; plugins run already during the start.
for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
  process.on(event, (error: unknown) => log.error('Unexpected failure:', error));
}

try {
  const { startKorBackend } = await import('@tovrel/backend/runtimes/korbackend/startKorBackend.ts');
  await startKorBackend();
} catch (error) {
  if (error instanceof StartRefusal) log.error(error.message);
  else log.error('Fatal startup error:', error);
  process.exit(1);
}
