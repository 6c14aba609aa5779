import { randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { text } from 'node:stream/consumers';
import { BRIDGE_PATH } from '@tovrel/shared/desktop/wire.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { type WebSocket, WebSocketServer } from 'ws';
import type { PageSource } from './pageSources.ts';

/** Under a name of its own the origin, and with it the pages' storage, is the same at every start whatever the port. */
export const PAGE_HOST = 'tovrel.localhost';
export const PAGE_ORIGIN = `http://${PAGE_HOST}`;

/**
 * Below it lies the one document that needs no secret: the empty one on which a window opens, and into which its page is
 * then written.
 */
export const OPENING_PATH = '/opening/';

/** The icon of the windows. */
const ICON_PATH = '/icon.svg';

/** To run first in every document of a window. */
export const FIRST_KEYS_SCRIPT = readFileSync(new URL('./firstKeys.js', import.meta.url), 'utf8');

const COOKIE_NAME = 'tovrel-window';
/** Base64 of the largest file that a page may write, with room to spare. */
const MAX_FRAME_BYTES = 256 * 1024 * 1024;
const DOWNLOAD_WAIT_MS = 60_000;

export interface BridgeEnd {
  connect(pageId: number, socket: WebSocket): void;
  /** Answers a message for which the page waits without going on. */
  answer(pageId: number, channel: string, args: unknown[]): unknown;
}

/** Serves the pages and their bridge on loopback. Whoever gets through controls the machine, so only our windows do. */
export class PageServer {
  readonly cookie = { name: COOKIE_NAME, value: randomBytes(32).toString('base64url') };
  readonly #source: PageSource;
  readonly #bridge: BridgeEnd;
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES });
  readonly #downloads = new Map<string, string>();
  readonly #server = createServer((request, response) => {
    this.#serve(request, response).catch((error: unknown) => {
      if (response.headersSent) response.destroy();
      else response.writeHead(500, { 'content-type': 'text/plain' }).end(messageOf(error));
    });
  }).on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head));

  constructor(source: PageSource, bridge: BridgeEnd) {
    this.#source = source;
    this.#bridge = bridge;
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  async listen(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
  }

  /** Keeps a JSON text until it is fetched, and answers its path. */
  offerDownload(json: string): string {
    const path = `${BRIDGE_PATH}/${randomUUID()}`;
    this.#downloads.set(path, json);
    setTimeout(() => this.#downloads.delete(path), DOWNLOAD_WAIT_MS).unref();
    return path;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = addressOf(request);
    if (url?.pathname.startsWith(OPENING_PATH)) return serveOpeningPage(url, response);
    // Browsers ask for it without cookies.
    if (url?.pathname === ICON_PATH) return this.#source.serve(request, response, url.pathname);
    // They name no origin when a page only reads from its own.
    if (!url || !this.#admits(request, { needsOrigin: request.method !== 'GET' })) {
      response.writeHead(403).end();
      return;
    }
    const json =
      url.pathname === BRIDGE_PATH ? await this.#answer(url, request) : this.#downloads.get(url.pathname);
    if (json === undefined) return this.#source.serve(request, response, url.pathname);
    this.#downloads.delete(url.pathname);
    response.writeHead(200, { 'content-type': 'application/json', 'cache-control': 'no-store' }).end(json);
  }

  async #answer(url: URL, request: IncomingMessage): Promise<string> {
    const { channel, args } = JSON.parse(await text(request));
    return JSON.stringify((await this.#bridge.answer(pageIdOf(url), channel, args)) ?? null);
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => socket.destroy());
    const url = addressOf(request);
    if (!url || !this.#admits(request, { needsOrigin: true })) {
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy());
    } else if (url.pathname === BRIDGE_PATH) {
      this.#sockets.handleUpgrade(request, socket, head, (opened) =>
        this.#bridge.connect(pageIdOf(url), opened),
      );
    } else {
      this.#source.upgrade(request, socket, head);
    }
  }

  #admits({ headers }: IncomingMessage, { needsOrigin }: { needsOrigin: boolean }): boolean {
    if (headers.origin === undefined ? needsOrigin : headers.origin !== PAGE_ORIGIN) return false;
    const expected = Buffer.from(`${this.cookie.name}=${this.cookie.value}`);
    return (headers.cookie ?? '').split('; ').some((cookie) => {
      const presented = Buffer.from(cookie);
      return presented.length === expected.length && timingSafeEqual(presented, expected);
    });
  }
}

/** Null for a request that is meant for another host. */
function addressOf({ headers, url = '/' }: IncomingMessage): URL | null {
  return headers.host === PAGE_HOST ? URL.parse(url, PAGE_ORIGIN) : null;
}

function pageIdOf(url: URL): number {
  return Number(url.searchParams.get('page'));
}

function serveOpeningPage(url: URL, response: ServerResponse): void {
  const asked = url.searchParams.get('background') ?? '';
  const background = /^[\w#(),.% ]+$/.test(asked) ? asked : 'black';
  response.writeHead(200, {
    'content-type': 'text/html',
    'content-security-policy': "frame-ancestors 'none'",
  });
  response.end(
    `<!doctype html><html style="background:${background}"><script>${FIRST_KEYS_SCRIPT}</script><title>Tovrel</title><link rel="icon" href="${ICON_PATH}">`,
  );
}
