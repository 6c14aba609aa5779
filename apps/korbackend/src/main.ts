import { startKorBackend } from './startKorBackend.ts';

startKorBackend().catch((error) => {
  console.error('[korbackend] Fatal startup error:', error);
  process.exit(1);
});
