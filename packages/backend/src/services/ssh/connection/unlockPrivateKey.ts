import { Worker } from 'node:worker_threads';

/** Whether unlocking the key takes the slow function that protects it against guessing. */
function isSlowToUnlock(key: string): boolean {
  const body = /-----BEGIN OPENSSH PRIVATE KEY-----([^-]+)/.exec(key)?.[1];
  return body !== undefined && Buffer.from(body, 'base64').subarray(0, 64).includes('bcrypt');
}

/**
 * Removes the passphrase from a private key. It takes a quarter of a second of pure computing, during which no other
 * tab would get its output, so it happens in a thread of its own. Keys that open quickly come back as they are.
 */
export async function unlockPrivateKey(key: string, passphrase: string): Promise<string> {
  if (!isSlowToUnlock(key)) return key;
  const worker = new Worker(new URL('./unlockPrivateKeyWorker.ts', import.meta.url), {
    workerData: { key, passphrase },
  });
  return new Promise((resolve, reject) => {
    worker.once('message', resolve);
    worker.once('error', reject);
  });
}
