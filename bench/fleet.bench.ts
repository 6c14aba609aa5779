/**
 * One command on 25 hosts through their open tabs, against the slowest of them alone and against `clush` and `ansible`
 * on the same servers on loopback. Both have their connections open already, and run as many commands at once.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { getDefaultHostConcurrency } from '@tovrel/backend/services/AgentHelper/tools/commands/hostConcurrency.ts';
import { runFleetCommand } from '@tovrel/backend/services/AgentHelper/tools/fleetTools.ts';
import { createToolContext } from '@tovrel/testing/agentTools.ts';
import { type Fleet, type FleetHostKind, openFleet } from '@tovrel/testing/testFleet.ts';

const HOSTS = 25;
const ROUNDS = 5;
const COMMANDS = ['hostname', 'sleep 0.2'];
/** The Debian package of each rival. */
const PACKAGES = { clush: 'clustershell', ansible: 'ansible-core' };

const run = promisify(execFile);
const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const configPath = join(directory, 'ssh-config');

// The sessions tell how they proceed; here only the figures count.
const print = console.log.bind(console);
// `print` was bound to the real function before this line, so it still writes.
console.log = () => {};

/**
 * Gives clush, ansible and the final `ssh -O exit` one configuration, written anew for each fleet.
 * The first connection to a host becomes a master that stays for 60 seconds after its last use,
 * and its socket is named after the host as given on the command line (`%n`), so later runs find
 * it again.
 */
function writeSshConfig({ hosts }: Fleet): void {
  const sections = hosts.map(
    ({ name, address, port, keyPath }) =>
      `Host ${name}\nHostName ${address}\nPort ${port}\nUser alice\nIdentityFile ${keyPath}\n`,
  );
  const shared = [
    'Host *\nLogLevel ERROR\nStrictHostKeyChecking no\nUserKnownHostsFile /dev/null',
    `ControlMaster auto\nControlPersist 60\nControlPath ${join(directory, '%n')}\n`,
  ];
  writeFileSync(configPath, [...sections, ...shared].join('\n'));
}

type Task = (command: string) => Promise<unknown>;

/**
 * Both rivals get the same limit on parallel hosts as the fleet command. With `-S`, clush exits
 * with the worst exit code of its hosts, so a failed command rejects here instead of passing as a
 * fast run. The doubled percent sign in ansible's control path becomes a single one when ansible
 * formats it, and the comma after the names marks them as a host list, not an inventory file.
 */
function rivalsFor({ hosts }: Fleet, atOnce: number): Record<keyof typeof PACKAGES, Task> {
  const names = hosts.map(({ name }) => name).join(',');
  const ansibleEnvironment = {
    ...process.env,
    ANSIBLE_SSH_ARGS: `-F ${configPath}`,
    ANSIBLE_SSH_CONTROL_PATH: join(directory, '%%n'),
    ANSIBLE_HOST_KEY_CHECKING: 'False',
    ANSIBLE_LOCAL_TEMP: directory,
  };
  return {
    clush: (command) =>
      run('clush', ['-n', '-S', '-f', `${atOnce}`, '-o', `-F ${configPath}`, '-w', names, command]),
    ansible: (command) =>
      run('ansible', ['all', '-i', `${names},`, '-f', `${atOnce}`, '-m', 'raw', '-a', command], {
        env: ansibleEnvironment,
      }),
  };
}

/**
 * Runs the rounds one after another and takes the middle one: with 5 rounds, index 2 of the sorted
 * times. A task that rejects ends the measurement.
 */
async function medianMs(task: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const startedAt = performance.now();
    await task();
    times.push(performance.now() - startedAt);
  }
  return times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!;
}

async function tryRival(name: keyof typeof PACKAGES, task: Task, command: string): Promise<string> {
  try {
    // Opens the connections.
    await task(command);
    return `${(await medianMs(() => task(command))).toFixed(0)} ms`;
  } catch (error) {
    // A string code of ENOENT means that the program itself was not found. A command that ran and
    // failed carries its numeric exit code and is thrown on.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    return `missing (apt-get install ${PACKAGES[name]})`;
  }
}

/**
 * Opens 25 tabs spread over the given number of machines, then times each command on every tab
 * alone, through the fleet command and through both rivals. The slowest single tab is the mark to
 * compare with: were only 10 commands allowed at once, `sleep 0.2` on 25 hosts would need three
 * waves and thus at least 600 ms.
 */
async function measure(title: string, machines: number): Promise<void> {
  const fleet = await openFleet(Array<FleetHostKind>(HOSTS).fill('shell'), machines);
  writeSshConfig(fleet);
  const targets = fleet.hosts.map(({ name }) => name);
  const { context } = createToolContext(fleet.terminalService);
  const runFleet = async (command: string) => {
    const report = await runFleetCommand({ targets, command }, context);
    // A partly failed run could look fast, so only a report with all hosts ok counts.
    if (!report.includes(` ${HOSTS} ok, 0 failed`)) throw new Error(report);
  };
  // Left running on purpose, because the number of slots in use can be read only while the command
  // holds them.
  const started = runFleet('true');
  // By then the command has passed its policy and taken all the slots that it gets.
  await new Promise(setImmediate);
  const atOnce = getDefaultHostConcurrency().globalRunningCount;
  await started;
  const rivals = rivalsFor(fleet, atOnce);
  print(`${title}, ${atOnce} commands at once`);
  for (const command of COMMANDS) {
    const singles: number[] = [];
    // One tab at a time, so that no measurement competes with another.
    for (const target of targets) {
      singles.push(await medianMs(() => fleet.terminalService.runCommandAndWait(target, command)));
    }
    const figures = [
      `slowest alone ${Math.max(...singles).toFixed(0)} ms`,
      `fleet ${(await medianMs(() => runFleet(command))).toFixed(0)} ms`,
      `clush ${await tryRival('clush', rivals.clush, command)}`,
      `ansible ${await tryRival('ansible', rivals.ansible, command)}`,
    ];
    print(`  ${command.padEnd(10)} ${figures.join('   ')}`);
  }
  // Their connections would outlive the servers by a minute.
  await Promise.all(
    targets.map((name) => run('ssh', ['-F', configPath, '-O', 'exit', name]).catch(() => {})),
  );
  await fleet.close();
}

await measure(`${HOSTS} hosts`, HOSTS);
// The same number of tabs, but all on one machine.
await measure(`${HOSTS} tabs on one host`, 1);
rmSync(directory, { recursive: true });
process.exit(0);
