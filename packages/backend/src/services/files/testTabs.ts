/*
 * Opens a local tab and two SSH tabs against one test server, and hands them over with a function
 * that ends them all. The server has to start first, since the SSH tabs need its host, port and
 * key.
 */
import { startSshServer } from '@tovrel/testing/sshServer.ts';
import { NodePtyBackend } from '../NodePtyBackend.ts';
import { SSHBackend } from '../SSHBackend.ts';
import { TerminalService } from '../TerminalService.ts';

/** The tabs between which transfers are tried: this machine, and two users of one server on loopback. */
export const TEST_TABS = ['local', 'alice', 'bob'] as const;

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
  const terminals = new TerminalService({
    backends: { local: new NodePtyBackend(), ssh: new SSHBackend() },
  });
  const ready = Promise.withResolvers<void>();
  // Set before the first tab is created, so that events raised during creation are seen. Each
  // event counts the tabs again; resolving a settled promise once more has no effect.
  terminals.setRawEventPublisher(() => {
    if (terminals.getAllTerminals().length === TEST_TABS.length) ready.resolve();
  });
  const screen = { cols: 80, rows: 24 };
  await terminals.createTerminal({ type: 'local', id: 'local', title: 'This machine', ...screen });
  for (const username of ['alice', 'bob']) {
    await terminals.createTerminal({
      type: 'ssh',
      id: username,
      title: `Server of ${username}`,
      username,
      host,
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
    // The tabs are killed before the server closes, so the server outlasts the sessions that use
    // it.
    close: async () => {
      for (const id of TEST_TABS) terminals.kill(id);
      await close();
    },
  };
}
