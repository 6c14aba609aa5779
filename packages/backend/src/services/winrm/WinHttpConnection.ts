import http from 'node:http';
import https from 'node:https';
import type { Socket } from 'node:net';
import { setImmediate } from 'node:timers/promises';
import { TLSSocket } from 'node:tls';
import { createChannelBinding } from './ntlm.ts';

/**
 * A connection that rests may be lost without a word: to a firewall, a new address, the host's own limit. The request that
 * finds out is lost, too, and nobody can say whether the host has read it.
 */
const REST_LIMIT_MS = 5000;
/** Hosts keep to the envelope size that they are told, half a megabyte at most. */
const MAX_ANSWER_BYTES = 8_000_000;
/** How many times as long as a connection may stay silent an exchange may take, however little comes at a time. */
const MAX_SILENCES = 10;

/** Follows the name of a host that was lost over something. */
export const OPEN_FATE = 'What it was asked to do may have been done all the same, or still be under way.';

export interface WinHttpEndpoint {
  host: string;
  port: number;
  transport: 'http' | 'https';
  path: string;
  /** False accepts any certificate. */
  rejectUnauthorized?: boolean;
  /** How long a request's connection may stay silent. */
  idleLimitMs: number;
}

export interface RawResponse {
  status: number;
  headers: http.IncomingHttpHeaders;
  body: Buffer;
}

/** One connection to a Windows host, opened again where it has rested too long; one request at a time. */
export class WinHttpConnection {
  readonly #endpoint: WinHttpEndpoint;
  readonly #agent: http.Agent;
  #socket: Socket | undefined;
  #answeredAt = 0;

  constructor(endpoint: WinHttpEndpoint) {
    this.#endpoint = endpoint;
    // With one socket allowed, the second part of a handshake waits for the first one's instead of opening another.
    const options = { keepAlive: true, maxSockets: 1, timeout: REST_LIMIT_MS };
    this.#agent =
      endpoint.transport === 'http'
        ? new http.Agent(options)
        : new https.Agent({ ...options, rejectUnauthorized: endpoint.rejectUnauthorized ?? true });
  }

  /** What carries the next request, as long as it is still the one that has carried the last. */
  get socket(): Socket | undefined {
    return this.#socket?.destroyed ? undefined : this.#socket;
  }

  /** Leaves a connection on which a request could be lost; the next one opens another. */
  async leaveIfDoubtful(): Promise<void> {
    // What the host has closed while this process was busy is heard of in a whole turn of the event loop: from here to
    // the end of this one, and on to the next one's.
    await setImmediate();
    await setImmediate();
    // The clock on the wall also counts the time in which this machine was asleep.
    const hasRested = Date.now() - this.#answeredAt > REST_LIMIT_MS;
    if (hasRested || !this.#socket?.writable) this.#agent.destroy();
  }

  /** Ties a login to the TLS connection; there is nothing to tie it to over HTTP. */
  get channelBinding(): Buffer | undefined {
    const certificate = this.#socket instanceof TLSSocket && this.#socket.getPeerX509Certificate();
    if (!certificate) return undefined;
    const [hashName = 'sha256'] = /sha(?:384|512)/i.exec(certificate.signatureAlgorithm ?? '') ?? [];
    return createChannelBinding(certificate.raw, hashName.toLowerCase());
  }

  post(body: Buffer, headers: Record<string, string>): Promise<RawResponse> {
    const { host, port, path, transport, idleLimitMs } = this.#endpoint;
    const { promise, resolve, reject } = Promise.withResolvers<RawResponse>();
    const request = (transport === 'https' ? https : http).request({
      agent: this.#agent,
      host,
      port,
      path,
      method: 'POST',
      timeout: idleLimitMs,
      headers: {
        'Content-Type': 'application/soap+xml;charset=UTF-8',
        'Content-Length': body.length,
        Connection: 'keep-alive',
        ...headers,
      },
    });
    const giveUp = (message: string, syscall?: 'connect') => {
      reject(Object.assign(new Error(message), { syscall }));
      request.destroy();
    };
    request.on('timeout', () => {
      const isUnreached = request.socket?.connecting;
      giveUp(`WinRM request timed out after ${idleLimitMs}ms`, isUnreached ? 'connect' : undefined);
    });
    request.on('error', (error) => reject(explainFailure(error, host)));
    request.on('response', (response) => {
      this.#socket = response.socket;
      const chunks: Buffer[] = [];
      let length = 0;
      response.on('error', (error) => reject(explainFailure(error, host)));
      response.on('data', (chunk: Buffer) => {
        chunks.push(chunk);
        length += chunk.length;
        if (length > MAX_ANSWER_BYTES)
          giveUp(`The host ${host} answered with more than ${MAX_ANSWER_BYTES} bytes.`);
      });
      response.on('end', () => {
        const { statusCode: status = 0, headers } = response;
        this.#answeredAt = Date.now();
        resolve({ status, headers, body: Buffer.concat(chunks) });
      });
    });
    request.end(body);
    const limit = setTimeout(
      () => giveUp(`The host ${host} has not come to the end of its answer.`),
      MAX_SILENCES * idleLimitMs,
    );
    return promise.finally(() => clearTimeout(limit));
  }
}

function explainFailure(error: NodeJS.ErrnoException, host: string): Error {
  const { code = '', syscall = '' } = error;
  if (code === 'ECONNRESET' || /^(read|write)$/.test(syscall)) {
    return new Error(`The connection to ${host} was lost before its answer came (${code}). ${OPEN_FATE}`, {
      cause: error,
    });
  }
  // Of a wrong name or an expired one Node.js says so itself, and to trust it would not help.
  if (!/SELF_SIGNED|UNABLE_TO/.test(code)) return error;
  // Windows makes its certificate itself, which nobody else knows. Node.js would advise options of its own command line.
  return new Error(
    `This machine does not trust the certificate of ${host} (${code}). Start Tovrel with ` +
      'NODE_EXTRA_CA_CERTS=FILE, where FILE holds that certificate; docs/connections.md says how to get it.',
    { cause: error },
  );
}
