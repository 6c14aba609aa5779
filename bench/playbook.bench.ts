// A playbook of 20 steps on 25 hosts on loopback, against `ansible-playbook` with pipelining and as many forks, and
// against a shell loop. Both rivals have their connections open already; the playbook logs in anew for each run.

import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { executePlaybook } from '@tovrel/backend/services/automation/playbooks/executePlaybook.ts';
import { openFleet } from '@tovrel/testing/testFleet.ts';

const HOSTS = 25;
const commands = Array.from({ length: 20 }, (_, index) => `uname -n ${index % 2 ? '-s' : '-r'}`);

const run = promisify(execFile);
const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
const print = console.log.bind(console);
console.log = () => {};

const fleet = await openFleet(Array(HOSTS).fill('shell'));
const names = fleet.hosts.map(({ name }) => name);
const ssh = fleet.hosts.map(({ name, address, port, keyPath }) => ({
  ...{ id: name, name, host: address, port, username: 'alice' },
  ...{ authMethod: 'privateKey' as const, privateKeyPath: keyPath },
}));
const config = join(directory, 'ssh-config');
writeFileSync(
  config,
  [
    ...ssh.map(
      (host) =>
        `Host ${host.name}\nHostName ${host.host}\nPort ${host.port}\nIdentityFile ${host.privateKeyPath}`,
    ),
    'Host *\nUser alice\nLogLevel ERROR\nStrictHostKeyChecking no\nUserKnownHostsFile /dev/null',
    `ControlMaster auto\nControlPersist 600\nControlPath ${join(directory, '%n')}\n`,
  ].join('\n'),
);
const play = join(directory, 'play.json');
writeFileSync(
  play,
  JSON.stringify([{ hosts: 'all', gather_facts: false, tasks: commands.map((shell) => ({ shell })) }]),
);

async function ours() {
  const catalogue = {
    listScripts: () => [],
    listTemplates: () => [],
    listPlaybooks: () => [],
    markPlaybookRun() {},
  };
  const steps = commands.map((command, index) => ({ id: `${index}`, kind: 'command' as const, command }));
  const record = await executePlaybook(
    {
      terminalService: fleet.terminalService,
      automationManager: catalogue,
      getSettings: () => ({ connections: { ssh } }),
    },
    { id: 'bench', name: 'bench', targets: names, maxParallelTargets: HOSTS, steps },
  );
  if (!record.ok) throw new Error(JSON.stringify(record));
}

const loop = () =>
  Promise.all(
    names.map((name) =>
      run('sh', ['-ec', commands.map((command) => `ssh -n -F ${config} ${name} ${command}`).join('\n')]),
    ),
  );

const ansible = () =>
  run('ansible-playbook', ['-i', `${names.join(',')},`, '-f', `${HOSTS}`, play], {
    env: {
      ...process.env,
      ANSIBLE_PIPELINING: 'True',
      ANSIBLE_PYTHON_INTERPRETER: '/usr/bin/python3',
      ANSIBLE_SSH_ARGS: `-F ${config}`,
      ANSIBLE_SSH_CONTROL_PATH: join(directory, '%%n'),
      ANSIBLE_LOCAL_TEMP: directory,
    },
  });

async function fastestMs(rounds: number, task: () => Promise<unknown>): Promise<number> {
  let fastest = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const startedAt = performance.now();
    await task();
    fastest = Math.min(fastest, performance.now() - startedAt);
  }
  return Math.round(fastest);
}

try {
  const loopMs = await fastestMs(3, loop);
  const oursMs = await fastestMs(3, ours);
  print(`playbook ${oursMs} ms, shell loop ${loopMs} ms: ${(oursMs / loopMs).toFixed(2)} times its time`);
  const ansibleMs = await fastestMs(1, ansible);
  print(`ansible-playbook ${ansibleMs} ms: ${(ansibleMs / oursMs).toFixed(1)} times as fast`);
} finally {
  await Promise.allSettled(names.map((name) => run('ssh', ['-F', config, '-O', 'exit', name])));
  await fleet.close();
  rmSync(directory, { recursive: true });
}
process.exit(0);
