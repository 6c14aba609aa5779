import { once } from 'node:events';
import { createServer } from 'node:net';
import {
  resolveWsGatewayHost,
  type WsGatewayPolicy,
} from '../../services/Gateway/websocket/gatewayPolicy.ts';

/** Says all that the operator needs; a stack trace would only hide it. */
export class PortTakenError extends Error {
  constructor(port: number) {
    super(`Port ${port} is taken, perhaps by another Tovrel server. KORBACKEND_WS_PORT chooses another one.`);
  }
}

/** Asked before any store opens: a second server would mark the first one's runs as aborted and open its tabs. */
export async function requireFreePort({ access, port, hostOverride }: WsGatewayPolicy): Promise<void> {
  if (access === 'disabled') return;
  const probe = createServer((socket) => socket.destroy()).listen(
    port,
    hostOverride || resolveWsGatewayHost(access),
  );
  try {
    await once(probe, 'listening');
  } catch (error) {
    throw (error as NodeJS.ErrnoException).code === 'EADDRINUSE' ? new PortTakenError(port) : error;
  }
  await probe[Symbol.asyncDispose]();
}
