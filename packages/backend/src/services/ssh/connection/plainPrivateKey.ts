import { createPrivateKey, createPublicKey, type KeyObject, randomBytes } from 'node:crypto';

/** A key in the PKCS8 form, which ssh2 does not read, in one that it does; any other key as it is. */
export function withoutPkcs8(key: string, passphrase: string | undefined): string {
  if (!/-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/.test(key)) return key;
  if (key.includes('ENCRYPTED') && !passphrase)
    throw new Error('The key is encrypted, but no passphrase was given.');
  return plainPrivateKey(openPkcs8(key, passphrase));
}

function openPkcs8(key: string, passphrase: string | undefined): KeyObject {
  try {
    return createPrivateKey({ key, passphrase });
  } catch (cause) {
    // The library speaks of its own insides, and not always of the same.
    if (key.includes('ENCRYPTED')) throw new Error('The passphrase does not open the key.', { cause });
    throw cause;
  }
}

export function plainPrivateKey(key: KeyObject): string {
  if (key.asymmetricKeyType === 'ed25519') return encodeEd25519Key(key);
  return key.export({ format: 'pem', type: key.asymmetricKeyType === 'ec' ? 'sec1' : 'pkcs1' });
}

/** ssh2 reads keys of this type only in the format of OpenSSH, which it cannot write. */
function encodeEd25519Key(key: KeyObject): string {
  const seed = Buffer.from(key.export({ format: 'jwk' }).d ?? '', 'base64url');
  const point = Buffer.from(createPublicKey(key).export({ format: 'jwk' }).x ?? '', 'base64url');
  const publicKey = Buffer.concat([field('ssh-ed25519'), field(point)]);
  const check = randomBytes(4);
  const secret = Buffer.concat([
    check,
    check,
    field('ssh-ed25519'),
    field(point),
    field(Buffer.concat([seed, point])),
    field(''),
  ]);
  const padding = Buffer.from(Array.from({ length: -secret.length & 7 }, (_, index) => index + 1));
  const body = Buffer.concat([
    Buffer.from('openssh-key-v1\0'),
    field('none'),
    field('none'),
    field(''),
    Buffer.of(0, 0, 0, 1),
    field(publicKey),
    field(Buffer.concat([secret, padding])),
  ]);
  const lines = body.toString('base64').match(/.{1,70}/g) ?? [];
  return ['-----BEGIN OPENSSH PRIVATE KEY-----', ...lines, '-----END OPENSSH PRIVATE KEY-----', ''].join(
    '\n',
  );
}

function field(content: string | Uint8Array): Buffer {
  const bytes = Buffer.from(content);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(bytes.length);
  return Buffer.concat([length, bytes]);
}
