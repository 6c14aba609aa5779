import type { IncomingMessage } from 'node:http';
import { hostname } from 'node:os';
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

type AdmissionRequest = Pick<IncomingMessage, 'headers' | 'url'> & { socket: { remoteAddress?: string } };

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

/** Whether the request began on this machine; one that a proxy here has relayed did not. */
export function isFromThisMachine(request: AdmissionRequest): boolean {
  return isLoopbackAddress(clientAddress(request)) && !PROXY_HEADERS.some((name) => name in request.headers);
}

/**
 * Decides who may use the gateway's port, by one rule for WebSocket connections and every HTTP route: network
 * range first, then the access token, which only this machine's own programs do without.
 */
export class ClientAdmission {
  readonly #options: ClientAdmissionOptions;
  readonly #verifications = new KeyedTurns();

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
    return !(mayOmitToken && isFromThisMachine(request) && isOwnOrigin(request));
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
    // The loopback address stands for everybody behind such a proxy, and a stranger must not shut the others out.
    if (rateLimiter?.isLockedOut(clientKey) && !isLoopbackAddress(clientKey)) return 'locked-out';

    const token = extractAccessToken(request);
    if (!token) {
      rateLimiter?.recordAuthFailure(clientKey);
      return 'missing access token';
    }
    try {
      if (await accessTokenAuth.verifyToken(token)) {
        rateLimiter?.recordAuthSuccess(clientKey);
        return undefined;
      }
    } catch (error) {
      logger.warn('[WebSocketGatewayAdapter] Access token verification failed.', error);
      return 'token verification failed';
    }
    rateLimiter?.recordAuthFailure(clientKey);
    return 'invalid access token';
  }
}

/**
 * Whether a loopback request comes from a program of this machine and not from a web page that happens to be
 * open in a browser here: a page of another site names itself in `Origin`, and one that has pointed its own
 * domain at this machine names that domain in `Host`.
 */
function isOwnOrigin({ headers }: AdmissionRequest): boolean {
  if (headers.origin !== undefined) {
    const originHost = URL.parse(headers.origin)?.hostname;
    if (!originHost || !/^(localhost|\[::1\]|127\.\d+\.\d+\.\d+)$/.test(originHost)) return false;
  }
  if (headers.host === undefined) return true;
  const host = URL.parse(`http://${headers.host}`)?.hostname.toLowerCase();
  if (!host) return false;
  const isIpAddress = host.startsWith('[') || /^\d+\.\d+\.\d+\.\d+$/.test(host);
  return isIpAddress || host === 'localhost' || host === hostname().toLowerCase();
}
