import { createHash, createHmac, randomBytes } from 'node:crypto';
import { md4 } from './md4.ts';
import { Rc4 } from './rc4.ts';

const NTLM_SIGNATURE = Buffer.from('NTLMSSP\0', 'latin1');

/** Signed and sealed messages with a 128-bit key of their own, which every Windows since 2000 grants. */
const SEALING_FLAGS = 0x60080030;
/** Unicode texts, the server's target info, NTLM, signatures always, a version, and 56 bits for those who count them. */
export const NTLM_FLAGS = 0x82808205 + SEALING_FLAGS;
/** That of Windows 10. Hosts write it into their logs and go by the flags. */
const VERSION = Buffer.from([10, 0, 0, 0, 0, 0, 0, 15]);

const TYPE_2_MIN_BYTES = 32;
const TYPE_2_WITH_TARGET_INFO_BYTES = 48;
const TYPE_3_HEADER_BYTES = 88;
const INTEGRITY_CODE_OFFSET = 72;

/** The entries of a target info that are used here. */
const INFO = { end: 0, flags: 6, timestamp: 7, targetName: 9, channelBinding: 10 } as const;
const HAS_INTEGRITY_CODE = 2;

/** The years between the Windows epoch, 1601, and that of this platform. */
const WINDOWS_EPOCH_OFFSET_MS = 11_644_473_600_000;

export interface WindowsUser {
  user: string;
  /** Empty when neither the name nor the configuration carries one. */
  domain: string;
}

export interface NtlmCredentials extends WindowsUser {
  password: string;
}

export interface NtlmChallenge {
  flags: number;
  challenge: Buffer;
  targetInfo: ReadonlyMap<number, Buffer>;
}

/** What the login is meant for, so that nobody in between can use it for something else. */
export interface NtlmTarget {
  /** Such as "HTTP/host". */
  service: string;
  /** The server's certificate where there is one. */
  channelBinding: Buffer | undefined;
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
export function createType1(): Buffer {
  return Buffer.concat([NTLM_SIGNATURE, uint32(1), uint32(NTLM_FLAGS), secBuf(0, 0), secBuf(0, 0), VERSION]);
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
    challenge: message.subarray(24, 32),
    targetInfo: readTargetInfo(hasTargetInfo ? readSecBuf(message, 40) : Buffer.alloc(0)),
  };
}

/** The answer to a challenge, and the key that only who knows the password can compute from it. */
export function createNtlmv2Response(
  key: Buffer,
  serverChallenge: Buffer,
  clientChallenge: Buffer,
  time: Buffer,
  targetInfo: Buffer,
): { response: Buffer; sessionBaseKey: Buffer } {
  const blob = Buffer.concat([
    Buffer.from([1, 1, 0, 0, 0, 0, 0, 0]),
    time,
    clientChallenge,
    uint32(0),
    targetInfo,
    uint32(0),
  ]);
  const proof = hmacMd5(key, serverChallenge, blob);
  return { response: Buffer.concat([proof, blob]), sessionBaseKey: hmacMd5(key, proof) };
}

/**
 * The AUTHENTICATE message, which proves that the client knows the password, and the key for all that both sides say from
 * then on. The two messages before it are needed to prove that nobody has changed them on their way.
 */
export function createType3(
  type1: Buffer,
  type2: Buffer,
  { user, domain, password }: NtlmCredentials,
  target: NtlmTarget,
): { message: Buffer; sessionKey: Buffer } {
  const { flags, challenge, targetInfo } = parseType2(type2);
  if ((flags & SEALING_FLAGS) !== SEALING_FLAGS) {
    throw new Error('The host does not grant NTLM with a 128-bit session key.');
  }
  // A host computes the proof again from the domain as it is sent, and some know theirs in capitals only.
  const domainName = domain.toUpperCase();
  const { response, sessionBaseKey } = createNtlmv2Response(
    ntlmv2Hash(password, user, domainName),
    challenge,
    randomBytes(8),
    targetInfo.get(INFO.timestamp) ?? windowsFiletimeNow(),
    writeTargetInfo(
      new Map([
        ...targetInfo,
        [INFO.flags, uint32((targetInfo.get(INFO.flags)?.readUInt32LE() ?? 0) | HAS_INTEGRITY_CODE)],
        [INFO.targetName, utf16le(target.service)],
        [INFO.channelBinding, target.channelBinding ?? Buffer.alloc(16)],
      ]),
    ),
  );
  const sessionKey = randomBytes(16);
  const payload = [
    // The older answer says nothing that the newer one doesn't.
    Buffer.alloc(24),
    response,
    utf16le(domainName),
    utf16le(user),
    utf16le(''),
    new Rc4(sessionBaseKey).update(sessionKey),
  ];
  let end = TYPE_3_HEADER_BYTES;
  const descriptors = payload.map(({ length }) => {
    end += length;
    return secBuf(length, end - length);
  });
  const agreedFlags = uint32((flags & NTLM_FLAGS) >>> 0);
  const integrityCode = Buffer.alloc(16);
  const message = Buffer.concat([
    ...[NTLM_SIGNATURE, uint32(3), ...descriptors, agreedFlags, VERSION, integrityCode],
    ...payload,
  ]);
  hmacMd5(sessionKey, type1, type2, message).copy(message, INTEGRITY_CODE_OFFSET);
  return { message, sessionKey };
}

/** Ties a login to the TLS connection that it is made on, by the server's certificate (RFC 5929). */
export function createChannelBinding(certificate: Buffer, hashName: string): Buffer {
  const endPoint = createHash(hashName).update(certificate).digest();
  const data = Buffer.concat([Buffer.from('tls-server-end-point:'), endPoint]);
  const noAddresses = Buffer.alloc(16);
  return createHash('md5').update(noAddresses).update(uint32(data.length)).update(data).digest();
}

function readTargetInfo(bytes: Buffer): Map<number, Buffer> {
  const entries = new Map<number, Buffer>();
  for (let at = 0; at + 4 <= bytes.length; ) {
    const id = bytes.readUInt16LE(at);
    if (id === INFO.end) break;
    const end = at + 4 + bytes.readUInt16LE(at + 2);
    entries.set(id, bytes.subarray(at + 4, end));
    at = end;
  }
  return entries;
}

function writeTargetInfo(entries: ReadonlyMap<number, Buffer>): Buffer {
  const pairs = [...entries, [INFO.end, Buffer.alloc(0)] as const];
  return Buffer.concat(pairs.flatMap(([id, value]) => [uint16(id), uint16(value.length), value]));
}

/** Says where in a message a field of variable length lies. */
function secBuf(length: number, offset: number): Buffer {
  return Buffer.concat([uint16(length), uint16(length), uint32(offset)]);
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

/** Fails when the value is too large. */
function uint16(value: number): Buffer {
  const bytes = Buffer.alloc(2);
  bytes.writeUInt16LE(value);
  return bytes;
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
