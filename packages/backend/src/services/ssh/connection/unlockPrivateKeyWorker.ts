import { createPrivateKey, randomBytes } from 'node:crypto';
import { parentPort, workerData } from 'node:worker_threads';
import ssh2 from 'ssh2';

const { key, passphrase }: { key: string; passphrase: string } = workerData;
const parsed = ssh2.utils.parseKey(key, passphrase);
if (parsed instanceof Error) throw parsed;
parentPort?.postMessage(
  parsed.type === 'ssh-ed25519'
    ? encodeEd25519Key(parsed.getPrivatePEM(), parsed.getPublicSSH())
    : parsed.getPrivatePEM(),
);

/** ssh2 reads keys of this type only in the format of OpenSSH, which it cannot write. */
function encodeEd25519Key(pem: string, publicKey: Buffer): string {
  const seed = Buffer.from(createPrivateKey(pem).export({ format: 'jwk' }).d ?? '', 'base64url');
  const point = publicKey.subarray(-32);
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
