import { createCipheriv, createDecipheriv, createHash, scryptSync } from 'node:crypto';

const CIPHER = 'aes-256-gcm';
export const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;
const SALT_BYTES = 16;
/** Part of the format: exported entries can be read only under the key that wrote them. */
const SALT_LABEL = 'plimb-vaulted-k3';

export function deriveVaultKey(masterKey: string, salt?: Uint8Array): Buffer {
  const ownSalt = createHash('sha256').update(SALT_LABEL).update(masterKey).digest().subarray(0, SALT_BYTES);
  return scryptSync(masterKey, salt ?? ownSalt, KEY_BYTES, { N: 16384, r: 8, p: 1 });
}

/** Nonce, tag and ciphertext in base64. */
export function encryptSecret(key: Buffer, nonce: Uint8Array, value: string): string {
  const cipher = createCipheriv(CIPHER, key, nonce);
  const ciphertext = Buffer.concat([cipher.update(value, 'utf8'), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), ciphertext]).toString('base64');
}

export function decryptSecret(key: Buffer, blob: string): string {
  const bytes = Buffer.from(blob, 'base64');
  const textStart = NONCE_BYTES + TAG_BYTES;
  if (bytes.length < textStart) throw new Error('malformed secret blob');
  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES));
  decipher.setAuthTag(bytes.subarray(NONCE_BYTES, textStart));
  return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString('utf8');
}
