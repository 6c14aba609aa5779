import { SSHBackend } from '@tovrel/backend/services/ssh/SSHBackend.ts';
import { NodePtyBackend } from '@tovrel/backend/services/terminal/local/NodePtyBackend.ts';
import type { TerminalService } from '@tovrel/backend/services/terminal/TerminalService.ts';
import { createTerminalService } from './createTerminalService.ts';
import { startSshServer } from './network/sshServer.ts';

/**
 * The tabs between which transfers are tried: this machine, two users of a server on it, and the first of them again
 * under an address that does not show where it leads.
 */
export const TEST_TABS = ['local', 'alice', 'bob', 'elsewhere'] as const;

export interface TestTabs {
  terminals: TerminalService;
  /** What `scp` and `ssh` need to reach the same server. */
  server: { host: string; port: number; keyPath: string };
  close(): Promise<void>;
}

export async function openTestTabs(): Promise<TestTabs> {
  const { host, port, keyPath, close } = await startSshServer({
    users: { alice: '/bin/bash', bob: '/bin/bash' },
  });
  const terminals = createTerminalService({
    backends: { local: new NodePtyBackend(), ssh: new SSHBackend() },
  });
  const ready = Promise.withResolvers<void>();
  terminals.setRawEventPublisher(() => {
    if (terminals.getAllTerminals().length === TEST_TABS.length) ready.resolve();
  });
  const screen = { cols: 80, rows: 24 };
  await terminals.createTerminal({ type: 'local', id: 'local', title: 'This machine', ...screen });
  for (const [id, username, address] of [
    ['alice', 'alice', host],
    ['bob', 'bob', host],
    ['elsewhere', 'alice', '127.1'],
  ] as const) {
    await terminals.createTerminal({
      type: 'ssh',
      id,
      title: `Tab ${id}`,
      username,
      host: address,
      port,
      authMethod: 'privateKey',
      privateKeyPath: keyPath,
      ...screen,
    });
  }
  await ready.promise;
  return {
    terminals,
    server: { host, port, keyPath },
    close: async () => {
      for (const id of TEST_TABS) terminals.kill(id);
      await close();
    },
  };
}
