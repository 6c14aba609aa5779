/**
 * Is an SSH tab as fast as the machine's own `ssh` and `sftp` clients? On one server on loopback: time to the first
 * prompt, a command's round trip, one large file and many small ones; then over a line with 20 ms of delay each way.
 */
import { spawn as spawnProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { spawn } from '@lydell/node-pty';
import { SSHBackend } from '@tovrel/backend/services/ssh/SSHBackend.ts';
import { mapConcurrently } from '@tovrel/backend/util/async/mapConcurrently.ts';
import { median } from '@tovrel/shared/util/statistics.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';

/**
 * Starts a test server and drives it in two ways, through the backend's tabs and through the
 * command-line clients, which take turns in each comparison. Both kinds of shell are reduced to
 * the same small interface, so one function can time either. File copies run against paths on this
 * machine, since the server shares its file system; a target can therefore be checked and removed
 * locally in both directions. The comparisons depend on their order: the large file is replaced by
 * a smaller one for the delayed line, and the last step deletes the small files.
 */
const LARGE_FILE_MIB = 512;
const SMALL_FILES = 2000;
const SMALL_FILE_BYTES = 4096;
/** As many small files as a transfer between tabs copies at once. */
const COPIES_AT_ONCE = 8;
/** The prompt of the server's shell; the echo of a typed line never contains it. */
const PROMPT = 'ready> ';

/** The backend reports every step on the console, which would drown the figures. */
const print = console.log;
console.log = () => {};

const server = await startSshServer();
const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const path = (name: string) => join(directory, name);
// Written before any shell is opened, because each wait for a prompt looks for exactly this text.
writeFileSync(join(server.homeOf('alice'), '.bash_profile'), `PS1='${PROMPT}'\n`);

/** A shell on the server as a person uses it, whoever carries it there. */
interface Shell {
  /** Resolves when `text` has been printed since the last call. */
  until(text: string): Promise<void>;
  /**
   * The text is sent as it stands, so the caller adds the newline that runs it.
   */
  type(line: string): void;
  end(): void;
}

/**
 * Keeps the user's own ssh configuration and known hosts out of the measurement. The port is left
 * to the callers, since ssh takes it as -p and sftp as -P.
 */
const clientOptions = [
  ...['-F', 'none', '-i', server.keyPath, '-o', 'LogLevel=ERROR', '-o', 'StrictHostKeyChecking=no'],
  ...['-o', `UserKnownHostsFile=${path('known-hosts')}`],
];

/**
 * Collects output until somebody asks for it. There is one `wake` only, so a shell can have a
 * single `until` pending at a time; a second one would replace the first one's wake-up.
 */
function watchOutput(): { receive(text: string): void; until(text: string): Promise<void> } {
  let unread = '';
  let wake = () => {};
  return {
    receive: (text) => {
      unread += text;
      wake();
    },
    until: async (text) => {
      // The whole buffer is searched again after each arrival, because a text may come in pieces
      // such as `rea` and `dy> `. Text that arrived before the call is found without waiting.
      while (!unread.includes(text)) {
        await new Promise<void>((resolve) => {
          wake = resolve;
        });
      }
      // Drops everything up to the end of the match and keeps the rest, so a prompt that came in
      // the same piece as a result is still there for the next call.
      unread = unread.slice(unread.indexOf(text) + text.length);
    },
  };
}

const backend = new SSHBackend();
let tabs = 0;

async function openTab(port = server.port): Promise<Shell & { id: string }> {
  const id = await backend.spawn({
    type: 'ssh',
    id: `ssh-${++tabs}`,
    title: 'SSH',
    cols: 120,
    rows: 32,
    host: server.host,
    port,
    username: 'alice',
    authMethod: 'privateKey',
    privateKeyPath: server.keyPath,
  });
  const output = watchOutput();
  backend.onData(id, output.receive);
  return {
    id,
    until: output.until,
    type: (line) => backend.write(id, line),
    end: () => backend.kill(id),
  };
}

async function openClient(port = server.port): Promise<Shell> {
  // The doubled -t makes ssh ask for a terminal on the server, so that the remote shell is
  // interactive and prints its prompt.
  const client = spawn('ssh', ['-tt', ...clientOptions, '-p', `${port}`, `alice@${server.host}`], {
    cols: 120,
    rows: 32,
  });
  const output = watchOutput();
  client.onData(output.receive);
  return { until: output.until, type: (line) => client.write(line), end: () => client.kill() };
}

/**
 * The clock starts before the connection is opened and stops at the first prompt, so login and
 * shell start are included while closing the shell is not.
 */
async function timeToPrompt(open: typeof openClient, port?: number): Promise<number> {
  const startedAt = performance.now();
  const shell = await open(port);
  await shell.until(PROMPT);
  const elapsed = performance.now() - startedAt;
  shell.end();
  return elapsed;
}

/** The median of many, each a typed command up to the next prompt. */
async function timeRoundTrip(shell: Shell): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 50; round++) {
    const startedAt = performance.now();
    // The shell has to do the sum, so that its answer differs from the echo of the typed line:
    // round 7 types `7+1000000` and waits for `1000007`.
    shell.type(`echo $((${round}+1000000))\n`);
    await shell.until(`${round + 1000000}`);
    // Waiting for the prompt as well leaves the shell ready, so the next round does not start
    // while this one is still printing.
    await shell.until(PROMPT);
    times.push(performance.now() - startedAt);
  }
  return median(times);
}

/** Measures both in turns, so that whatever else the machine does disturbs them alike, and prints the medians. */
async function compare(
  what: string,
  unit: 'ms' | 'MB/s' | '/s',
  rounds: number,
  measureTab: () => Promise<number>,
  measureClient: () => Promise<number>,
): Promise<void> {
  const tab: number[] = [];
  const client: number[] = [];
  for (let round = 0; round < rounds; round++) {
    // Each measurement is awaited before the other begins, so the two never compete for the
    // machine.
    client.push(await measureClient());
    tab.push(await measureTab());
  }
  const [tabFigure, clientFigure] = [tab, client].map(
    (values) =>
      `${median(values)
        .toFixed(unit === 'ms' ? 2 : 0)
        .padStart(8)} ${unit}`,
  );
  print(`${what.padEnd(28)} tab ${tabFigure}   client ${clientFigure}`);
}

/** Runs the machine's sftp client with one command. */
async function sftp(command: string, port = server.port): Promise<void> {
  const args = ['-q', ...clientOptions, '-P', `${port}`, '-b', '-', `alice@${server.host}`];
  const client = spawnProcess('sftp', args, { stdio: ['pipe', 'ignore', 'inherit'] });
  // With `-b -` sftp reads its commands from standard input and ends with an error code when one
  // fails, which the check below turns into an exception. Closing the input lets it finish.
  client.stdin.end(`${command}\n`);
  const [code] = await once(client, 'exit');
  if (code !== 0) throw new Error(`sftp could not: ${command}`);
}

/**
 * The amount sets the unit of the answer: 512 MiB in 2000 ms give 256 a second, and 2000 files in
 * the same time give 1000.
 */
async function perSecond(amount: number, task: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await task();
  return (amount * 1000) / (performance.now() - startedAt);
}

/** How much of `amount` a copy to a new place moves in a second. */
async function speedOf(amount: number, copy: (target: string) => Promise<unknown>): Promise<number> {
  // One path serves all copies, so it must be gone before the next one. Removing it happens after
  // the clock has stopped.
  const target = path('target');
  const speed = await perSecond(amount, () => copy(target));
  rmSync(target, { recursive: true });
  return speed;
}

await compare(
  'first prompt',
  'ms',
  10,
  () => timeToPrompt(openTab),
  () => timeToPrompt(openClient),
);

/**
 * This tab stays open until the copies over loopback are done, and they run through its id. The
 * sftp client, in contrast, is started anew for each copy, so its figures include its login.
 */
const tab = await openTab();
await tab.until(PROMPT);
const client = await openClient();
await client.until(PROMPT);
await compare(
  'command round trip',
  'ms',
  10,
  () => timeRoundTrip(tab),
  () => timeRoundTrip(client),
);
client.end();

const large = path('large');
writeFileSync(large, randomBytes(LARGE_FILE_MIB * 1024 * 1024));
await compare(
  'large file down',
  'MB/s',
  7,
  () => speedOf(LARGE_FILE_MIB, (target) => backend.downloadFileToLocalPath(tab.id, large, target)),
  () => speedOf(LARGE_FILE_MIB, (target) => sftp(`get ${large} ${target}`)),
);
await compare(
  'large file up',
  'MB/s',
  7,
  () => speedOf(LARGE_FILE_MIB, (target) => backend.uploadFileFromLocalPath(tab.id, large, target)),
  () => speedOf(LARGE_FILE_MIB, (target) => sftp(`put ${large} ${target}`)),
);

const small = path('small');
mkdirSync(small);
for (let index = 0; index < SMALL_FILES; index++) {
  writeFileSync(join(small, `file-${index}`), randomBytes(SMALL_FILE_BYTES));
}
const names = readdirSync(small);
type CopyFile = (tabId: string, source: string, target: string) => Promise<unknown>;
/**
 * Turns a function that copies one file into one that fills a whole directory, in the shape
 * `speedOf` expects. The directory is made first because the files are copied straight into it,
 * and this small step is part of the measured time.
 */
const copySmallFiles = (copyFile: CopyFile) => (target: string) => {
  mkdirSync(target);
  return mapConcurrently(names, COPIES_AT_ONCE, (name) =>
    copyFile(tab.id, join(small, name), join(target, name)),
  );
};
// The arrow functions call the methods on `backend` itself; passed on bare, the methods would lose
// their `this`.
await compare(
  'small files down',
  '/s',
  7,
  () =>
    speedOf(
      SMALL_FILES,
      copySmallFiles((...copy) => backend.downloadFileToLocalPath(...copy)),
    ),
  () => speedOf(SMALL_FILES, (target) => sftp(`get -r ${small} ${target}`)),
);
await compare(
  'small files up',
  '/s',
  7,
  () =>
    speedOf(
      SMALL_FILES,
      copySmallFiles((...copy) => backend.uploadFileFromLocalPath(...copy)),
    ),
  () => speedOf(SMALL_FILES, (target) => sftp(`put -r ${small} ${target}`)),
);
tab.end();

/**
 * From here on connections go through the relay's port, where a question and its answer take at
 * least 40 ms together.
 */
const line = await startTcpRelay(server.port, { delayMs: 20 });
await compare(
  'far: first prompt',
  'ms',
  7,
  () => timeToPrompt(openTab, line.port),
  () => timeToPrompt(openClient, line.port),
);

const farTab = await openTab(line.port);
await farTab.until(PROMPT);
const FAR_MIB = 32;
// Overwrites the large file with a smaller one, so the loopback comparisons must be finished by
// now.
writeFileSync(large, randomBytes(FAR_MIB * 1024 * 1024));
await compare(
  'far: large file down',
  'MB/s',
  3,
  () => speedOf(FAR_MIB, (target) => backend.downloadFileToLocalPath(farTab.id, large, target)),
  () => speedOf(FAR_MIB, (target) => sftp(`get ${large} ${target}`, line.port)),
);
/**
 * Each reply names the offset of the next request, so the parts are read strictly one after
 * another and each pays for the delay. At 256 KiB a part, 32 MiB take 128 requests if each comes
 * back full.
 */
const chunks = await perSecond(FAR_MIB, async () => {
  for (let offset = 0; offset < FAR_MIB * 1024 * 1024; ) {
    ({ nextOffset: offset } = await backend.readFileChunk(farTab.id, large, offset, 256 * 1024, {
      totalSizeHint: FAR_MIB * 1024 * 1024,
    }));
  }
});
/**
 * Runs once and without a client beside it, since it uses up the directory of small files.
 */
const removals = await perSecond(SMALL_FILES, () =>
  backend.deletePath(farTab.id, small, { recursive: true }),
);
print(`far: read in parts of 256 KiB  ${chunks.toFixed(1)} MB/s`);
print(`far: recursive delete          ${removals.toFixed(0)} files/s`);

await line.close();
await server.close();
rmSync(directory, { recursive: true });
process.exit(0);
