import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { SSHBackend } from '@tovrel/backend/services/ssh/SSHBackend.ts';
import type { TerminalService } from '@tovrel/backend/services/terminal/TerminalService.ts';
import { createTerminalService } from './createTerminalService.ts';
import { type SshServer, startSshServer } from './network/sshServer.ts';

/** What answers at a host: a shell, one that reports no ends of commands, nothing at all, or only silence. */
export type FleetHostKind = 'shell' | 'silent-shell' | 'dead' | 'mute';

export interface FleetHost {
  /** Also the id and the title of its tab. */
  name: string;
  address: string;
  port: number;
  /** Lets "alice" in. */
  keyPath: string;
  kind: FleetHostKind;
}

export interface Fleet {
  hosts: FleetHost[];
  terminalService: TerminalService;
  close(): Promise<void>;
}

/** What sshd can listen on, less the one address that a test server always takes. */
const ADDRESSES_PER_SERVER = 15;

/**
 * Opens a tab for each host and resolves when every one has come as far as it ever will. The hosts are as many machines
 * unless `machines` says otherwise.
 */
export async function openFleet(
  kinds: readonly FleetHostKind[],
  machines: number = kinds.length,
): Promise<Fleet> {
  // The whole loopback network leads here, so each of its addresses may stand for a machine.
  const addresses = Array.from({ length: machines }, (_, index) => `127.0.1.${index + 1}`);
  const servers: SshServer[] = [];
  for (let start = 0; start < addresses.length; start += ADDRESSES_PER_SERVER) {
    const listened = addresses.slice(start, start + ADDRESSES_PER_SERVER);
    servers.push(await startSshServer({ config: listened.map((address) => `ListenAddress ${address}`) }));
  }
  const muteServer = await startMuteServer();
  const hosts = kinds.map((kind, index): FleetHost => {
    const machine = index % machines;
    const address = addresses[machine]!;
    const server = servers[Math.floor(machine / ADDRESSES_PER_SERVER)]!;
    const ports: Partial<Record<FleetHostKind, number>> = { mute: muteServer.port, dead: 1 };
    const port = ports[kind] ?? server.port;
    return { name: `host-${index + 1}`, address, port, keyPath: server.keyPath, kind };
  });

  const terminalService = createTerminalService({ backends: { ssh: new SSHBackend() } });
  const pending = new Set(hosts.flatMap(({ name, kind }) => (kind === 'mute' ? [] : [name])));
  const settled = Promise.withResolvers<void>();
  terminalService.setRawEventPublisher(() => {
    for (const { id, runtimeState } of terminalService.getDisplayTerminals()) {
      if (runtimeState !== 'initializing') pending.delete(id);
    }
    if (pending.size === 0) settled.resolve();
  });
  for (const { name, address, port, keyPath, kind } of hosts) {
    await terminalService.createTerminal({
      ...{ type: 'ssh', id: name, title: name, cols: 80, rows: 24 },
      ...{ host: address, port, username: 'alice' },
      ...{ authMethod: 'privateKey', privateKeyPath: keyPath },
      ...(kind === 'silent-shell' && { algorithmsPreset: 'legacy' }),
    });
  }
  await settled.promise;
  return {
    hosts,
    terminalService,
    close: async () => {
      for (const { name } of hosts) terminalService.kill(name);
      muteServer.close();
      await Promise.all(servers.map((server) => server.close()));
    },
  };
}

/** Accepts connections and never says a word. */
async function startMuteServer(): Promise<{ port: number; close(): void }> {
  const sockets = new Set<Socket>();
  const server = createServer((socket) => sockets.add(socket.on('error', () => {})));
  server.listen(0, '0.0.0.0');
  await once(server, 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    close: () => {
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
