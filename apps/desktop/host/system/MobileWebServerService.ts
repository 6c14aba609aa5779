import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { join, resolve } from 'node:path';
import type { MobileWebStatus } from '@tovrel/shared/desktop/system.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { INDEX_PAGE, serveMobileWeb } from './serveMobileWeb.ts';

const log = logger('MobileWebServerService');

/** The gateway's port while the gateway runs. */
export type GatewayTarget = { port: number } | undefined;

/** Serves a folder of static pages to the local network; a phone loads them and then talks to the gateway. */
export class MobileWebServerService {
  readonly #folder: string;
  readonly #getGatewayTarget: () => GatewayTarget;
  /** Two starts at once would leave a listener that nothing can stop. */
  readonly #turns = new TurnQueue();
  #server: Server | undefined;

  constructor(folder: string, getGatewayTarget: () => GatewayTarget) {
    this.#folder = resolve(folder);
    this.#getGatewayTarget = getGatewayTarget;
  }

  getStatus(): MobileWebStatus {
    if (!this.#server) return { running: false, ...(!existsSync(this.#index) && { isMissing: true }) };
    const { port } = this.#server.address() as AddressInfo;
    return { running: true, port, urls: getLanUrls(port, this.#getGatewayTarget()) };
  }

  /** Without a port the system picks a free one. A server that runs is restarted. */
  start(preferredPort: number | null): Promise<MobileWebStatus> {
    return this.#turns.run(async () => {
      await this.#close();
      if (!existsSync(this.#index))
        throw new Error(`[MobileWebServerService] Mobile web runtime is missing index.html: ${this.#index}`);
      const server = createServer(
        (request, response) => void serveMobileWeb(this.#folder, request.url, response),
      );
      await once(server.listen(preferredPort ?? 0, '0.0.0.0'), 'listening');
      this.#server = server;
      const status = this.getStatus();
      log.info(`Started on port ${status.port}`);
      return status;
    });
  }

  stop(): Promise<void> {
    return this.#turns.run(() => this.#close());
  }

  get #index(): string {
    return join(this.#folder, INDEX_PAGE);
  }

  async #close(): Promise<void> {
    const server = this.#server;
    if (!server) return;
    this.#server = undefined;
    const closed = once(server.close(), 'close');
    // A phone keeps its connections open for as long as it likes.
    server.closeAllConnections();
    await closed;
    log.info('Stopped');
  }
}

function getLanUrls(port: number, target: GatewayTarget): string[] {
  const hosts = Object.values(networkInterfaces())
    .flatMap((addresses) => addresses ?? [])
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => address);
  return (hosts.length > 0 ? hosts : ['localhost']).map((host) => buildAccessUrl(host, port, target));
}

function buildAccessUrl(host: string, port: number, target: GatewayTarget): string {
  const url = new URL(`http://${host}:${port}`);
  if (target) url.searchParams.set('gateway', `ws://${host}:${target.port}`);
  return url.href;
}
