import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  chownSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { requirePrograms } from '../lacks.ts';
import { removeDirectory } from '../removeDirectory.ts';
import { findFreePort } from './findFreePort.ts';

await requirePrograms('sshd', 'libnss_wrapper.so');

const run = promisify(execFile);

export type HostKeyType = 'ed25519' | 'rsa' | 'ecdsa';

export interface SshServerOptions {
  /** The login shell of each user; one user `alice` with bash when absent. */
  users?: Record<string, string>;
  hostKeys?: HostKeyType[];
  /** Further lines for the server's configuration; they win over the built-in ones. */
  config?: string[];
  /** The command that serves files; the server's own when absent. */
  sftp?: string;
  /** Gives sessions an account without rights where the tests run as root, for whom sshd does some things otherwise. */
  unprivileged?: boolean;
}

/**
 * A real OpenSSH server on a loopback port with host keys, users, passwords and home directories of its own. The
 * users exist only inside the server process (libnss-wrapper answers its questions about users), so that nothing of
 * this machine is touched; their sessions run under the account that runs the test.
 */
export interface SshServer {
  readonly host: string;
  readonly port: number;
  /** The password of every user. */
  readonly password: string;
  /** A key file that every user may log in with. */
  readonly keyPath: string;
  /** The same with a passphrase. */
  readonly lockedKeyPath: string;
  readonly passphrase: string;
  homeOf(user: string): string;
  /** What the server has logged since it was first started. */
  log(): string;
  /** Resolves when the last connection has ended, with all that ran in it. */
  idle(): Promise<void>;
  /** Ends the server and every connection at once, as a crash would. */
  crash(): Promise<void>;
  /** Serves again on the same port after a crash. */
  restart(): Promise<void>;
  /** Gives the machine new host keys, from the next restart on. */
  renewHostKeys(): Promise<void>;
  /** Ends the server and removes all its files. */
  close(): Promise<void>;
}

const PASSWORD = 'correct horse, übers Maß';
/** The password as it stands in a shadow file; `openssl passwd -6` makes such texts. */
const PASSWORD_HASH =
  '$6$tovrel$dPqihBmvvNxoJBLbTCt31abdkryiufyIrZE3xunJVgenGKW59gTjLGn9cUOpKEnxZ565.hwIESf3sAqMlM7.U1';
const PASSPHRASE = 'open sesame';
const HOST = '127.0.0.1';
const NOBODY = 65534;
/** What an account finds in its home, and so what its shell reads at its start and end. */
const NEW_HOME = '/etc/skel';
/** Where sshd, when run by root, locks up its unprivileged half; the path is built into it. */
const PRIVILEGE_SEPARATION_DIRECTORY = '/run/sshd';

export async function startSshServer(options: SshServerOptions = {}): Promise<SshServer> {
  const directory = mkdtempSync(join(tmpdir(), 'tovrel-sshd-'));
  const users = options.users ?? { alice: '/bin/bash' };
  const hostKeys = options.hostKeys ?? ['ed25519'];
  const port = await findFreePort();
  const file = (name: string) => join(directory, name);
  const homeOf = (user: string) => file(`home-${user}`);

  const makeHostKeys = async () => {
    for (const type of hostKeys) {
      rmSync(file(`host-${type}`), { force: true });
      await run('ssh-keygen', ['-q', '-t', type, '-N', '', '-f', file(`host-${type}`)]);
    }
  };
  await makeHostKeys();
  await run('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', file('key')]);
  await run('ssh-keygen', ['-q', '-t', 'ed25519', '-a', '1', '-N', PASSPHRASE, '-f', file('locked-key')]);
  writeFileSync(
    file('authorized-keys'),
    readFileSync(file('key.pub'), 'utf8') + readFileSync(file('locked-key.pub'), 'utf8'),
  );
  const account = { uid: process.getuid?.() ?? 0, gid: process.getgid?.() ?? 0 };
  if (options.unprivileged && account.uid === 0) {
    account.uid = account.gid = NOBODY;
    chmodSync(directory, 0o755);
  }
  for (const user of Object.keys(users)) {
    cpSync(NEW_HOME, homeOf(user), { recursive: true });
    chownSync(homeOf(user), account.uid, account.gid);
  }
  writeUserTables(file, users, homeOf, account);
  writeFileSync(
    file('config'),
    [
      // Of two lines for one setting sshd takes the first.
      ...(options.config ?? []),
      `ListenAddress ${HOST}`,
      `Port ${port}`,
      ...hostKeys.map((type) => `HostKey ${file(`host-${type}`)}`),
      `AuthorizedKeysFile ${file('authorized-keys')}`,
      'PidFile none',
      'StrictModes no',
      'UsePAM no',
      'PasswordAuthentication yes',
      'PermitRootLogin yes',
      'AcceptEnv LANG LC_*',
      // fish leaves files in the system's temporary directory otherwise.
      `SetEnv XDG_RUNTIME_DIR=${directory}`,
      'PrintMotd no',
      'MaxStartups 100',
      `Subsystem sftp ${options.sftp ?? 'internal-sftp'}`,
      'LogLevel VERBOSE',
    ].join('\n'),
  );
  if (process.getuid?.() === 0) mkdirSync(PRIVILEGE_SEPARATION_DIRECTORY, { recursive: true, mode: 0o755 });

  let log = '';
  let server: ChildProcess | undefined;
  let guard: ChildProcess | undefined;
  const start = async () => {
    const started = spawn('/usr/sbin/sshd', ['-D', '-e', '-f', file('config')], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: {
        ...process.env,
        LD_PRELOAD: 'libnss_wrapper.so',
        NSS_WRAPPER_PASSWD: file('passwd'),
        NSS_WRAPPER_GROUP: file('group'),
        NSS_WRAPPER_SHADOW: file('shadow'),
      },
    });
    server = started;
    const listening = Promise.withResolvers<void>();
    started.stderr.setEncoding('utf8').on('data', (text: string) => {
      log += text;
      if (log.includes(`Server listening on ${HOST} port ${port}`)) listening.resolve();
    });
    started.on('error', listening.reject);
    started.on('exit', () => listening.reject(new Error(`sshd did not start:\n${log}`)));
    guard?.kill();
    guard = endWithThisProcess(started.pid!, directory);
    await listening.promise;
  };
  const crash = async () => {
    if (!server || server.exitCode !== null || server.signalCode !== null) return;
    const ended = once(server, 'exit');
    endWithChildren(server.pid!);
    await ended;
  };
  await start();

  return {
    host: HOST,
    port,
    password: PASSWORD,
    keyPath: file('key'),
    lockedKeyPath: file('locked-key'),
    passphrase: PASSPHRASE,
    homeOf,
    log: () => log,
    idle: async () => {
      while (server?.pid && childrenOf(server.pid).length > 0) await pause(20);
    },
    crash,
    restart: async () => {
      log = log.replaceAll('Server listening', 'Server listened');
      await start();
    },
    renewHostKeys: makeHostKeys,
    close: async () => {
      await crash();
      guard?.kill();
      await removeDirectory(directory);
    },
  };
}

function writeUserTables(
  file: (name: string) => string,
  users: Record<string, string>,
  homeOf: (user: string) => string,
  { uid, gid }: { uid: number; gid: number },
): void {
  const names = Object.keys(users);
  writeFileSync(
    file('passwd'),
    [
      ...names.map((name) => `${name}:x:${uid}:${gid}::${homeOf(name)}:${users[name]}`),
      // sshd gives its unprivileged half to this account.
      'sshd:x:65533:65534::/run/sshd:/usr/sbin/nologin\n',
    ].join('\n'),
  );
  writeFileSync(file('group'), `users:x:${gid}:\n`);
  writeFileSync(
    file('shadow'),
    names.map((name) => `${name}:${PASSWORD_HASH}:19000:0:99999:7:::\n`).join(''),
  );
  chmodSync(file('shadow'), 0o600);
}

/** A test that is killed cannot close its server. This ends the server and removes its files in that case. */
function endWithThisProcess(pid: number, directory: string): ChildProcess {
  const script = 'trap "" INT; read -r line; kill -9 "$1"; rm -rf "$2"';
  const guard = spawn('sh', ['-c', script, 'sh', `${pid}`, directory], {
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  guard.unref();
  return guard;
}

/**
 * Ends a process with all that it has started. Each connection of an sshd runs in a process group of its own. All are
 * stopped first, so that none starts another meanwhile.
 */
function endWithChildren(ancestor: number): void {
  const pids = new Set([ancestor]);
  for (const pid of pids) {
    signalProcess(pid, 'SIGSTOP');
    for (const child of childrenOf(pid)) pids.add(child);
  }
  for (const pid of pids) signalProcess(pid, 'SIGKILL');
}

function childrenOf(pid: number): number[] {
  try {
    return readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ').filter(Boolean).map(Number);
  } catch {
    // It has ended already.
    return [];
  }
}

function signalProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It has ended already.
  }
}
