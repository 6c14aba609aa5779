import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { SshTunnelConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { type ProxyServer, startHttpProxy, startSocksProxy } from '@tovrel/testing/network/proxyServers.ts';
import { type SshServer, startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab } from '@tovrel/testing/network/sshTab.ts';
import { startSwitchServer } from '@tovrel/testing/network/switchServer.ts';
import { until } from '@tovrel/testing/openShellTab.ts';
import { placeShell } from '@tovrel/testing/placeShell.ts';
import { SSHBackend } from './SSHBackend.ts';

const backend = new SSHBackend();

test('keys in the PKCS8 form log in, and a cipher that cannot be read is named', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  const directory = dirname(server.keyPath);
  const cases: [options: string[], passphrase: string, outcome: RegExp][] = [
    [['-t', 'rsa', '-b', '2048', '-m', 'PKCS8'], '', /korvash_precmd/],
    [['-t', 'ecdsa', '-m', 'PKCS8'], 'open sesame', /korvash_precmd/],
    [
      ['-t', 'ed25519', '-a', '1', '-Z', 'chacha20-poly1305@openssh.com'],
      'open sesame',
      /cipher chacha20-poly1305/,
    ],
  ];
  for (const [index, [options, passphrase, outcome]] of cases.entries()) {
    const privateKeyPath = join(directory, `other-${index}`);
    execFileSync('ssh-keygen', ['-q', ...options, '-N', passphrase, '-f', privateKeyPath]);
    appendFileSync(join(directory, 'authorized-keys'), readFileSync(`${privateKeyPath}.pub`));
    const tab = await openSshTab(t, backend, server, {
      authMethod: 'privateKey',
      privateKeyPath,
      passphrase,
    });
    await tab.until(outcome);
  }
  const tab = await openSshTab(t, backend, server, {
    authMethod: 'privateKey',
    privateKeyPath: join(directory, 'other-1'),
    passphrase: 'guess',
  });
  await tab.until(/✘ Failed to read private key: The passphrase does not open the key\./);
});

test("a key in PuTTY's own format leads to the command that converts it", {
  skip: lacks('puttygen'),
}, async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  process.env.HOME = dirname(server.keyPath);
  const privateKeyPath = '~/old key.ppk';
  execFileSync('puttygen', [server.keyPath, '-O', 'private', '-o', join(process.env.HOME, 'old key.ppk')]);
  const login = { authMethod: 'privateKey', privateKeyPath } as const;
  const refused = await openSshTab(t, backend, server, login);
  const [, command] =
    /PuTTY's format\. Convert it: (.*?)\x1b/.exec(await refused.until(/Convert it: .*\r\n/)) ?? [];
  execFileSync('sh', ['-c', command!]);
  const converted = await openSshTab(t, backend, server, {
    ...login,
    privateKeyPath: privateKeyPath.replace('.ppk', '.key'),
  });
  await converted.until(/korvash_precmd/);
});

test('an address in brackets is that between them, also behind a jump host', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  const { port, password } = server;
  const address = {
    host: `[${server.host}]`,
    port,
    username: 'alice',
    authMethod: 'password',
    password,
  } as const;
  const tab = await openSshTab(t, backend, server, { ...address, jumpHost: address });
  await tab.until(/korvash_precmd/);
});

test('a failed forward stays readable, and a greeting is no part of the system information', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  writeFileSync(join(server.homeOf('alice'), '.bashrc'), 'echo Welcome to prod');
  const tab = await openSshTab(t, backend, server, {
    tunnels: [
      {
        id: 't',
        name: 't',
        type: 'Local',
        host: server.host,
        port: server.port,
        targetAddress: 'localhost',
        targetPort: 1,
      },
    ],
  });
  const shown = await tab.until(/korvash_precmd/);
  assert.match(shown.slice(shown.lastIndexOf('\x1b[2J')), /Port forward failed/);
  const { platform, hostname } = (await backend.getSystemInfo(tab.id))!;
  assert.deepEqual([platform, hostname], ['linux', execFileSync('hostname', { encoding: 'utf8' }).trim()]);
});

test('a server that gives no terminal does not leave the tab waiting', async (t) => {
  const server = await startSshServer({ config: ['PermitTTY no'] });
  t.after(() => server.close());
  const tab = await openSshTab(t, backend, server);
  await tab.until(/gives no terminal.*\x1b\[2J.*gives no terminal/s);
  assert.equal(backend.getInitializationState(tab.id), 'ready');
  backend.write(tab.id, 'expr 40 + 2\r');
  await tab.until(/42\r\n/);
});

test('a server that speaks only old algorithms leads to the choice that reaches it', async (t) => {
  const server = await startSshServer({ config: ['KexAlgorithms diffie-hellman-group14-sha1'] });
  t.after(() => server.close());
  const modern = await openSshTab(t, backend, server);
  await modern.until(/no matching key exchange algorithm\. For an old server choose "Algorithms: Legacy"/);
  const legacy = await openSshTab(t, backend, server, { algorithmsPreset: 'legacy' });
  await legacy.until(/Shell ready/);
});

test('a server that never opens the shell ends the attempt', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  const { Server } = (await import('ssh2')).default;
  const hanging = new Server({ hostKeys: [readFileSync(server.keyPath)] }, (client) => {
    client.on('error', () => {});
    client.on('authentication', (context) => context.accept());
    client.on('session', (accept) => {
      accept()
        .on('exec', (_accept, reject) => reject())
        .on('sftp', (_accept, reject) => reject())
        .on('shell', () => {});
    });
  });
  t.after(() => hanging.close());
  await new Promise<void>((resolve) => hanging.listen(0, '127.0.0.1', resolve));
  const { port } = hanging.address() as AddressInfo;
  const impatient = new SSHBackend({ timing: { shellOpeningMs: 100 } });
  const tab = await openSshTab(t, impatient, server, { port });
  assert.equal(await tab.ended(), -1);
  assert.match(tab.output(), /✘ Failed to open shell: The server did not answer/);
});

test('a hop without a port is reached at 22', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  const { host, port, password } = server;
  const jumpHost = { host, port, password, username: 'alice', authMethod: 'password' } as const;
  const tab = await openSshTab(t, backend, server, { port: undefined, jumpHost });
  await tab.until(/forward to target [\d.]+:22\.\.\./);
});

test('a wrong password is not tried again, be it of the host or of a proxy, nor a key that cannot be read', async (t) => {
  const server = await startSshServer();
  const credentials = { username: 'carrier', password: 'right' };
  const proxies = [await startHttpProxy(credentials), await startSocksProxy(credentials)] as const;
  t.after(() => Promise.all([server, ...proxies].map((each) => each.close())));
  const service = createTerminalService({ backends: { ssh: backend } });
  const { host, port, password } = server;
  const through = (type: 'http' | 'socks5', { port }: ProxyServer) => ({
    password,
    proxy: { ...credentials, type, host: '127.0.0.1', port, password: 'guess' },
  });
  const unreadable = { authMethod: 'privateKey', privateKey: 'no key' } as const;
  const jumpHost = { host, port, username: 'alice', ...unreadable };
  const logins = [
    ...[{ password: 'guess' }, through('http', proxies[0]), through('socks5', proxies[1])],
    ...[unreadable, { password, jumpHost }],
  ];
  for (const [index, login] of logins.entries()) {
    const id = String(index);
    t.after(() => service.kill(id));
    const ended = new Promise((resolve) => {
      service.setRawEventPublisher((channel) => channel === 'terminal:exit' && resolve(channel));
    });
    await service.createTerminal({
      ...{ type: 'ssh', id, title: id, cols: 80, rows: 24 },
      ...{ host, port, username: 'alice', authMethod: 'password', ...login },
    });
    await ended;
    assert.equal(service.getTerminalById(id)?.reconnectState?.gaveUp, true, JSON.stringify(login));
  }
});

test('nobody logs in again by himself where the other side has ended the session in order', async (t) => {
  const server = await startSshServer({ config: ['ForceCommand echo started; exit 3'] });
  t.after(() => server.close());
  const device = await startSwitchServer(t, server);
  const service = createTerminalService({ backends: { ssh: backend } });
  const lose = async (id: string, port: number, whenReady = () => {}) => {
    t.after(() => service.kill(id));
    const ended = new Promise<void>((resolve) => {
      service.setRawEventPublisher((channel) => {
        if (channel === 'terminal:exit') resolve();
        else if (service.getTerminalById(id)?.runtimeState === 'ready') whenReady();
      });
    });
    const { host, password } = server;
    await service.createTerminal({
      ...{ type: 'ssh', id, title: id, cols: 80, rows: 24 },
      ...{ host, port, username: 'alice', authMethod: 'password', password },
    });
    await ended;
    return service.getTerminalById(id)?.reconnectState?.scheduled;
  };
  assert.equal(await lose('forced command', server.port), undefined);
  assert.equal(await lose('idle device', device.port, device.logOut), undefined);
  assert.equal(await lose('no server', await findFreePort()), true);
});

test('nobody logs in again by himself where idle people are logged out, but whoever leaves the shell or forwards a port does', {
  skip: lacks('zsh') || lacks('mksh'),
}, async (t) => {
  const users = { bash: '/bin/bash', zsh: '/bin/zsh', mksh: '/bin/mksh' };
  const server = await startSshServer({ users });
  t.after(() => server.close());
  const service = createTerminalService({ backends: { ssh: backend } });
  const { host, port, password } = server;
  const ends = async (username: string, typed: string, tunnels: SshTunnelConfig[] = []) => {
    const id = `${username} ${typed} ${tunnels.length}`;
    t.after(() => service.kill(id));
    await service.createTerminal({
      ...{ type: 'ssh', id, title: id, cols: 80, rows: 24, tunnels },
      ...{ host, port, username, authMethod: 'password', password },
    });
    await until(() => service.getTerminalById(id)?.runtimeState === 'ready');
    await service.runCommandAndWait(id, 'true');
    service.write(id, typed);
    await until(() => service.getTerminalById(id)?.runtimeState === 'exited');
    return service.getTerminalById(id)?.reconnectState?.scheduled ?? false;
  };
  for (const shell of Object.keys(users)) {
    const forward = { type: 'Dynamic', port: await findFreePort() } as const;
    const isTriedAgain = await Promise.all([
      ...['TMOUT=3\r', 'TMOUT=3\rexit\r', '\x04'].map((typed) => ends(shell, typed)),
      ends(shell, 'TMOUT=3\r', [forward]),
    ]);
    assert.deepEqual(isTriedAgain, [false, true, true, true], shell);
  }
});

test('what the start files ask is shown, and answered by the user alone', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  writeFileSync(
    join(server.homeOf('alice'), '.bash_profile'),
    `echo Loading; sleep 1.5; read -p 'Which environment? ' first
    echo 'Press ENTER to accept the notice.'; read second`,
  );
  const service = createTerminalService({ backends: { ssh: backend } });
  t.after(() => service.kill('a'));
  let shown = '';
  let wake = () => {};
  service.setRawEventPublisher((_channel, event) => {
    shown += (event as { data?: string }).data ?? '';
    wake();
  });
  const until = async (isReached: () => boolean) => {
    while (!isReached()) await new Promise<void>((resolve) => (wake = resolve));
  };
  const { host, port, password } = server;
  await service.createTerminal({
    ...{ type: 'ssh', id: 'a', title: 'a', cols: 80, rows: 24 },
    ...{ host, port, username: 'alice', authMethod: 'password', password },
  });
  await until(() => shown.includes('Which environment? '));
  service.write('a', 'prod\r');
  await until(() => shown.includes('accept the notice.'));
  service.write('a', 'ye');
  await pause(1500);
  service.write('a', 's\r');
  await until(() => service.getTerminalById('a')?.runtimeState === 'ready');
  const { stdoutDelta, exitCode } = await service.runCommandAndWait('a', 'echo "<$first,$second>"; (exit 3)');
  assert.deepEqual([stdoutDelta, exitCode], ['<prod,yes>', 3]);
});

test('a machine is examined again after a tab that was closed or lost its connection meanwhile', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  const closed = await openSshTab(t, backend, server);
  await closed.until(/Detecting remote OS/);
  backend.kill(closed.id);
  await server.idle();
  const lost = await openSshTab(t, backend, server);
  await lost.until(/Detecting remote OS/);
  await server.crash();
  await lost.ended();
  await server.restart();
  const spared = await openSshTab(t, backend, server);
  await spared.until(/Opening interactive shell/);
  backend.kill(spared.id);
  await (await openSshTab(t, backend, server)).until(/Detecting remote OS/);
});

/** Opens a tab on a host that restarts twice while it is examined. */
async function openRestartingHost(t: TestContext, server: SshServer) {
  t.after(() => server.close());
  const quick = new SSHBackend({ timing: { shellInitRetryMs: 1500 } });
  const service = createTerminalService({ backends: { ssh: quick } });
  t.after(() => service.kill('a'));
  let examinations = 0;
  service.setRawEventPublisher((_channel, event) => {
    if (JSON.stringify(event).includes('Detecting remote OS')) examinations++;
  });
  const { host, port, password } = server;
  await service.createTerminal({
    ...{ type: 'ssh', id: 'a', title: 'a', cols: 80, rows: 24 },
    ...{ host, port, username: 'alice', authMethod: 'password', password },
  });
  for (const count of [1, 2]) {
    await until(() => examinations === count);
    await server.crash();
    await server.restart();
  }
  await until(() => service.getTerminalById('a')?.runtimeState === 'ready');
  return service;
}

test('a Windows host that restarts twice while it is examined comes back as one', {
  skip: lacks('windows-cmd'),
}, async (t) => {
  const server = await startSshServer({ users: { alice: placeShell(t, 'windows-cmd') } });
  const service = await openRestartingHost(t, server);
  const { stdoutDelta, exitCode } = await service.runCommandAndWait('a', '"up"; sh -c "exit 3"');
  assert.deepEqual([stdoutDelta, exitCode], ['up', 3]);
});

test('a host whose login opens a menu on the whole screen has its files also after two restarts', async (t) => {
  const server = await startSshServer();
  const menu = '[[ $- == *i* ]] && printf "\\e[?1049h[web-01] Choose: " && read -r choice\n';
  writeFileSync(join(server.homeOf('alice'), '.bashrc'), menu);
  const service = await openRestartingHost(t, server);
  assert.equal((await service.execOnTerminal('a', 'echo up'))?.stdout, 'up\n');
});

test('the connection to a server that does not answer is cut soon after its tab was closed', async (t) => {
  const silent = createServer({ allowHalfOpen: true }).listen(0, '127.0.0.1');
  t.after(() => silent.close());
  await once(silent, 'listening');
  const { port } = silent.address() as AddressInfo;
  const connected = once(silent, 'connection');
  const tab = await openSshTab(t, backend, { host: '127.0.0.1', port, password: '' });
  const [connection]: Socket[] = await connected;
  backend.kill(tab.id);
  await once(connection!.resume(), 'end');
  // A goodbye alone leaves the other half open. What is sent into a connection that is cut comes back as an error.
  const cut = new Promise((resolve) => connection!.on('error', resolve));
  const sending = setInterval(() => connection!.write('\n'), 100);
  t.after(() => clearInterval(sending));
  assert.ok(await Promise.race([cut, pause(10_000)]));
});
