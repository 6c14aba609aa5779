import type { NtlmSealing } from './NtlmSealing.ts';

const PROTOCOL = 'application/HTTP-SPNEGO-session-encrypted';
const BOUNDARY = '--Encrypted Boundary';
const SEALED_PART = 'Content-Type: application/octet-stream\r\n';

export const SEALED_CONTENT_TYPE = `multipart/encrypted;protocol="${PROTOCOL}";boundary="Encrypted Boundary"`;

/** The envelope as Windows takes it over HTTP. */
export function sealEnvelope(sealing: NtlmSealing, envelope: Buffer): Buffer {
  const { signature, sealed } = sealing.seal(envelope);
  const signatureLength = Buffer.alloc(4);
  signatureLength.writeUInt32LE(signature.length);
  const head =
    `${BOUNDARY}\r\n\tContent-Type: ${PROTOCOL}\r\n` +
    `\tOriginalContent: type=application/soap+xml;charset=UTF-8;Length=${envelope.length}\r\n` +
    `${BOUNDARY}\r\n\t${SEALED_PART}`;
  return Buffer.concat([
    Buffer.from(head),
    signatureLength,
    signature,
    sealed,
    Buffer.from(`${BOUNDARY}--\r\n`),
  ]);
}

/** Reads what the host has sealed in the same way. */
export function openEnvelope(sealing: NtlmSealing, body: Buffer): Buffer {
  const partStart = body.indexOf(SEALED_PART);
  const end = body.lastIndexOf(BOUNDARY);
  const start = partStart + SEALED_PART.length + 4;
  if (partStart < 0 || end < start) throw new Error('The host’s encrypted answer has no end.');
  const textStart = start + body.readUInt32LE(start - 4);
  return sealing.open(body.subarray(start, textStart), body.subarray(textStart, end));
}
