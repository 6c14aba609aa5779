import { createHmac, randomBytes } from 'node:crypto';
import { md4 } from './md4.ts';

const NTLM_SIGNATURE = Buffer.from('NTLMSSP\0', 'latin1');

/**
 * What the client offers: Unicode texts, the server's target name and info, NTLM with extended session security,
 * 128 and 56 bit keys.
 */
export const NTLM_FLAGS = 0xa0888205;
const OEM_DOMAIN_SUPPLIED = 0x1000;
const OEM_WORKSTATION_SUPPLIED = 0x2000;

const TYPE_1_HEADER_BYTES = 32;
const TYPE_2_MIN_BYTES = 32;
const TYPE_2_WITH_TARGET_INFO_BYTES = 48;
const TYPE_3_HEADER_BYTES = 64;
const CHALLENGE_BYTES = 8;

/** The years between the Windows epoch, 1601, and that of this platform. */
const WINDOWS_EPOCH_OFFSET_MS = 11_644_473_600_000;

export interface WindowsUser {
  user: string;
  /** Empty when neither the name nor the configuration carries one. */
  domain: string;
}

export interface NtlmCredentials {
  username: string;
  password: string;
  domain: string;
  workstation?: string;
}

export interface NtlmChallenge {
  flags: number;
  challenge: Buffer;
  targetName: string;
  targetInfo: Buffer;
}

/** Splits DOMAIN\user and user@domain; a domain in the name wins over the given one. */
export function parseUsername(username: string, domain = ''): WindowsUser {
  let user: string | undefined = username;
  let ownDomain: string | undefined;
  if (username.includes('\\')) [ownDomain, user] = username.split('\\');
  else if (username.includes('@')) [user, ownDomain] = username.split('@');
  return { user: user || username, domain: ownDomain || domain };
}

/** The one-way function that Windows keeps passwords under. */
export function ntHash(password: string): Buffer {
  return md4(utf16le(password));
}

/** The key of all NTLMv2 answers. */
export function ntlmv2Hash(password: string, username: string, domain: string): Buffer {
  return hmacMd5(ntHash(password), utf16le(username.toUpperCase() + domain));
}

/** The current time as Windows counts it: 100 ns intervals since 1601. */
export function windowsFiletimeNow(): Buffer {
  const time = Buffer.alloc(8);
  time.writeBigUInt64LE(BigInt(Date.now() + WINDOWS_EPOCH_OFFSET_MS) * 10_000n);
  return time;
}

/** The NEGOTIATE message, which opens the handshake. */
export function createType1(domain = '', workstation = ''): Buffer {
  const domainBytes = Buffer.from(domain.toUpperCase(), 'latin1');
  const workstationBytes = Buffer.from(workstation.toUpperCase(), 'latin1');
  let flags = NTLM_FLAGS;
  if (domainBytes.length > 0) flags += OEM_DOMAIN_SUPPLIED;
  if (workstationBytes.length > 0) flags += OEM_WORKSTATION_SUPPLIED;
  return Buffer.concat([
    NTLM_SIGNATURE,
    uint32(1),
    uint32(flags),
    secBuf(domainBytes.length, TYPE_1_HEADER_BYTES),
    secBuf(workstationBytes.length, TYPE_1_HEADER_BYTES + domainBytes.length),
    domainBytes,
    workstationBytes,
  ]);
}

/** Reads the CHALLENGE message, the server's part of the handshake. */
export function parseType2(message: Buffer): NtlmChallenge {
  if (message.length < TYPE_2_MIN_BYTES || !message.subarray(0, 8).equals(NTLM_SIGNATURE)) {
    throw new Error('NTLM Type 2: bad signature');
  }
  if (message.readUInt32LE(8) !== 2) throw new Error('NTLM Type 2: unexpected message type');
  const hasTargetInfo = message.length >= TYPE_2_WITH_TARGET_INFO_BYTES;
  return {
    flags: message.readUInt32LE(20),
    challenge: Buffer.from(message.subarray(24, 24 + CHALLENGE_BYTES)),
    targetName: readSecBuf(message, 12).toString('utf16le'),
    targetInfo: hasTargetInfo ? Buffer.from(readSecBuf(message, 40)) : Buffer.alloc(0),
  };
}

/** The AUTHENTICATE message, which proves that the client knows the password. */
export function createType3(
  { flags, challenge, targetInfo }: NtlmChallenge,
  { username, password, domain, workstation = '' }: NtlmCredentials,
  givenClientChallenge?: Buffer,
): Buffer {
  const clientChallenge =
    givenClientChallenge?.length === CHALLENGE_BYTES ? givenClientChallenge : randomBytes(CHALLENGE_BYTES);
  const key = ntlmv2Hash(password, username, domain);
  const blob = Buffer.concat([
    Buffer.from([1, 1, 0, 0, 0, 0, 0, 0]),
    windowsFiletimeNow(),
    clientChallenge,
    uint32(0),
    targetInfo,
    uint32(0),
  ]);
  const payload = [
    Buffer.concat([hmacMd5(key, challenge, clientChallenge), clientChallenge]),
    Buffer.concat([hmacMd5(key, challenge, blob), blob]),
    utf16le(domain.toUpperCase()),
    utf16le(username),
    utf16le(workstation.toUpperCase()),
  ];
  let end = TYPE_3_HEADER_BYTES;
  const descriptors = payload.map(({ length }) => {
    end += length;
    return secBuf(length, end - length);
  });
  const sessionKey = secBuf(0, end);
  return Buffer.concat([NTLM_SIGNATURE, uint32(3), ...descriptors, sessionKey, uint32(flags), ...payload]);
}

/** Says where in a message a field of variable length lies. */
function secBuf(length: number, offset: number): Buffer {
  if (length > 0xffff) throw new Error(`An NTLM field of ${length} bytes is too long.`);
  const descriptor = Buffer.alloc(8);
  descriptor.writeUInt16LE(length, 0);
  descriptor.writeUInt16LE(length, 2);
  descriptor.writeUInt32LE(offset, 4);
  return descriptor;
}

/** The bytes that the descriptor at `at` means; none when they would pass the message's end. */
function readSecBuf(message: Buffer, at: number): Buffer {
  const start = message.readUInt32LE(at + 4);
  const end = start + message.readUInt16LE(at);
  return end > message.length ? Buffer.alloc(0) : message.subarray(start, end);
}

function utf16le(text: string): Buffer {
  return Buffer.from(text, 'utf16le');
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32LE(value);
  return bytes;
}

function hmacMd5(key: Buffer, ...parts: Buffer[]): Buffer {
  const hmac = createHmac('md5', key);
  for (const part of parts) hmac.update(part);
  return hmac.digest();
}
