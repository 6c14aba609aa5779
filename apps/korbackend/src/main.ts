import { startKorBackend } from '@tovrel/backend/runtimes/korbackend/startKorBackend.ts';

try {
  await startKorBackend();
  // From now on, a failure that nobody took care of must not take everybody's shells with it.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
    process.on(event, (error: unknown) => console.error('[korbackend] Unexpected failure:', error));
  }
} catch (error) {
  console.error('[korbackend] Fatal startup error:', error);
  process.exit(1);
}
