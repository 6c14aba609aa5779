import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SharedFrame } from '../GatewayTransport.ts';
import type { GatewaySocket } from './gatewayServer.ts';
import { WebSocketClientTransport } from './WebSocketClientTransport.ts';

const MIB = 1024 * 1024;

test('a client goes for a long backlog, not for one long frame', () => {
  const socket = {
    OPEN: 1,
    readyState: 1,
    bufferedAmount: 0,
    send(bytes: Uint8Array) {
      this.bufferedAmount += bytes.length;
    },
    terminate() {
      this.readyState = 3;
    },
  };
  const logger = { info: () => {}, warn: () => {}, error: () => {} };
  const transport = new WebSocketClientTransport(socket as unknown as GatewaySocket, logger);
  const push = (bytes: number) => {
    const payload = 'x'.repeat(bytes);
    transport.send(
      'terminal:data',
      payload,
      new SharedFrame({ type: 'gateway:raw', channel: 'terminal:data', payload }),
    );
  };
  push(40 * MIB);
  push(1);
  assert.equal(socket.readyState, 1);

  socket.bufferedAmount = 0;
  for (let frame = 0; frame < 40; frame++) push(MIB);
  assert.equal(socket.readyState, 3);
});
