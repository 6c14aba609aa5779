/*
 * Prepares the console and failure handling, then starts the backend; a failed start ends the
 * process with code 1.
 */
import { StartRefusal } from '@tovrel/backend/runtimes/korbackend/startChecks.ts';
import { stampConsole } from '@tovrel/backend/util/stampConsole.ts';
import { surviveFailures } from '@tovrel/backend/util/surviveFailures.ts';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('korbackend');

stampConsole();
// At once: plugins run already during the start.
surviveFailures(log);

try {
  // A static import would be evaluated before the calls above, and its errors would miss this
  // catch.
  const { startKorBackend } = await import('@tovrel/backend/runtimes/korbackend/startKorBackend.ts');
  await startKorBackend();
} catch (error) {
  if (error instanceof StartRefusal) log.error(error.message);
  else log.error('Fatal startup error:', error);
  process.exit(1);
}
