/**
 * Transfers between tabs against `scp -r` and `rsync`, on one server on loopback: a tree of small files and one large
 * file in every direction, the longest pause of the event loop meanwhile, and how often clients are told.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { promisify } from 'node:util';
import { FileSystemService } from '@tovrel/backend/services/FileSystemService.ts';
import { FileTransferService } from '@tovrel/backend/services/FileTransferService.ts';
import { NodePtyBackend } from '@tovrel/backend/services/NodePtyBackend.ts';
import { SSHBackend } from '@tovrel/backend/services/SSHBackend.ts';
import { TerminalService } from '@tovrel/backend/services/TerminalService.ts';
import { startSshServer } from '@tovrel/testing/sshServer.ts';

const MIB = 1024 * 1024;
const LARGE_FILE_MIB = Number(process.env.LFM ?? 1024);
const SMALL_FILES = 2000;
const SMALL_FILE_BYTES = 4096;
const SMALL_FILES_A_DIRECTORY = 100;

const run = promisify(execFile);
const server = await startSshServer({ users: { alice: '/bin/bash', bob: '/bin/bash' } });
const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const path = (name: string) => join(directory, name);

const terminals = new TerminalService({ backends: { local: new NodePtyBackend(), ssh: new SSHBackend() } });
terminals.setRawEventPublisher(() => {});
const transfers = new FileTransferService(new FileSystemService(terminals), terminals);

let pushes = 0;
let pushedBytes = 0;
transfers.setRawEventPublisher((channel, data) => {
  pushes++;
  pushedBytes += JSON.stringify([channel, data]).length;
});

const view = { cols: 80, rows: 24 };
await terminals.createTerminal({ type: 'local', id: 'local', title: 'Local', ...view });
const login = {
  host: server.host,
  port: server.port,
  authMethod: 'privateKey',
  privateKeyPath: server.keyPath,
};
for (const username of ['alice', 'bob']) {
  await terminals.createTerminal({
    type: 'ssh',
    id: username,
    title: username,
    username,
    ...login,
    ...view,
  } as never);
}
while (terminals.getAllTerminals().length < 3) await new Promise((resolve) => setTimeout(resolve, 20));

/** Copies through the background service; answers the seconds, the pause and the pushes. */
async function transfer(from: string, source: string, to: string, target: string) {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  pushes = 0;
  pushedBytes = 0;
  const settled = new Promise<string>((resolve) => {
    transfers.once('settled', ({ status, message }) => resolve(`${status}: ${message}`));
  });
  const startedAt = performance.now();
  delay.enable();
  transfers.startTransfer({
    origin: 'user',
    mode: 'copy',
    sourceTerminalId: from,
    sourcePaths: [source],
    targetTerminalId: to,
    targetDirPath: target,
  });
  const outcome = await settled;
  delay.disable();
  if (!outcome.startsWith('success')) throw new Error(outcome);
  return {
    seconds: (performance.now() - startedAt) / 1000,
    pauseMs: delay.max / 1e6,
    pushes,
    pushedBytes,
  };
}

const sshOptions = [
  ...['-F', 'none', '-i', server.keyPath, '-o', 'LogLevel=ERROR', '-o', 'StrictHostKeyChecking=no'],
  ...['-o', `UserKnownHostsFile=${path('known-hosts')}`],
];
const remote = (user: string, file: string) => `${user}@${server.host}:${file}`;

async function seconds(command: string, args: string[]): Promise<number> {
  const startedAt = performance.now();
  await run(command, args);
  return (performance.now() - startedAt) / 1000;
}

const scp = (...places: string[]) =>
  seconds('scp', ['-r', '-q', ...sshOptions, '-P', `${server.port}`, ...places]);
const rsync = (...places: string[]) =>
  seconds('rsync', ['-r', '--whole-file', '-e', `ssh ${sshOptions.join(' ')} -p ${server.port}`, ...places]);

const DIRECTIONS = [
  { from: 'local', to: 'local' },
  { from: 'local', to: 'alice' },
  { from: 'alice', to: 'local' },
  { from: 'alice', to: 'bob' },
];

/** A new empty directory for each copy, so that nothing is replaced. */
async function into(task: (target: string) => Promise<number>): Promise<number> {
  const target = mkdtempSync(path('target-'));
  try {
    return await task(target);
  } finally {
    rmSync(target, { recursive: true });
  }
}

async function compare(source: string, amount: number, unit: string): Promise<void> {
  for (const { from, to } of DIRECTIONS) {
    const place = (tab: string, file: string) => (tab === 'local' ? file : remote(tab, file));
    let figures!: Awaited<ReturnType<typeof transfer>>;
    const ours = await into(async (target) => {
      figures = await transfer(from, source, to, target);
      return figures.seconds;
    });
    const others = [
      `scp ${format(amount / (await into((target) => scp(place(from, source), place(to, target)))), unit)}`,
    ];
    // rsync does not copy between two remote machines.
    if (from === 'local' || to === 'local') {
      others.push(
        `rsync ${format(amount / (await into((t) => rsync(place(from, source), place(to, t)))), unit)}`,
      );
    }
    console.log(
      `${`${from} -> ${to}`.padEnd(16)} tabs ${format(amount / ours, unit)}   ${others.join('   ')}   ` +
        `longest pause ${figures.pauseMs.toFixed(0)} ms, ` +
        `${(figures.pushes / figures.seconds).toFixed(0)} pushes/s of ${(figures.pushedBytes / figures.pushes).toFixed(0)} bytes`,
    );
  }
}

function format(value: number, unit: string): string {
  return `${value.toFixed(0).padStart(6)} ${unit}`;
}

const tree = path('tree');
for (let index = 0; index < SMALL_FILES; index++) {
  const folder = join(tree, `folder-${Math.floor(index / SMALL_FILES_A_DIRECTORY)}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, `file-${index}`), randomBytes(SMALL_FILE_BYTES));
}
const large = path('large');
for (let part = 0; part < LARGE_FILE_MIB; part += 64) {
  writeFileSync(large, randomBytes(64 * MIB), { flag: 'a' });
}

console.log(`${SMALL_FILES} files of ${SMALL_FILE_BYTES} bytes`);
await compare(tree, SMALL_FILES, 'files/s');
console.log(`one file of ${statSync(large).size / MIB} MiB`);
await compare(large, LARGE_FILE_MIB, 'MiB/s');

for (const id of ['local', 'alice', 'bob']) terminals.kill(id);
await server.close();
rmSync(directory, { recursive: true });
process.exit(0);
