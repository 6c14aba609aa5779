import type { Socket } from 'node:net';
import { explainRefusal, refusePassword } from './LoginRefusal.ts';
import { NtlmSealing } from './NtlmSealing.ts';
import { createType1, createType3, type NtlmCredentials, parseUsername } from './ntlm.ts';
import { openEnvelope, SEALED_CONTENT_TYPE, sealEnvelope } from './sealedEnvelope.ts';
import type { RawResponse, WinHttpConnection } from './WinHttpConnection.ts';

/** The name of an account in Active Directory, which alone knows its domain: that may be called otherwise than the ending. */
const PRINCIPAL_NAME = /^[^\\]+@[^\\]+\.[^\\]+$/;

interface NtlmOptions {
  host: string;
  transport: 'http' | 'https';
  username: string;
  password: string;
  domain?: string;
}

interface NtlmLogin {
  socket: Socket | undefined;
  /** What encrypts where TLS doesn't. */
  sealing: NtlmSealing | undefined;
}

/** A connection that is let in once and then stays the same user's. Over HTTP, all that follows is encrypted. */
export class NtlmConnection {
  readonly #connection: WinHttpConnection;
  readonly #options: NtlmOptions;
  #login: NtlmLogin | undefined;

  constructor(connection: WinHttpConnection, options: NtlmOptions) {
    this.#connection = connection;
    this.#options = options;
  }

  async post(envelope: Buffer): Promise<RawResponse> {
    const { socket } = this.#connection;
    if (socket && this.#login?.socket === socket) {
      const answer = await this.#postAs(this.#login, envelope);
      // A host may forget who is there before it closes the connection, and does nothing for strangers.
      if (answer.status !== 401) return answer;
    }
    return this.#postAs(await this.#logIn(), envelope);
  }

  async #postAs(login: NtlmLogin, envelope: Buffer): Promise<RawResponse> {
    const { sealing } = login;
    // Each sealed message has its place in a stream, which is lost with any that is not answered in the same way.
    this.#login = undefined;
    const answer = await (sealing
      ? this.#connection.post(sealEnvelope(sealing, envelope), { 'Content-Type': SEALED_CONTENT_TYPE })
      : this.#connection.post(envelope, {}));
    if (sealing && !answer.headers['content-type']?.startsWith('multipart/encrypted')) {
      // Anybody on the way can say that something has failed, but not what the host has done.
      if (answer.status < 300) throw new Error(`${this.#options.host} answered without encryption.`);
      return answer;
    }
    const body = sealing ? openEnvelope(sealing, answer.body) : answer.body;
    this.#login = login;
    return { ...answer, body };
  }

  async #logIn(): Promise<NtlmLogin> {
    const { host, transport } = this.#options;
    const type1 = createType1();
    const { status, headers, body } = await this.#postToken(type1);
    if (status !== 401) {
      throw new Error(
        `NTLM/Negotiate Type 1 expected HTTP 401, got ${status}: ${body.toString('utf8', 0, 200)}`,
      );
    }
    const offers = headers['www-authenticate'];
    const [, token] = /\b(?:Negotiate|NTLM)\s+([A-Za-z\d+/]+=*)/i.exec(offers ?? '') ?? [];
    if (!token) throw explainRefusal(this.#options, 'NTLM', offers);
    const { message, sessionKey } = createType3(type1, Buffer.from(token, 'base64'), this.#credentials(), {
      service: `HTTP/${host}`,
      channelBinding: this.#connection.channelBinding,
    });
    const answer = await this.#postToken(message);
    if (answer.status === 401) throw refusePassword(this.#options);
    return {
      socket: this.#connection.socket,
      sealing: transport === 'http' ? new NtlmSealing(sessionKey) : undefined,
    };
  }

  #postToken(message: Buffer): Promise<RawResponse> {
    return this.#connection.post(Buffer.alloc(0), {
      Authorization: `Negotiate ${message.toString('base64')}`,
    });
  }

  #credentials(): NtlmCredentials {
    const { username, password, domain } = this.#options;
    if (PRINCIPAL_NAME.test(username)) return { user: username, domain: '', password };
    return { ...parseUsername(username, domain), password };
  }
}
