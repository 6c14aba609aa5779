/**
 * Transfers between tabs against `scp -r` and `rsync` on the same server on loopback: a tree of small files and one
 * large file in every direction, with the longest pause of the event loop and how often clients are told.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { promisify } from 'node:util';
import { FileSystemService } from '@tovrel/backend/services/files/FileSystemService.ts';
import { FileTransferService } from '@tovrel/backend/services/files/FileTransferService.ts';
import { median } from '@tovrel/shared/util/statistics.ts';
import { openTestTabs } from '@tovrel/testing/testTabs.ts';

/**
 * Copies the same source between pairs of tabs with the transfer service, scp and, where it can,
 * rsync, and prints the median speed of each. For the service's own copies it also records the
 * longest event-loop pause and the events pushed to clients. The source is first a tree of small
 * files and then, at the same path, one large file. All tabs work on this machine's file system,
 * so the target can be created, compared and removed locally whichever user wrote it. Transfers
 * must run one at a time, because they share one counter and wait for whichever transfer settles
 * next.
 */
const MIB = 1024 * 1024;
const LARGE_FILE_MIB = 1024;
const SMALL_FILES = 2000;
const SMALL_FILE_BYTES = 4096;
const SMALL_FILES_A_DIRECTORY = 100;
const ROADS = [
  ['local', 'local'],
  ['local', 'alice'],
  ['alice', 'local'],
  ['alice', 'bob'],
] as const;

const run = promisify(execFile);
const { terminals, server, close } = await openTestTabs();
const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const transfers = new FileTransferService(new FileSystemService(terminals), terminals);
const pushes = { count: 0, bytes: 0 };
// Stands where clients would listen, and counts the length of each event as JSON together with its
// channel.
transfers.setRawEventPublisher((channel, data) => {
  pushes.count++;
  pushes.bytes += JSON.stringify([channel, data]).length;
});

/** Copies in the background as clients do; answers the seconds and what it did to others meanwhile. */
async function transfer(from: string, source: string, to: string, target: string) {
  const pause = monitorEventLoopDelay({ resolution: 1 });
  // Reset in place, because the publisher above keeps adding to this same object.
  Object.assign(pushes, { count: 0, bytes: 0 });
  // The wait is set up before the transfer starts, so even a very quick one cannot settle unheard.
  const settled = transfers.settled.next().then(([{ status, message }]) => `${status}: ${message}`);
  const startedAt = performance.now();
  pause.enable();
  transfers.startTransfer({
    origin: 'user',
    mode: 'copy',
    sourceTerminalId: from,
    sourcePaths: [source],
    targetTerminalId: to,
    targetDirPath: target,
  });
  const outcome = await settled;
  pause.disable();
  if (!outcome.startsWith('success')) throw new Error(outcome);
  const seconds = (performance.now() - startedAt) / 1000;
  // The pause comes in nanoseconds. 30 pushes in 1.5 seconds are shown as 20 pushes/s, and the
  // bytes are an average for one push.
  const burden =
    `longest pause ${(pause.max / 1e6).toFixed(0)} ms, ${(pushes.count / seconds).toFixed(0)} pushes/s ` +
    `of ${(pushes.bytes / pushes.count).toFixed(0)} bytes`;
  return { seconds, burden };
}

const sshOptions = [
  ...['-F', 'none', '-i', server.keyPath, '-o', 'LogLevel=ERROR', '-o', 'StrictHostKeyChecking=no'],
  ...['-o', `UserKnownHostsFile=${join(directory, 'known-hosts')}`],
];
/**
 * rsync receives its ssh command as a single string that it splits at spaces, so the key path and
 * the directory must not contain any. `--whole-file` turns off its search for differences, which
 * leaves plain copying as with the others.
 */
const COMMANDS = {
  scp: ['-r', '-q', ...sshOptions, '-P', `${server.port}`],
  rsync: ['-a', '--whole-file', '-e', `ssh ${sshOptions.join(' ')} -p ${server.port}`],
};

/**
 * A command that exits with an error rejects here and ends the benchmark, so a failed copy is
 * never counted as a fast one.
 */
async function timeCommand(command: keyof typeof COMMANDS, from: string, to: string): Promise<number> {
  const startedAt = performance.now();
  await run(command, [...COMMANDS[command], from, to]);
  return (performance.now() - startedAt) / 1000;
}

/** The three take turns, and each one's median counts. */
async function compare(source: string, amount: number, unit: string, rounds: number): Promise<void> {
  for (const [from, to] of ROADS) {
    // A local path stays as it is, while one on the server gets the user in front:
    // `alice@host:path`.
    const address = (tab: string, path: string) => (tab === 'local' ? path : `${tab}@${server.host}:${path}`);
    const target = join(directory, 'target');
    let burden = '';
    // Gives back a function, so that the command runs only when its turn comes.
    const byCommand = (command: keyof typeof COMMANDS) => () =>
      timeCommand(command, address(from, source), address(to, target));
    const copiers = Object.entries({
      async tabs() {
        const done = await transfer(from, source, to, target);
        // diff exits with an error when the trees differ, which stops the run. The seconds have
        // been taken by then, so the check costs the figure nothing.
        await run('diff', ['-r', join(target, 'source'), source]);
        burden = done.burden;
        return done.seconds;
      },
      scp: byCommand('scp'),
      // rsync does not copy from one remote machine to another.
      ...((from === 'local' || to === 'local') && { rsync: byCommand('rsync') }),
    }).map(([name, copy]) => ({ name, copy, seconds: [] as number[] }));

    for (let round = 0; round < rounds; round++) {
      for (const { copy, seconds } of copiers) {
        // Each copier finds an empty directory that already exists, so each puts its copy at
        // `target/source` instead of naming the copy `target`.
        mkdirSync(target);
        seconds.push(await copy());
        rmSync(target, { recursive: true });
      }
    }
    // The amount divided by the median seconds: 2000 files in 4 seconds are 500 files/s. The
    // burden printed beside it comes from the last round alone.
    const figures = copiers.map(
      ({ name, seconds }) => `${name} ${(amount / median(seconds)).toFixed(0).padStart(5)} ${unit}`,
    );
    console.log(`${`${from} to ${to}`.padEnd(16)} ${figures.join('   ')}   ${burden}`);
  }
}

const source = join(directory, 'source');
for (let index = 0; index < SMALL_FILES; index++) {
  // File 250 goes into folder 2, so 2000 files fill 20 folders.
  const folder = join(source, `${Math.floor(index / SMALL_FILES_A_DIRECTORY)}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `${index}`), randomBytes(SMALL_FILE_BYTES));
}
console.log(`${SMALL_FILES} files of ${SMALL_FILE_BYTES} bytes`);
await compare(source, SMALL_FILES, 'files/s', 5);

// The directory has to go first, as the large file takes over its path and is built by appending.
rmSync(source, { recursive: true });
// Written in 16 parts of 64 MiB, so the full GiB is never held in memory at once.
for (let part = 0; part < LARGE_FILE_MIB; part += 64) {
  writeFileSync(source, randomBytes(64 * MIB), { flag: 'a' });
}
console.log(`one file of ${LARGE_FILE_MIB} MiB`);
await compare(source, LARGE_FILE_MIB, 'MiB/s', 3);

await close();
rmSync(directory, { recursive: true });
process.exit(0);
