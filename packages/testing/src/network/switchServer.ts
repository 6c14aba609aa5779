import { readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import ssh2 from 'ssh2';
import { ScriptedSwitch } from '../ScriptedSwitch.ts';
import type { SshServer } from './sshServer.ts';

export interface SwitchServer extends Pick<SshServer, 'host' | 'port' | 'password'> {
  /** How often somebody has logged in. */
  readonly logins: number;
  /** All lines that the switch has been sent. */
  readonly lines: readonly string[];
  /** Ends each session as an idle one. */
  logOut(): void;
}

/**
 * A switch behind SSH, which has one channel for its command line and refuses any other. One that `isStrict` lets it begin,
 * and ends the whole connection with it, as some routers do.
 */
export async function startSwitchServer(
  t: TestContext,
  { keyPath, host, password }: SshServer,
  { prompt = 'sw1#', isStrict = false } = {},
): Promise<SwitchServer> {
  const ends: ScriptedSwitch[] = [];
  const clients = new Set<ssh2.Connection>();
  let logins = 0;
  const server = new ssh2.Server({ hostKeys: [readFileSync(keyPath)] }, (client) => {
    let hasChannel = false;
    clients.add(client);
    client.on('close', () => clients.delete(client));
    client.on('error', () => {});
    client.on('authentication', (context) => {
      if (context.method === 'password') logins++;
      if (context.method === 'password') context.accept();
      else context.reject(['password']);
    });
    client.on('session', (accept, reject) => {
      if (hasChannel && !isStrict) return reject();
      hasChannel = true;
      accept()
        .on('pty', (acceptPty) => acceptPty?.())
        .on('exec', (acceptExec) => {
          acceptExec().exit(1);
          client.end();
        })
        .on('sftp', (_accept, rejectSftp) => rejectSftp())
        .on('shell', (acceptShell) => {
          const channel = acceptShell();
          const end = new ScriptedSwitch({ prompt }, (text) => channel.write(text));
          ends.push(end);
          channel.on('data', (keys: Buffer) => end.write(keys.toString()));
          channel.write(`\r\nAuthorized users only\r\n\r\n${prompt}`);
        });
    });
  });
  await new Promise<void>((resolve) => server.listen(0, host, resolve));
  t.after(() => server.close());
  return {
    host,
    password,
    port: (server.address() as AddressInfo).port,
    get lines() {
      return ends.flatMap(({ lines }) => lines);
    },
    get logins() {
      return logins;
    },
    logOut: () => {
      for (const client of clients) client.end();
    },
  };
}
