import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { SshConnectionConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { startHttpProxy, startSocksProxy } from '@tovrel/testing/network/proxyServers.ts';
import { type SshServer, startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { openSshTab } from '@tovrel/testing/network/sshTab.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import type { ShellActivity } from '../terminal/shellActivity.ts';
import { KnownHosts } from './connection/KnownHosts.ts';
import { SSHBackend } from './SSHBackend.ts';

const server = await startSshServer();
after(() => server.close());

const backend = new SSHBackend();

describe('the login', () => {
  const keys: [string, Partial<SshConnectionConfig>][] = [
    ['a key file with a passphrase', { privateKeyPath: server.lockedKeyPath, passphrase: server.passphrase }],
    ['a key file below the home directory', { privateKeyPath: `~/${relative(homedir(), server.keyPath)}` }],
    ['the text of a key', { privateKey: readFileSync(server.keyPath, 'utf8'), privateKeyPath: '/missing' }],
  ];
  for (const [name, credentials] of keys) {
    test(`${name} opens the door`, async (t) => {
      const tab = await openSshTab(t, backend, server, {
        authMethod: 'privateKey',
        password: undefined,
        ...credentials,
      });
      await tab.until(/korvash_precmd/);
    });
  }

  test('a missing key file and a wrong password are told, and the session ends once', async (t) => {
    const missing = await openSshTab(t, backend, server, {
      authMethod: 'privateKey',
      privateKeyPath: '/missing',
    });
    assert.equal(await missing.ended(), -1);
    assert.match(
      missing.output(),
      /✘ Failed to read private key: .*ENOENT.*▹ Connecting.*✘ 127\.0\.0\.1 refused "alice" without a key\..*✘ SSH Error: .+\r\n/s,
    );

    const wrong = await openSshTab(t, backend, server, { password: 'guess' });
    assert.equal(await wrong.ended(), -1);
    assert.match(wrong.output(), /refused the password of "alice"\.[\s\S]*✘ SSH Error: /);
    assert.deepEqual(wrong.exits, [-1]);

    const { host, port } = server;
    const jumpHost = { host, port, username: 'gate', authMethod: 'password', password: 'guess' } as const;
    const onTheWay = await openSshTab(t, backend, server, { jumpHost });
    await onTheWay.ended();
    assert.match(onTheWay.output(), /refused the password of "gate"\.[\s\S]*✘ Connection failed: /);
  });

  test('a password is given where the server asks for it in a dialogue', async (t) => {
    const { Server } = (await import('ssh2')).default;
    const asking = new Server({ hostKeys: [readFileSync(server.keyPath)] }, (client) => {
      client.on('error', () => {});
      client.on('authentication', (context) => {
        if (context.method !== 'keyboard-interactive') return context.reject(['keyboard-interactive']);
        context.prompt([{ prompt: 'Password: ', echo: false }], ([answer]) => {
          answer === server.password ? context.accept() : context.reject();
        });
      });
    });
    t.after(() => asking.close());
    await new Promise<void>((resolve) => asking.listen(0, '127.0.0.1', resolve));
    const tab = await openSshTab(t, backend, server, { port: (asking.address() as AddressInfo).port });
    await tab.until(/Connection established/);
  });
});

describe('the host key', () => {
  test('a changed key is refused before the password is sent, also after a restart', async (t) => {
    const other = await startSshServer();
    t.after(() => other.close());
    const file = join(temporaryDirectory(t), 'known-hosts.json');
    const first = await openSshTab(t, new SSHBackend({ knownHosts: new KnownHosts(file) }), other);
    await first.until(/korvash_precmd/);

    await other.crash();
    await other.renewHostKeys();
    await other.restart();
    const later = new SSHBackend({ knownHosts: new KnownHosts(file) });
    const impostor = await openSshTab(t, later, other);
    assert.equal(await impostor.ended(), -1);
    assert.match(impostor.output(), /✘ SSH Error: The host key of 127\.0\.0\.1:\d+ has changed/);
    const afterRestart = other.log().split('Server listening').at(-1) ?? '';
    assert.match(afterRestart, /Connection from/);
    assert.doesNotMatch(afterRestart, /alice/);

    writeFileSync(file, '{}');
    await (await openSshTab(t, later, other)).until(/korvash_precmd/);
  });

  test('the other keys of a known server are known too, also after a long session', async (t) => {
    const rekeying = await startSshServer({ hostKeys: ['ed25519', 'rsa'], config: ['RekeyLimit 1M'] });
    t.after(() => rekeying.close());
    const fresh = new SSHBackend();
    const tab = await openSshTab(t, fresh, rekeying);
    await tab.until(/korvash_precmd/);
    await tab.run('seq 1 200000');
    await (await openSshTab(t, fresh, rekeying, { algorithmsPreset: 'legacy' })).until(/Shell ready/);
  });
});

describe('the way to the server', () => {
  test('two jump hosts and a proxy form one chain, which ends with the tab', async (t) => {
    const credentials = { username: 'carrier', password: 'p@ss:word' };
    const proxy = await startSocksProxy(credentials);
    const [outer, inner] = await Promise.all([startSshServer(), startSshServer()]);
    t.after(() => Promise.all([proxy.close(), outer.close(), inner.close()]));
    const login = { username: 'alice', authMethod: 'privateKey' as const };

    const tab = await openSshTab(t, backend, server, {
      proxy: { type: 'http', host: 'ignored', port: 1 },
      jumpHost: {
        ...login,
        host: '127.0.0.1',
        port: inner.port,
        privateKeyPath: inner.keyPath,
        jumpHost: {
          ...login,
          host: 'localhost',
          port: outer.port,
          privateKeyPath: outer.keyPath,
          proxy: { type: 'socks5', host: proxy.port ? '127.0.0.1' : '', port: proxy.port, ...credentials },
        },
      },
    });
    await tab.until(
      new RegExp(
        [
          String.raw`\[Jump:127.0.0.1\] Establishing tunnel via jump host 127.0.0.1`,
          String.raw`\[Jump:localhost\] Establishing tunnel via jump host localhost`,
          String.raw`\[Jump:localhost\] Jump host ready. Requesting forward to target 127.0.0.1:${inner.port}`,
          String.raw`\[Jump:127.0.0.1\] Jump host ready. Requesting forward to target 127.0.0.1:${server.port}`,
          String.raw`\[Final\] Using tunnel socket`,
          'korvash_precmd',
        ].join('.*'),
        's',
      ),
    );
    assert.deepEqual(proxy.targets, [`localhost:${outer.port}`]);

    backend.kill(tab.id);
    await Promise.all([outer.idle(), inner.idle()]);
    assert.deepEqual(tab.exits, []);
  });

  test('a jump host that cannot reach the target says so', async (t) => {
    const tab = await openSshTab(t, backend, server, {
      port: 1,
      jumpHost: {
        host: server.host,
        port: server.port,
        username: 'alice',
        authMethod: 'password',
        password: server.password,
      },
    });
    assert.equal(await tab.ended(), -1);
    assert.match(
      tab.output(),
      /✘ Connection failed: \[Jump:127\.0\.0\.1\] Jump host failed to forward to 127\.0\.0\.1/,
    );
  });

  for (const [type, start] of [
    ['socks5', startSocksProxy],
    ['http', startHttpProxy],
  ] as const) {
    test(`a proxy of type ${type} lets in only who knows its password`, async (t) => {
      const credentials = { username: 'carrier', password: 'p@ss:word' };
      const proxy = await start(credentials);
      t.after(() => proxy.close());
      const route = { type, host: '127.0.0.1', port: proxy.port, ...credentials };
      await (await openSshTab(t, backend, server, { proxy: route })).until(/korvash_precmd/);
      assert.deepEqual(proxy.targets, [`127.0.0.1:${server.port}`]);

      const refused = await openSshTab(t, backend, server, { proxy: { ...route, password: 'guess' } });
      assert.equal(await refused.ended(), -1);
      assert.match(refused.output(), /✘ Connection failed: .*refused its user or password\./);
    });
  }
});

describe('old machines', () => {
  let old: SshServer;
  before(async () => {
    old = await startSshServer({
      hostKeys: ['rsa'],
      config: [
        'KexAlgorithms diffie-hellman-group1-sha1',
        'HostKeyAlgorithms ssh-rsa',
        'Ciphers 3des-cbc',
        'MACs hmac-md5-96',
      ],
    });
  });
  after(() => old.close());
  for (const algorithmsPreset of ['legacy', 'cisco'] as const) {
    test(`the preset ${algorithmsPreset} speaks to a server of the past, with a plain shell`, async (t) => {
      const tab = await openSshTab(t, backend, old, { algorithmsPreset, termType: 'vt220' });
      await tab.until(/✔ Shell ready\..*[#$] /s);
      assert.equal(backend.getRemoteOs(tab.id), 'unix');
      backend.write(tab.id, 'echo "<$TERM>"\r');
      await tab.until(/<vt220>/);
      await assert.rejects(backend.statFile(tab.id, '/'), new Error('This device has no files.'));

      const modern = await openSshTab(t, backend, old);
      assert.equal(await modern.ended(), -1);
    });
  }
});

describe('a lost connection', () => {
  test('a server that dies ends the session, and one that is back serves the same tab', async (t) => {
    const fragile = await startSshServer();
    t.after(() => fragile.close());
    const tab = await openSshTab(t, backend, fragile);
    await tab.until(/korvash_precmd/);
    await fragile.crash();
    assert.equal(await tab.ended(), -1);
    const refused = await openSshTab(t, backend, fragile, { id: tab.id });
    assert.equal(await refused.ended(), -1);
    assert.match(refused.output(), /✘ SSH Error: .*ECONNREFUSED/);

    await fragile.restart();
    await (await openSshTab(t, backend, fragile, { id: tab.id })).until(/korvash_precmd/);
    assert.deepEqual(tab.exits, [-1]);
  });

  test('a line that has gone dead is given up', async (t) => {
    const relay = await startTcpRelay(server.port);
    t.after(() => relay.close());
    const impatient = new SSHBackend({ timing: { keepaliveIntervalMs: 100 } });
    const tab = await openSshTab(t, impatient, server, { port: relay.port });
    await tab.until(/korvash_precmd/);
    relay.stall();
    assert.equal(await tab.ended(), -1);
    assert.match(tab.output(), /✘ SSH Error: Keepalive timeout/);
  });

  test('a killed session says nothing more and leaves its successor alone', async (t) => {
    const first = await openSshTab(t, backend, server);
    await first.until(/Connection established/);
    const before = first.output();
    backend.kill(first.id);
    const second = await openSshTab(t, backend, server, { id: first.id });
    await second.until(/korvash_precmd/);
    await second.run('true');
    assert.equal(first.output(), before);
    assert.deepEqual([...first.exits, ...second.exits], []);
  });
});

describe('commands beside the shell', () => {
  test('output, input and failure come back', async (t) => {
    const tab = await openSshTab(t, backend, server);
    await tab.until(/korvash_precmd/);
    const both = await backend.execOnSession(tab.id, 'cat; echo oops >&2', undefined, { stdin: 'übergabe' });
    assert.deepEqual(both, { stdout: 'übergabe', stderr: 'oops\n' });
    assert.equal(await backend.execOnSession('unknown', 'true'), null);
    const info = await backend.getSystemInfo(tab.id);
    assert.equal(info?.platform, process.platform);
    assert.equal(info?.isRemote, true);
  });

  test('what the start files of the shell print is no part of their output', async (t) => {
    const noisy = await startSshServer();
    t.after(() => noisy.close());
    const tab = await openSshTab(t, backend, noisy);
    await tab.until(/korvash_precmd/);
    writeFileSync(join(noisy.homeOf('alice'), '.bashrc'), 'echo Welcome');
    assert.equal((await backend.execOnSession(tab.id, 'echo hello'))?.stdout, 'hello\n');
    backend.write(tab.id, 'sleep 60 & echo beg""un\n');
    await tab.until(/begun/);
    assert.equal((await activityOf(tab.id)).hasJobs, true);
  });

  test('commands that outlive their limit leave no session behind', async (t) => {
    const common = await startSshServer({ unprivileged: true });
    t.after(() => common.close());
    const tab = await openSshTab(t, backend, common);
    await tab.until(/korvash_precmd/);
    const pids = join(common.homeOf('alice'), 'pids');
    await backend.execOnSession(tab.id, ': > pids');
    let started: string[] = [];
    // A server allows ten sessions at once, and a busy one takes its time to end those that were abandoned.
    for (let round = 0; round < 20 && started.length <= 10; round++) {
      const late = Array.from({ length: 5 }, () =>
        backend.execOnSession(tab.id, 'echo $$ >> pids; exec sleep 60', 300),
      );
      assert.deepEqual(new Set(await Promise.all(late)), new Set([null]));
      started = readFileSync(pids, 'utf8').split('\n').filter(Boolean);
    }
    assert.ok(started.length > 10, `${started.length} commands ran`);
    await untilGone(started);
    assert.equal((await backend.execOnSession(tab.id, 'echo free'))?.stdout, 'free\n');
  });

  test('a stream waits for its reader, ends with the reader, and fails with the command', async (t) => {
    const tab = await openSshTab(t, backend, server);
    await tab.until(/korvash_precmd/);
    const stream = async (command: string) => {
      const result = await backend.execOnSession(tab.id, command, 0, { streamStdout: true });
      assert.ok(result?.stdoutStream);
      return result.stdoutStream;
    };
    const early = await stream('echo early');
    await backend.execOnSession(tab.id, 'sleep 0.2');
    for await (const chunk of early) assert.equal(String(chunk), 'early\n');

    let bytes = 0;
    for await (const chunk of await stream('head -c 20000000 /dev/zero')) bytes += chunk.length;
    assert.equal(bytes, 20_000_000);

    for await (const _chunk of await stream('echo $$ > endless; exec yes')) break;
    await untilGone([readFileSync(join(server.homeOf('alice'), 'endless'), 'utf8')]);

    // In a process as busy as this one the start of a short command and its end arrive together.
    const busy = setInterval(() => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 30), 1);
    t.after(() => clearInterval(busy));
    await assert.rejects(async () => {
      for await (const _chunk of await stream('echo half; exit 4'));
    }, /exit code 4/);
  });
});

/** Asks again where a busy machine has not listed its processes in time. */
async function activityOf(id: string): Promise<ShellActivity> {
  while (true) {
    const activity = await backend.getActivity(id).catch(() => undefined);
    if (activity) return activity;
  }
}

/** Resolves when none of the processes is left. */
async function untilGone(pids: string[]): Promise<void> {
  while (pids.some((pid) => existsSync(`/proc/${pid.trim()}`))) await pause(20);
}

test('the jobs of a session are those of its own shell', async (t) => {
  const tab = await openSshTab(t, backend, server);
  const neighbour = await openSshTab(t, backend, server);
  await Promise.all([tab, neighbour].map((one) => one.until(/korvash_precmd/)));
  backend.write(neighbour.id, 'sleep 60 & echo beg""un\n');
  await neighbour.until(/begun/);
  assert.deepEqual(await activityOf(tab.id), {
    hasJobs: false,
    hasKeys: true,
    reader: 'bash',
    shell: 'bash',
  });
  assert.deepEqual(await activityOf(neighbour.id), {
    hasJobs: true,
    hasKeys: true,
    reader: 'bash',
    shell: 'bash',
  });
});
