import { execFileSync, spawn } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { waitFor } from './desktop/waitFor.ts';
import { lacks } from './lacks.ts';

export type FileSystemKind = 'xfs' | 'ext4';

/** The least that XFS takes, and little enough to fill the other one. */
const DISK_BYTES = { xfs: 300 * 1024 * 1024, ext4: 16 * 1024 * 1024 };

/** FS_IOC_SHUTDOWN without a flush: nothing that the system still holds reaches the disk. */
const CUT_POWER = `import fcntl, os, struct, sys
fcntl.ioctl(os.open(sys.argv[1], os.O_RDONLY), 0x8004587d, struct.pack("I", 2))`;

/** Takes whatever room anybody gives up, at once. */
const FILL = `import os, sys
file, size = os.open(sys.argv[1], os.O_WRONLY | os.O_CREAT | os.O_APPEND), 65536
while True:
    try:
        os.write(file, bytes(size))
        size = 65536
    except OSError:
        size = max(512, size // 2)`;

export interface Disk {
  path: string;
  /** What is there afterwards is what a machine finds that has lost its power at this moment. */
  cutPower(): Promise<void>;
  /** From now on it can only be read. */
  protect(): void;
  /** Lets nobody add a file to a directory, not even root. */
  close(directory: string): void;
  /** From now on a program fills it. */
  keepFull(): Promise<void>;
}

/** Why a test that needs a disk of its own is skipped, if it is. */
export function lacksDisk(kind: FileSystemKind): string | false {
  return (
    lacks(`mkfs.${kind}`) ||
    lacks('python3') ||
    ((process.getuid?.() !== 0 || !existsSync('/dev/loop-control')) &&
      'Only root can mount a disk, and not in every container.')
  );
}

/** A disk with a file system of its own. */
export function mountDisk(t: TestContext, kind: FileSystemKind): Disk {
  const directory = mkdtempSync(join(tmpdir(), 'tovrel-disk-'));
  const [image, path] = [join(directory, 'image'), join(directory, 'disk')];
  const run = (program: string, ...args: string[]) => execFileSync(program, args, { stdio: 'pipe' });
  const mount = () => run('mount', '-o', 'loop', image, path);
  mkdirSync(path);
  writeFileSync(image, '');
  truncateSync(image, DISK_BYTES[kind]);
  run(`mkfs.${kind}`, '-q', image);
  mount();
  t.after(() => {
    run('umount', '--lazy', path);
    rmSync(directory, { recursive: true });
  });
  return {
    path,
    cutPower: async () => {
      run('python3', '-c', CUT_POWER, path);
      // Whoever has just closed a file may still hold the disk for a moment.
      await waitFor('the end of its use', () => {
        try {
          return run('umount', path);
        } catch {
          return false;
        }
      });
      mount();
    },
    protect: () => run('mount', '-o', 'remount,ro', path),
    close: (name) => run('chattr', '+i', join(path, name)),
    keepFull: async () => {
      const filler = spawn('python3', ['-c', FILL, join(path, 'filler')]);
      t.after(() => filler.kill());
      await waitFor('a full disk', () => {
        try {
          appendFileSync(join(path, 'more'), 'more');
          return false;
        } catch {
          return true;
        }
      });
    },
  };
}
