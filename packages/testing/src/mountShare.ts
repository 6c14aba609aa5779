import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { waitFor } from './desktop/waitFor.ts';
import { lacks } from './lacks.ts';
import { removeDirectory } from './removeDirectory.ts';

/** Why a test that needs a mounted share is skipped, if it is. */
export const lacksShares =
  lacks('sshfs') ||
  ((process.getuid?.() !== 0 || !existsSync('/dev/fuse')) &&
    'Only root can mount a share, and not in every container.');

export interface Share {
  path: string;
  /** The same files as their own machine sees them. */
  served: string;
  /** What asks for anything there waits from now on. */
  goAway(): void;
  comeBack(): void;
}

/** A real network file system, whose server is this machine. */
export async function mountShare(t: TestContext): Promise<Share> {
  const directory = mkdtempSync(join(tmpdir(), 'tovrel-share-'));
  const [disk, path, server] = ['disk', 'share', 'server'].map((name) => join(directory, name)) as [
    string,
    string,
    string,
  ];
  for (const each of [disk, path]) mkdirSync(each);
  writeFileSync(server, '#!/bin/sh\nexec /usr/lib/openssh/sftp-server\n', { mode: 0o755 });
  const { dev } = statSync(path);
  const mounted = spawn('sshfs', ['-f', '-o', `ssh_command=${server}`, `host:${disk}`, path], {
    stdio: 'ignore',
  });
  t.after(async () => {
    mounted.kill('SIGCONT');
    if (mounted.kill()) await once(mounted, 'exit');
    await removeDirectory(directory);
  });
  await waitFor('the share', () => statSync(path).dev !== dev);
  return {
    path,
    served: disk,
    goAway: () => mounted.kill('SIGSTOP'),
    comeBack: () => mounted.kill('SIGCONT'),
  };
}
