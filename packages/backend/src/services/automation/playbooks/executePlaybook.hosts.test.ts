import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import type { SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { HOUR_MS } from '@tovrel/shared/util/durations.ts';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { placeShell } from '@tovrel/testing/placeShell.ts';
import { step } from '@tovrel/testing/playbookSteps.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { TEST_LIMIT_MS } from '@tovrel/testing/timeLimits.ts';
import { executePlaybook } from './executePlaybook.ts';

async function prepare(t: TestContext, ssh: SavedSshConnection[] = [], sleepMs = async (_ms: number) => {}) {
  const { terminalService, directory } = await openBashTab(t);
  process.env.SHELL = '/bin/bash';
  const none = () => [];
  const automationManager = {
    listPlaybooks: none,
    listScripts: none,
    listTemplates: none,
    markPlaybookRun() {},
  };
  const getSettings = () => ({ connections: { ssh } });
  // On a busy machine a tab may take longer to start than a run waits for it.
  const readyTimeoutMs = TEST_LIMIT_MS;
  const deps = { terminalService, automationManager, getSettings, sleepMs, readyTimeoutMs };
  return {
    terminalService,
    run: (fields: Omit<Playbook, 'id' | 'name'>) => executePlaybook(deps, { id: 'p', name: 'p', ...fields }),
    trace: () => readFileSync(join(directory, 'trace'), 'utf8'),
  };
}

/** A clock that the run's pauses move, and nothing else. */
function holdClock(t: TestContext) {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  return async (ms: number) => t.mock.timers.tick(ms);
}

/** Pauses pass at once, and in each of them somebody sets the machine's clock forward. */
function skipPauses(t: TestContext) {
  let skippedMs = 0;
  const runningMs = performance.now.bind(performance);
  t.mock.method(performance, 'now', () => runningMs() + skippedMs);
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  return async (ms: number) => {
    skippedMs += ms;
    t.mock.timers.tick(HOUR_MS);
  };
}

test('a health check asks until the status is right or its time is up, and a failed one unwinds', async (t) => {
  const statuses = [503, 503, 200];
  const asked: unknown[] = [];
  const service = createServer((request, response) => {
    asked.push(request.url);
    response.writeHead(statuses.shift() ?? 500).end();
  }).listen(0, '127.0.0.1');
  t.after(() => service.close());
  await once(service, 'listening');
  const healthUrl = `http://127.0.0.1:${(service.address() as AddressInfo).port}/it's?a=1&b=2`;
  const { run, trace } = await prepare(t, [], skipPauses(t));
  const times = { healthTimeoutSeconds: 120, healthIntervalSeconds: 30 };
  const check = step('', { kind: 'healthCheck', healthUrl, ...times });
  // The tab also shows what a server logs that an earlier step has started in the background.
  const logsRequests = step('curl() { echo "GET /"; command curl "$@"; }', { undo: 'printf undone > trace' });
  const { targets } = await run({ steps: [logsRequests, check, check] });
  assert.deepEqual(
    targets[0]!.steps.map(({ error }) => error),
    [undefined, undefined, 'healthCheck failed: HTTP 500 != 200 after 120s'],
  );
  assert.deepEqual(asked, Array(3 + 4).fill("/it's?a=1&b=2"));
  assert.equal(trace(), 'undone');
});

/** Connections with these names, all to one server of the test's own, whose shell has these start files. */
async function startHosts(
  t: TestContext,
  names: string[],
  startFiles: Record<string, string> = {},
  { shell = '/bin/bash', config = [] as string[], unprivileged = false } = {},
): Promise<SavedSshConnection[]> {
  const sshd = await startSshServer({ users: { alice: shell }, config, unprivileged });
  t.after(() => sshd.close());
  for (const [name, text] of Object.entries(startFiles))
    writeFileSync(join(sshd.homeOf('alice'), name), text);
  const login = { host: sshd.host, port: sshd.port, username: 'alice', privateKeyPath: sshd.keyPath };
  return names.map((name) => ({ id: name, name, authMethod: 'privateKey', ...login }));
}

test('a step whose connection is lost says so', async (t) => {
  const { run } = await prepare(t, await startHosts(t, ['a']));
  const { targets } = await run({ targets: ['a'], steps: [step('kill -9 $PPID; sleep 60')] });
  assert.equal(targets[0]!.steps[0]!.error, 'exit code -1, the session ended');
});

test('no command is kept waiting by what a start file has set up for people, and the rest of it stays', async (t) => {
  const startFile = `alias cp='cp -i'; rm() { command rm -i "$@"; }; env() { echo "$1 on"; }; export PAGER=false
trap 'echo tidy > ended' EXIT`;
  const hosts = await startHosts(t, ['a'], { '.bash_profile': startFile });
  const { run } = await prepare(t, hosts);
  const edit = step('echo old > conf; cp conf backup; echo new > conf', {
    undo: 'cp backup conf; rm backup',
  });
  const { targets } = await run({
    targets: ['a'],
    steps: [edit, step('env "$("$PAGER" conf)"; exit 0'), step('cat ended; false')],
  });
  const [, first, second] = targets[0]!.steps.map(({ output }) => output);
  assert.deepEqual([first, second, targets[0]!.rollbackOk], ['new on', 'tidy', true]);
});

for (const shell of ['windows-cmd', 'windows-powershell']) {
  test(`on a Windows host whose users log in with ${shell}, a script may end its shell`, {
    skip: lacks(shell),
  }, async (t) => {
    const { run } = await prepare(t, await startHosts(t, ['a'], {}, { shell: placeShell(t, shell) }));
    const place = `C:/tovrel-${randomUUID()}`;
    const create = step(`$null = New-Item ${place} -ItemType Directory; cd ${place}; "made"`, {
      undo: `cd /; Remove-Item ${place}; "undone"`,
    });
    const look = step(`$PWD.Path; cd /; Remove-Item ${place}`);
    const good = await run({ targets: ['a'], steps: [create, step('"two"; exit 0'), look] });
    assert.deepEqual(
      good.targets[0]!.steps.map(({ output, error }) => error ?? output),
      ['made', 'two', place],
    );
    const bad = await run({ targets: ['a'], steps: [create, step('exit 3'), look] });
    const [target] = bad.targets;
    assert.deepEqual([target!.steps.at(-1)!.error, target!.rollbackOk], ['exit code 3', true]);
  });
}

for (const shell of ['/usr/bin/dash', '/usr/bin/fish']) {
  test(`a host whose users log in with ${shell} runs a playbook as any other does`, async (t) => {
    // As on a small machine, no bash is found beside dash.
    const programs = temporaryDirectory(t);
    symlinkSync('/bin/dash', join(programs, 'sh'));
    const config = shell.endsWith('dash') ? [`SetEnv PATH=${programs}`] : [];
    const hosts = await startHosts(t, ['a'], { '.profile': 'PATH=/usr/bin:/bin' }, { shell, config });
    const { run, terminalService } = await prepare(t, hosts);
    let logged = '';
    const write = (_id: string, text: string) => {
      logged += text;
    };
    terminalService.setSessionLogger({ start() {}, stop() {}, write });
    const secret = "100% it's\\a !secret";
    const { targets } = await run({
      targets: ['a'],
      params: [{ name: 'key', secret: true, defaultValue: secret }],
      onError: 'continue',
      steps: [
        step('mkdir app; cd app; one=1'),
        // Longer than the line that a small shell or the terminal takes.
        step(`for i in $one 2\ndo\n\techo "$i"; done; : ${'long '.repeat(2000)}; printf end; (exit 3)`),
        step('cat <<END > key\n{{ key }}\nEND'),
        step('sleep 600', { timeoutSeconds: 1 }),
        step("echo 'unclosed"),
        step('touch new; exit 4', { undo: 'rm new key' }),
        step('ls; false', { onError: 'stop' }),
      ],
    });
    const { steps, rollbackOk } = targets[0]!;
    assert.deepEqual(
      steps.map(({ error }) => error),
      [
        undefined,
        'exit code 3',
        undefined,
        'timed out after 1s',
        'exit code 2',
        'exit code 4',
        'exit code 1',
      ],
    );
    assert.equal(steps[1]!.output, '1\n2\nend');
    assert.match(steps[6]!.output!, /^key +new$/);
    assert.equal(rollbackOk, true);
    assert.match(logged, /end/);
    assert.doesNotMatch(logged, /secret/);
  });
}

test('a script that ends its shell leaves the rest of the run a new one, in the same directory', async (t) => {
  // What Debian lets a login shell run at its end fails for all but root.
  const hosts = await startHosts(t, ['a'], {}, { unprivileged: true });
  for (const targets of [[], ['a']]) {
    const { run } = await prepare(t, hosts);
    const record = await run({
      targets,
      steps: [
        step('mkdir app; cd app'),
        step('set -euo pipefail; touch one; exit 0', { undo: 'rm one' }),
        step('set -e; touch two', { undo: 'rm two' }),
        step('set -euo pipefail; cd "$(mktemp -d)"; { echo port; exit 0; } > conf; exit 1'),
        step('cd ..; [ -e app/tried ] || { touch app/tried; exit 1; }; rm app/tried; cd app', {
          retryAttempts: 1,
        }),
        step('touch never', { when: 'test -e no-such-file' }),
        step('ls; exit 3'),
      ],
    });
    const [target] = record.targets;
    assert.deepEqual(
      target!.steps.map(({ skipped, error }) => error ?? skipped),
      [...Array(5).fill(undefined), 'when-check exit 1', 'exit code 3'],
      `targets: ${targets}`,
    );
    assert.match(target!.steps.at(-1)!.output!, /^one +two$/);
    assert.equal(target!.rollbackOk, true);
  }
});

test('an undo means the same files after the machine has logged out an idle shell', async (t) => {
  const untilLogout = async () => {
    const isOut = () => terminalService.getDisplayTerminals()[0]!.runtimeState === 'exited';
    await waitFor('the logout', isOut);
  };
  const hosts = await startHosts(t, ['a'], { '.bash_profile': 'TMOUT=1' });
  const { run, terminalService } = await prepare(t, hosts, untilLogout);
  const create = step('mkdir app; cd app; touch new', { undo: 'rm new' });
  const { targets } = await run({
    targets: ['a'],
    steps: [create, step('', { kind: 'wait', waitSeconds: 1 }), step('false')],
  });
  assert.equal(targets[0]!.rollbackOk, true);
});

test('a failed machine keeps the playbook from the next ones, whichever options are set', async (t) => {
  const targets = ['a', 'b', 'c'];
  const { run } = await prepare(t, await startHosts(t, targets));
  const steps = [step('false', { retryAttempts: 1 })];
  for (const options of [{}, { params: [{ name: 'x', defaultValue: '' }] }, { maxParallelSteps: 2 }]) {
    const record = await run({ targets, steps, ...options });
    assert.deepEqual([record.targets.map(({ target }) => target), record.notReached], [['a'], ['b', 'c']]);
  }
});

test('a machine that cannot be reached says why', async (t) => {
  const [reachable] = await startHosts(t, ['a']);
  const { run } = await prepare(t, [
    { ...reachable!, name: 'port', port: await findFreePort() },
    { ...reachable!, name: 'password', authMethod: 'password', password: 'wrong' },
    { ...reachable!, name: 'key', privateKeyPath: '/no/such/key' },
  ]);
  const { targets } = await run({
    targets: ['port', 'password', 'key'],
    steps: [step('true')],
    onTargetError: 'continue',
  });
  const reasons = [
    /: .*ECONNREFUSED/,
    /: .*authentication methods failed/,
    /: .*no such file.*\/no\/such\/key/,
  ];
  for (const [index, reason] of reasons.entries()) assert.match(targets[index]!.error!, reason);
});

test('targets that the runtime limit has kept from running fail the run', async (t) => {
  const targets = ['a', 'b', 'c', 'd', 'e'];
  const { run } = await prepare(t, await startHosts(t, targets), holdClock(t));
  const steps = [step('', { kind: 'wait', waitSeconds: 61 })];
  for (const [maxParallelTargets, onTargetError, expected] of [
    [1, 'stop', 'a b-late'],
    [2, 'stop', 'a b c-late'],
    [2, 'continue', 'a b c-late d-late e-late'],
  ] as const) {
    const record = await run({ steps, targets, maxRuntimeMinutes: 1, maxParallelTargets, onTargetError });
    const outcomes = record.targets.map(
      ({ target, error = '' }) => target + error.replace('playbook runtime limit exceeded', '-late'),
    );
    assert.deepEqual([outcomes.join(' '), record.ok], [expected, false]);
  }
});

test('a step whose desired state holds is skipped, and what stood before the run is not undone', async (t) => {
  const { run, trace } = await prepare(t);
  const ensure = (mark: string, state: string, expect = 'running') =>
    step(`printf ${mark} >> trace`, {
      // The check's own text holds what it expects; only its output counts.
      desiredState: { command: `echo ${state} # running`, expect },
      undo: `printf -- -${mark} >> trace`,
    });
  const steps = [ensure('A', 'running'), ensure('B', 'stopped'), ensure('C', 'stopped', ''), step('false')];
  const { targets } = await run({ steps });
  assert.deepEqual(
    [targets[0]!.steps[0]!.output, trace()],
    ['[skipped: already in desired state]', 'BC-C-B'],
  );
});

test('steps that ran out of their order are undone from the last that ran to the first', async (t) => {
  const { run } = await prepare(t);
  const { targets } = await run({
    steps: [
      step('touch new/file', { id: 'fill', dependsOn: ['make'], undo: 'rm new/file' }),
      step('mkdir new', { id: 'make', dependsOn: [], undo: 'rmdir new' }),
      step('false', { dependsOn: ['fill'] }),
    ],
  });
  assert.equal(targets[0]!.rollbackOk, true);
});
