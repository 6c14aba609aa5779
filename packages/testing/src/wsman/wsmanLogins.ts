/*
 * Checks the login of HTTP requests against a single account, by Basic or by the NTLM challenge
 * and response. The NTLM way takes two requests on the same socket: the first receives a random
 * challenge, and the second must prove knowledge of the password with it. The challenge is
 * remembered per socket between the two, and a request that is refused receives the list of
 * schemes instead.
 */
import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { md4 } from '@tovrel/backend/services/winrm/md4.ts';

export interface WindowsAccount {
  domain: string;
  user: string;
  password: string;
}

const SIGNATURE = Buffer.from('NTLMSSP\0');
/** Unicode, target name and info, NTLM with extended session security. */
const SERVER_FLAGS = 0x00890205;

/** Decides who may send requests, as Windows does: with Basic, or with NTLM in two steps on one connection. */
export class WsmanLogins {
  readonly #account: WindowsAccount;
  readonly #challenges = new WeakMap<Socket, Buffer>();

  constructor(account: WindowsAccount) {
    this.#account = account;
  }

  /** Nothing when the request comes from the account's owner, else the offers for the "WWW-Authenticate" header. */
  check({ headers, socket }: IncomingMessage): string[] | undefined {
    const [scheme = '', token = ''] = (headers.authorization ?? '').split(' ');
    // Taken out before the deletion below, so each challenge serves for one answer at most.
    const challenge = this.#challenges.get(socket);
    // Whatever comes between the two steps ends the handshake.
    this.#challenges.delete(socket);
    if (scheme === 'Basic') return this.#isBasicToken(token) ? undefined : this.#offers();
    if (scheme !== 'Negotiate' && scheme !== 'NTLM') return this.#offers();

    const message = Buffer.from(token, 'base64');
    if (!message.subarray(0, 8).equals(SIGNATURE)) return this.#offers();
    // Type 1 opens the handshake; the reply repeats the scheme that the client chose.
    if (message.readUInt32LE(8) === 1) {
      const created = randomBytes(8);
      this.#challenges.set(socket, created);
      return [`${scheme} ${this.#createChallenge(created).toString('base64')}`];
    }
    return challenge && this.#isAnswerTo(challenge, message) ? undefined : this.#offers();
  }

  #offers(): string[] {
    return ['Negotiate', 'NTLM', 'Basic realm="WSMAN"'];
  }

  #isBasicToken(token: string): boolean {
    const { domain, user, password } = this.#account;
    const login = Buffer.from(token, 'base64').toString();
    // The user name may come with or without its domain, as in "alice" or "CORP\alice", and here
    // its case matters.
    return [`${user}:${password}`, `${domain}\\${user}:${password}`].includes(login);
  }

  #createChallenge(challenge: Buffer): Buffer {
    const target = Buffer.from(this.#account.domain, 'utf16le');
    const info = Buffer.concat([pair(2, target), pair(1, Buffer.from('SERVER', 'utf16le')), pair(0)]);
    // Fixed fields fill 48 bytes, then come target and info. For the domain "CORP" the target
    // takes 8 bytes in UTF-16, so the info starts at 56.
    const header = Buffer.alloc(48);
    SIGNATURE.copy(header);
    header.writeUInt32LE(2, 8);
    header.writeUInt16LE(target.length, 12);
    header.writeUInt16LE(target.length, 14);
    header.writeUInt32LE(48, 16);
    header.writeUInt32LE(SERVER_FLAGS, 20);
    challenge.copy(header, 24);
    header.writeUInt16LE(info.length, 40);
    header.writeUInt16LE(info.length, 42);
    header.writeUInt32LE(48 + target.length, 44);
    return Buffer.concat([header, target, info]);
  }

  /** Computes what the owner of the password would have answered, from the names in the message itself. */
  #isAnswerTo(challenge: Buffer, message: Buffer): boolean {
    // A field descriptor holds the length in its first two bytes and the offset of the content
    // four bytes on.
    const field = (at: number) => {
      const start = message.readUInt32LE(at + 4);
      return message.subarray(start, start + message.readUInt16LE(at));
    };
    const [response, domain, user] = [field(20), field(28), field(36)];
    const name = user.toString('utf16le').toUpperCase();
    // The response is a proof of 16 bytes followed by the client's own data, of which at least 8
    // bytes are required.
    if (name !== this.#account.user.toUpperCase() || response.length < 24) return false;
    const passwordHash = md4(Buffer.from(this.#account.password, 'utf16le'));
    const key = hmac(passwordHash, Buffer.from(name, 'utf16le'), domain);
    // The proof covers the challenge and the client's data, so an answer to another challenge does
    // not match.
    return hmac(key, challenge, response.subarray(16)).equals(response.subarray(0, 16));
  }
}

function pair(id: number, value = Buffer.alloc(0)): Buffer {
  const header = Buffer.alloc(4);
  header.writeUInt16LE(id, 0);
  header.writeUInt16LE(value.length, 2);
  return Buffer.concat([header, value]);
}

function hmac(key: Buffer, ...parts: Buffer[]): Buffer {
  return createHmac('md5', key).update(Buffer.concat(parts)).digest();
}
