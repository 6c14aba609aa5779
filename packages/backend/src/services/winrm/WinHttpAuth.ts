import http from 'node:http';
import https from 'node:https';
import { isIPv6 } from 'node:net';
import type { WinrmConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createKerberosToken } from './kerberosToken.ts';
import { createType1, createType3, parseType2, parseUsername, type WindowsUser } from './ntlm.ts';

const DEFAULT_IDLE_LIMIT_MS = 30_000;
/** Hosts close connections that rest for about two minutes; one that is closed under a request loses the request. */
const REST_LIMIT_MS = 60_000;
/** Hosts keep to the envelope size that they are told, half a megabyte at most. */
const MAX_ANSWER_BYTES = 8_000_000;
/** How many times as long as a connection may stay silent an exchange may take, however little comes at a time. */
const MAX_SILENCES = 10;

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
  headers: http.IncomingHttpHeaders;
}

type PostOnce = (authorization: string, body: string) => Promise<WinHttpResponse>;

/** Posts SOAP envelopes to a Windows host and proves for each who sends it. */
export class WinHttpAuth {
  readonly #options: WinHttpOptions;
  readonly #user: WindowsUser;
  /** Each holds one connection. A handshake belongs to its connection, so a request has one for itself. */
  readonly #restingAgents: http.Agent[] = [];

  constructor(options: WinHttpOptions) {
    this.#options = options;
    this.#user = parseUsername(options.username, options.domain);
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

  /** Answers whatever the host says in the end, also that it refuses the user. */
  async post(body: string, extraHeaders: Record<string, string> = {}): Promise<WinHttpResponse> {
    const agent = this.#restingAgents.pop() ?? this.#createAgent();
    const postOnce: PostOnce = (authorization, content) =>
      this.#postOnce(agent, content, { Authorization: authorization, ...extraHeaders });
    try {
      if (this.authKind() === 'basic') return await postOnce(this.#basicAuthorization(), body);
      const token = this.authKind() === 'kerberos' && (await createKerberosToken(this.#options.host));
      if (token) return await postOnce(`Negotiate ${token}`, body);
      return await this.#postNtlm(postOnce, body);
    } finally {
      this.#restingAgents.push(agent);
    }
  }

  #basicAuthorization(): string {
    const { domain, username, password } = this.#options;
    const user = domain ? `${domain}\\${this.#user.user}` : username;
    return `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`;
  }

  async #postNtlm(postOnce: PostOnce, body: string): Promise<WinHttpResponse> {
    const { domain } = this.#user;
    const answer = await this.#shakeHands(postOnce, body, domain);
    const capitals = domain.toUpperCase();
    if (answer.status !== 401 || domain === capitals) return answer;
    // The proof is computed with the domain as the user writes it, but sent beside the domain in capitals; a host that
    // goes by what it is sent wants capitals in both places.
    const second = await this.#shakeHands(postOnce, body, capitals);
    if (second.status !== 401) this.#user.domain = capitals;
    return second;
  }

  async #shakeHands(postOnce: PostOnce, body: string, domain: string): Promise<WinHttpResponse> {
    const offer = await postOnce(`Negotiate ${createType1(domain).toString('base64')}`, '');
    if (offer.status !== 401) {
      if (offer.status >= 200 && offer.status < 300 && offer.body) return offer;
      throw new Error(
        `NTLM/Negotiate Type 1 expected HTTP 401, got ${offer.status}: ${offer.body.slice(0, 200)}`,
      );
    }
    const challenge = parseType2(readServerToken(offer.headers['www-authenticate']));
    const credentials = {
      username: this.#user.user,
      password: this.#options.password,
      domain: domain || challenge.targetName,
    };
    return postOnce(`Negotiate ${createType3(challenge, credentials).toString('base64')}`, body);
  }

  #createAgent(): http.Agent {
    // With one socket allowed, the second part of a handshake waits for the first one's instead of opening another.
    const options = { keepAlive: true, maxSockets: 1, timeout: REST_LIMIT_MS };
    if (this.#options.transport === 'http') return new http.Agent(options);
    return new https.Agent({ ...options, rejectUnauthorized: this.#options.rejectUnauthorized ?? true });
  }

  #postOnce(agent: http.Agent, body: string, headers: Record<string, string>): Promise<WinHttpResponse> {
    const { host, port, transport } = this.#options;
    const { promise, resolve, reject } = Promise.withResolvers<WinHttpResponse>();
    const request = (transport === 'https' ? https : http).request({
      agent,
      host,
      port,
      path: this.#path,
      method: 'POST',
      timeout: this.idleLimitMs,
      headers: {
        'Content-Type': 'application/soap+xml;charset=UTF-8',
        'Content-Length': Buffer.byteLength(body),
        Connection: 'keep-alive',
        ...headers,
      },
    });
    const giveUp = (message: string) => {
      reject(new Error(message));
      request.destroy();
    };
    request.on('timeout', () => giveUp(`WinRM request timed out after ${this.idleLimitMs}ms`));
    request.on('error', (error) => reject(explainCertificate(error, host)));
    request.on('response', (response) => {
      const chunks: Buffer[] = [];
      let length = 0;
      response.on('error', reject);
      response.on('data', (chunk: Buffer) => {
        chunks.push(chunk);
        length += chunk.length;
        if (length > MAX_ANSWER_BYTES)
          giveUp(`The host ${host} answered with more than ${MAX_ANSWER_BYTES} bytes.`);
      });
      response.on('end', () => {
        const { statusCode: status = 0, headers } = response;
        resolve({ status, body: Buffer.concat(chunks).toString(), headers });
      });
    });
    request.end(body);
    const limit = setTimeout(
      () => giveUp(`The host ${host} has not come to the end of its answer.`),
      MAX_SILENCES * this.idleLimitMs,
    );
    return promise.finally(() => clearTimeout(limit));
  }
}

/** The server's part of the handshake, which Windows offers under either name. */
function readServerToken(header: string | undefined): Buffer {
  const token =
    /Negotiate\s+([A-Za-z\d+/=]+)/i.exec(header ?? '') ?? /NTLM\s+([A-Za-z\d+/=]+)/i.exec(header ?? '');
  if (!token?.[1]) {
    throw new Error(`NTLM/Negotiate Type 2 missing from WWW-Authenticate: ${header ?? '(none)'}`);
  }
  return Buffer.from(token[1], 'base64');
}

/** Windows makes its certificate itself, which nobody else knows. Node.js would advise options of its own command line. */
function explainCertificate(error: NodeJS.ErrnoException, host: string): Error {
  // Of a wrong name or an expired one Node.js says so itself, and to trust it would not help.
  if (!/SELF_SIGNED|UNABLE_TO/.test(error.code ?? '')) return error;
  return new Error(
    `This machine does not trust the certificate of ${host} (${error.code}). Start Tovrel with ` +
      'NODE_EXTRA_CA_CERTS=FILE, where FILE holds that certificate; docs/connections.md says how to get it.',
    { cause: error },
  );
}
