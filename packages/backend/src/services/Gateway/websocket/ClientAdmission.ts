import { hash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { KeyedTurns } from '../../../util/async/KeyedTurns.ts';
import type { GatewayRateLimiter } from './GatewayRateLimiter.ts';
import type { GatewayLogger } from './gatewayServer.ts';
import { isIpv4InCidr, isLoopbackAddress, isPrivateLanAddress, resolveRemoteIpv4 } from './remoteAddress.ts';
import { extractAccessToken } from './requestToken.ts';

export interface AccessTokenAuth {
  verifyToken(token: string): Promise<boolean>;
  /** True unless it is false. */
  allowLocalhostWithoutToken?: boolean;
  /** What a token may call; without it, everything. */
  scopesForToken?(token: string): Promise<string[]>;
  /** Who holds a token; nothing for one that is unknown. */
  nameForToken?(token: string): Promise<string | undefined>;
}

export interface GatewayIpFilter {
  mode: 'lan' | 'custom';
  allowedCidrs: string[];
}

export interface ClientAdmissionOptions {
  /** Without it no client is asked for a token. */
  accessTokenAuth?: AccessTokenAuth;
  rateLimiter?: GatewayRateLimiter;
  ipFilter?: GatewayIpFilter;
  logger: GatewayLogger;
}

type AdmissionRequest = Pick<IncomingMessage, 'headers' | 'url'> &
  Partial<Pick<IncomingMessage, 'httpVersion' | 'rawHeaders'>> & { socket: { remoteAddress?: string } };

/** The peer's network address; request headers play no part in it. */
function clientAddress(request: AdmissionRequest): string {
  return request.socket.remoteAddress || 'unknown';
}

/**
 * The address whose attempts and requests are counted together. Behind a proxy of this machine that is the one that the
 * proxy names last, before which the client may have written anything.
 */
export function countedAddress(request: AdmissionRequest): string {
  const address = clientAddress(request);
  const forwarded = [request.headers['x-forwarded-for'] ?? []].flat().join(',');
  return (isLoopbackAddress(address) && forwarded.split(',').at(-1)?.trim()) || address;
}

/** What proxies add. Anybody can send them, so they only ever take trust away. */
const PROXY_HEADERS = [
  'forwarded',
  'x-forwarded-for',
  'x-forwarded-host',
  'x-forwarded-proto',
  'x-real-ip',
  'via',
];

const LOOPBACK_HOST = /^(localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[::1?\])$/;

/** Whether the address leads only programs of this machine to it; `0.0.0.0` is the one that the server prints. */
function isLoopbackUrl(address: string): boolean {
  return LOOPBACK_HOST.test(URL.parse(address)?.hostname ?? '');
}

/** Whether the request began on this machine; one that a proxy here has relayed did not. */
export function isFromThisMachine(request: AdmissionRequest): boolean {
  return isLoopbackAddress(clientAddress(request)) && !isRelayed(request);
}

/** How a request begins that nginx relays by its usual lines for WebSockets: programs write "Upgrade", or "Host" first. */
const NGINX_LINES = /^(Upgrade,[^,]*,)?Connection,(upgrade|close),/;

/**
 * Many proxies say that they relay only when they are told to, but pass on the name by which the client has called them,
 * or speak HTTP/1.0. A foreign name is also that of a web page whose domain has been pointed at this machine.
 */
function isRelayed({ headers, httpVersion, rawHeaders = [] }: AdmissionRequest): boolean {
  return (
    PROXY_HEADERS.some((name) => name in headers) ||
    httpVersion === '1.0' ||
    NGINX_LINES.test(rawHeaders.slice(0, 5).join()) ||
    (headers.host !== undefined && !isLoopbackUrl(`http://${headers.host}`))
  );
}

const REMEMBERED_TOKENS = 1000;

/**
 * Decides who may use the gateway's port, by one rule for WebSocket connections and every HTTP route: network
 * range first, then the access token, which only this machine's own programs do without.
 */
export class ClientAdmission {
  readonly #options: ClientAdmissionOptions;
  readonly #verifications = new KeyedTurns();
  /**
   * Hashes of tokens that have opened the port. Many clients may share an address, and whoever shows one of these does not
   * guess: a withdrawn one locks nobody out, and a valid one opens also while others at its address are locked out.
   */
  readonly #issuedTokens = new Set<string>();

  constructor(options: ClientAdmissionOptions) {
    this.#options = options;
  }

  /** True when the request may go on; a refusal is logged with its reason. */
  async admit(request: AdmissionRequest): Promise<boolean> {
    const reason = this.#ipFilterRefusal(request) ?? (await this.#tokenRefusal(request));
    if (reason === undefined) return true;
    this.#options.logger.warn(
      `[WebSocketGatewayAdapter] Rejected client ${countedAddress(request)}: ${reason}`,
    );
    return false;
  }

  /** The name of the token that a request has presented; fails for one that is not, or no longer, anybody's. */
  async tokenNameOf(request: AdmissionRequest): Promise<string | undefined> {
    const { accessTokenAuth } = this.#options;
    const token = extractAccessToken(request);
    if (!token || !accessTokenAuth?.nameForToken) return undefined;
    const name = await accessTokenAuth.nameForToken(token);
    if (name === undefined) throw new Error('The access token of this client is invalid.');
    return name;
  }

  /** Whether only its access token lets the client in. */
  needsToken(request: AdmissionRequest): boolean {
    const { accessTokenAuth } = this.#options;
    if (!accessTokenAuth) return false;
    const mayOmitToken = accessTokenAuth.allowLocalhostWithoutToken !== false;
    // A page of another site that is open in a browser here names that site as its origin.
    const { origin } = request.headers;
    const isOwnOrigin = origin === undefined || isLoopbackUrl(origin);
    return !(mayOmitToken && isOwnOrigin && isFromThisMachine(request));
  }

  /** Whether the token that let the client in is no longer anybody's. */
  async hasLostToken(request: AdmissionRequest): Promise<boolean> {
    const isValid = this.#options.accessTokenAuth?.verifyToken(extractAccessToken(request) ?? '');
    // A file that cannot be read, as while somebody edits it, withdraws nothing.
    return isValid !== undefined && !(await isValid.catch(() => true));
  }

  #ipFilterRefusal(request: AdmissionRequest): string | undefined {
    const { ipFilter } = this.#options;
    const address = clientAddress(request);
    if (!ipFilter || isLoopbackAddress(address)) return undefined;
    const ipv4 = resolveRemoteIpv4(address);
    if (ipv4 === undefined) return 'connection not allowed by IP filter';
    if (ipFilter.mode === 'lan') return isPrivateLanAddress(ipv4) ? undefined : 'not a LAN address';
    const isAllowed = ipFilter.allowedCidrs.some((cidr) => isIpv4InCidr(ipv4, cidr.trim()));
    return isAllowed ? undefined : 'IP not in allowed ranges';
  }

  async #tokenRefusal(request: AdmissionRequest): Promise<string | undefined> {
    const { accessTokenAuth } = this.#options;
    if (!accessTokenAuth || !this.needsToken(request)) return undefined;
    const clientKey = countedAddress(request);
    const judge = () => this.#judgeToken(request, clientKey, accessTokenAuth);
    // Everybody behind a proxy that names nobody comes from here: the right token does not queue behind wrong ones.
    if (isLoopbackAddress(clientKey)) return judge();
    // One token of a client at a time: a thousand at once would all be tried before the first failures count.
    return this.#verifications.take([clientKey], judge);
  }

  async #judgeToken(
    request: AdmissionRequest,
    clientKey: string,
    accessTokenAuth: AccessTokenAuth,
  ): Promise<string | undefined> {
    const { rateLimiter, logger } = this.#options;
    const token = extractAccessToken(request);
    const tokenHash = hash('sha256', token ?? '');
    const limiter = this.#issuedTokens.has(tokenHash) ? undefined : rateLimiter;
    // The loopback address stands for everybody behind such a proxy, and a stranger must not shut the others out.
    if (limiter?.isLockedOut(clientKey) && !isLoopbackAddress(clientKey)) return 'locked-out';

    if (!token) {
      limiter?.recordAuthFailure(clientKey);
      return 'missing access token';
    }
    try {
      if (await accessTokenAuth.verifyToken(token)) {
        this.#rememberIssued(tokenHash);
        limiter?.recordAuthSuccess(clientKey);
        return undefined;
      }
    } catch (error) {
      logger.warn('[WebSocketGatewayAdapter] Access token verification failed.', error);
      return 'token verification failed';
    }
    limiter?.recordAuthFailure(clientKey);
    return 'invalid access token';
  }

  #rememberIssued(tokenHash: string): void {
    this.#issuedTokens.add(tokenHash);
    const [oldest] = this.#issuedTokens;
    if (oldest !== undefined && this.#issuedTokens.size > REMEMBERED_TOKENS)
      this.#issuedTokens.delete(oldest);
  }
}
