import { createHash, scryptSync } from 'node:crypto';
import { KEY_BYTES } from '../security/secretCipher.ts';

const SALT_BYTES = 16;
/** Part of the format: exported entries can be read only under the key that wrote them. */
const SALT_LABEL = 'plimb-vaulted-k3';

export function deriveVaultKey(masterKey: string, salt?: Uint8Array): Buffer {
  const ownSalt = createHash('sha256').update(SALT_LABEL).update(masterKey).digest().subarray(0, SALT_BYTES);
  return scryptSync(masterKey, salt ?? ownSalt, KEY_BYTES, { N: 16384, r: 8, p: 1 });
}
