import { Worker } from 'node:worker_threads';

/** The first bytes of a key in the format of OpenSSH, which name its cipher and what protects it against guessing. */
function readHeader(key: string): string {
  const body = /-----BEGIN OPENSSH PRIVATE KEY-----([^-]+)/.exec(key)?.[1] ?? '';
  return Buffer.from(body, 'base64').toString('latin1', 0, 64);
}

/**
 * Removes the passphrase from a private key. It takes a quarter of a second of pure computing, during which no other
 * tab would get its output, so it happens in a thread of its own. Keys that open quickly come back as they are.
 */
export async function unlockPrivateKey(key: string, passphrase: string): Promise<string> {
  const header = readHeader(key);
  if (!header.includes('bcrypt')) return key;
  if (header.includes('chacha20-poly1305')) {
    throw new Error(
      'The key is locked with the cipher chacha20-poly1305, which cannot be read. Lock it anew: ssh-keygen -p -Z aes256-ctr',
    );
  }
  const worker = new Worker(new URL('./unlockPrivateKeyWorker.ts', import.meta.url), {
    workerData: { key, passphrase },
  });
  return new Promise((resolve, reject) => {
    worker.once('message', resolve);
    worker.once('error', reject);
  });
}
