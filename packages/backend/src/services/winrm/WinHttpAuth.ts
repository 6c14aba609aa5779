import { isIPv6 } from 'node:net';
import type { WinrmConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createKerberosToken } from './kerberosToken.ts';
import { explainRefusal, refusePlainText } from './LoginRefusal.ts';
import { NtlmConnection } from './NtlmConnection.ts';
import { parseUsername } from './ntlm.ts';
import { type RawResponse, WinHttpConnection } from './WinHttpConnection.ts';

const DEFAULT_IDLE_LIMIT_MS = 30_000;

export interface WinHttpOptions {
  host: string;
  port: number;
  username: string;
  password: string;
  domain?: string;
  transport: 'http' | 'https';
  path?: string;
  /** False accepts any certificate. */
  rejectUnauthorized?: boolean;
  /** How long a request's connection may stay silent. */
  timeoutMs?: number;
  auth?: WinrmConnectionConfig['auth'];
}

export interface WinHttpResponse {
  status: number;
  body: string;
}

interface Line {
  connection: WinHttpConnection;
  ntlm: NtlmConnection;
}

/** Posts SOAP envelopes to a Windows host and proves who sends them. */
export class WinHttpAuth {
  readonly #options: WinHttpOptions;
  /** A login belongs to its connection, so a request has one for itself. */
  readonly #resting: Line[] = [];

  constructor(options: WinHttpOptions) {
    this.#options = options;
  }

  get #path(): string {
    return this.#options.path ?? '/wsman';
  }

  get idleLimitMs(): number {
    return this.#options.timeoutMs ?? DEFAULT_IDLE_LIMIT_MS;
  }

  endpoint(): string {
    const { transport, host, port } = this.#options;
    return `${transport}://${isIPv6(host) ? `[${host}]` : host}:${port}${this.#path}`;
  }

  authKind(): NonNullable<WinHttpOptions['auth']> {
    return this.#options.auth ?? 'basic';
  }

  /** Answers whatever the host says to its user; fails with a `LoginRefusal` where it lets nobody in. */
  async post(envelope: string): Promise<WinHttpResponse> {
    const line = this.#resting.pop() ?? this.#openLine();
    try {
      await line.connection.leaveIfDoubtful();
      const { status, body } = await this.#postOn(line, Buffer.from(envelope));
      return { status, body: body.toString() };
    } finally {
      this.#resting.push(line);
    }
  }

  #openLine(): Line {
    const { idleLimitMs } = this;
    const connection = new WinHttpConnection({ ...this.#options, path: this.#path, idleLimitMs });
    return { connection, ntlm: new NtlmConnection(connection, this.#options) };
  }

  async #postOn({ connection, ntlm }: Line, envelope: Buffer): Promise<RawResponse> {
    const { host, transport } = this.#options;
    if (this.authKind() === 'basic') return this.#postBasic(connection, envelope);
    // What a ticket gives to encrypt with stays in its library, and Windows takes nothing over HTTP that is not encrypted.
    const ticket =
      this.authKind() === 'kerberos' && transport === 'https' && (await createKerberosToken(host));
    if (!ticket) return ntlm.post(envelope);
    const answer = await connection.post(envelope, { Authorization: `Negotiate ${ticket}` });
    if (answer.status === 401)
      throw explainRefusal(this.#options, 'Kerberos', answer.headers['www-authenticate']);
    return answer;
  }

  async #postBasic(connection: WinHttpConnection, envelope: Buffer): Promise<RawResponse> {
    const { domain, username, password, transport } = this.#options;
    const user = domain ? `${domain}\\${parseUsername(username).user}` : username;
    const proof = Buffer.from(`${user}:${password}`).toString('base64');
    const answer = await connection.post(envelope, { Authorization: `Basic ${proof}` });
    const { status, headers, body } = answer;
    if (status === 401) throw explainRefusal(this.#options, 'Basic', headers['www-authenticate']);
    // Windows says no more than this to plain text.
    if (status === 500 && body.length === 0 && transport === 'http') throw refusePlainText(this.#options);
    return answer;
  }
}
