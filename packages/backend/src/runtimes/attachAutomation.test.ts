/*
 * Drives automation on a running agent host and checks what really happened: files on disk, tool
 * answers, history and stored settings. `start` builds the host, attaches automation to its
 * services and replaces the operator with a mock. Tests set up playbooks, tasks and triggers
 * through the catalogue, then act through `call`, which has a scripted model make one tool call
 * and returns its output. Changes go through `approved` first, because a run needs the id of an
 * approved plan. Tests that need another machine add a local SSH server, whose home directory can
 * be read directly from disk.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { emptyFleet } from '@tovrel/shared/observability/dashboard.ts';
import { rankSituation } from '@tovrel/shared/observability/dashboardSituation.ts';
import { collectWork } from '@tovrel/shared/observability/dashboardWork.ts';
import { type AgentHost, startAgentHost } from '@tovrel/testing/agentHost.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { step } from '@tovrel/testing/playbookSteps.ts';
import { CommandApprovals } from '../services/AgentHelper/tools/commands/CommandApprovals.ts';
import { NatsEventBus } from '../services/automation/triggers/mesh/NatsEventBus.ts';
import { attachAutomation } from './attachAutomation.ts';
import type { Edges } from './Edges.ts';

/** Stands for the operator to whom the agent's questions go. */
function answerQuestions(t: TestContext, answer: CommandApprovals['request']) {
  // The mock sits on the prototype, so it also answers for instances that the host made earlier.
  // Calling this again later in a test replaces the answer, and the test context restores the real
  // method at the end.
  t.mock.method(CommandApprovals.prototype, 'request', answer);
}

/** A host whose model calls the tools that the test names, and whose operator allows what is asked. */
async function start(t: TestContext, edges: Edges = {}) {
  const { host, model, directory } = await startAgentHost(t, {
    settings: { experimental: { taskFinishGuardEnabled: false } },
  });
  // Both variables belong to the whole process and are overwritten by the next `start`, so the
  // tests in this file must not run side by side.
  process.env.HOME = directory;
  process.env.SHELL = '/bin/bash';
  const automation = attachAutomation(host.services, edges);
  const questions: string[] = [];
  // `push` returns the new length, at least 1, so this records the command and allows it in one
  // expression.
  answerQuestions(t, async ({ command }) => questions.push(command) > 0);
  const call = async (name: string, args: Record<string, unknown>) => {
    // The script must be laid down before the task is dispatched. The output is that of the newest
    // tool call in the one shared chat, so calls must not overlap, or one could return the other's
    // answer.
    model.expect([{ call: name, args }]).expect('Done.');
    await host.gateway.dispatchTask('chat', 'Go');
    return String(host.eventsOf('chat', 'tool_call').at(-1)?.output);
  };
  const approved = async (name: string) => {
    // The change id is read from the text of the plan. If planning was refused there is no match
    // and the test breaks off here, before it could approve anything.
    const changeId = /chg-\S+/.exec(await call('manage_change', { action: 'plan', name }))![0];
    await call('manage_change', { action: 'approve', changeId });
    return changeId;
  };
  return { host, directory, automation, catalogue: automation.automationManager, questions, call, approved };
}

/** Saves a connection called "web" to a real server. */
async function addWebServer(t: TestContext, host: AgentHost) {
  // The server's port and key are known only once it is up, so the connection is stored
  // afterwards. `home` is where the commands of alice leave their files.
  const sshd = await startSshServer();
  t.after(() => sshd.close());
  const login = { host: sshd.host, port: sshd.port, username: 'alice', privateKeyPath: sshd.keyPath };
  host.changeSettings({
    connections: { ssh: [{ id: 's', name: 'web', authMethod: 'privateKey', ...login }] },
  });
  return { sshd, home: sshd.homeOf('alice') };
}

test('a step that hangs over SSH is interrupted and undone; a lost connection is no success', async (t) => {
  const { host, catalogue, call, approved, questions } = await start(t);
  const { sshd, home } = await addWebServer(t, host);
  // The undo removes what the step made, so a missing `made` directory shows that the undo ran on
  // the remote machine. Both playbooks below begin with this step.
  const first = step('mkdir made', { undo: 'rm -r made' });
  catalogue.createPlaybook({
    name: 'hang',
    targets: ['WEB'],
    steps: [first, step('sleep 600', { timeoutSeconds: 1 })],
  });
  // The inner `approved` finishes before the outer `call` starts, which keeps the two tool calls
  // in order. The playbook names its target `WEB`, yet it reaches the connection `web`, so case
  // does not matter here.
  assert.match(
    await call('manage_change', { action: 'run', changeId: await approved('hang') }),
    /status=rolled_back[\s\S]*timed out after 1s/,
  );
  assert.match(questions[0]!, /web[\s\S]*sleep 600/);
  assert.ok(!readdirSync(home).includes('made'));

  catalogue.createPlaybook({
    name: 'lost',
    targets: ['web'],
    steps: [first, step('touch reached; sleep 600')],
  });
  // Only the approval is awaited; the run itself stays pending so that the connection can be cut
  // in the middle of it.
  const answer = call('manage_change', { action: 'run', changeId: await approved('lost') });
  // The second step creates `reached` just before it sleeps. Waiting for that file ensures that
  // the crash hits a running command and that the first step already has something to undo.
  while (!existsSync(join(home, 'reached'))) await sleep(20);
  // With the server gone the undo cannot be carried out either, so the change must end as failed
  // and not as rolled back.
  await sshd.crash();
  assert.match(await answer, /status=failed[\s\S]*rolled back WITH FAILURES/);
});

test('a change that was undone where it failed says that it stands on another machine', async (t) => {
  const { host, catalogue, call, approved } = await start(t);
  const { home } = await addWebServer(t, host);
  const [web] = host.services.settingsService.getSettings().connections.ssh;
  // Both connections lead to the same account on the same server. On `web` the `mkdir taken`
  // succeeds; on `twin` the directory already exists, so it fails and only that target is undone.
  // One target therefore keeps the change.
  host.changeSettings({ connections: { ssh: [web!, { ...web!, id: 'twin', name: 'twin' }] } });
  const steps = [step('touch new', { undo: 'touch undone' }), step('mkdir taken')];
  catalogue.createPlaybook({ name: 'p', targets: ['web', 'twin'], steps });
  const changeId = await approved('p');
  assert.match(
    await call('manage_change', { action: 'run', changeId }),
    /status=rolled_back.*; 1 kept the change/,
  );
  assert.match(await call('manage_change', { action: 'list' }), /1 target\(s\) failed.*; 1 kept the change/);
  // The undo creates a file instead of deleting one, because `new` is shared by both targets and
  // its absence would prove nothing about either.
  assert.ok(readdirSync(home).includes('undone'));
});

test('a run tells what it has undone or skipped, and which machines it never reached', async (t) => {
  const { host, catalogue, call, approved, questions } = await start(t);
  await addWebServer(t, host);
  const [web] = host.services.settingsService.getSettings().connections.ssh;
  // Three names for one server. The last step fails on `web`, which comes first, so the run stops
  // there and `second` and `third` have to be reported as not reached.
  const ssh = ['web', 'second', 'third'].map((name) => ({ ...web!, id: name, name }));
  host.changeSettings({ connections: { ssh } });
  // One step for each result: undone cleanly, undone with exit code 1, skipped because its check
  // exits 1, and failed. The failing undo of step 2 must not keep step 1 from being rolled back.
  const steps = [
    step('true', { undo: 'true' }),
    step('true', { undo: 'false' }),
    step('true', { when: 'false' }),
    step('false'),
  ];
  catalogue.createPlaybook({ name: 'p', targets: ['web', 'second', 'third'], steps });
  // This warning has to appear before anything runs, both in the dry run and in the question put
  // to the operator.
  const ownUndo = /undo of the failed step itself runs too.* must be safe when its step has changed nothing/;
  assert.match(await call('run_playbook', { name: 'p', dryRun: true }), ownUndo);
  const answer = await call('run_playbook', { name: 'p' });
  assert.match(answer, /1\..* — ok, rolled back\n.*2\..* — ok, rollback FAILED \(rollback exit code 1\)\n/);
  const { id } = catalogue.createScheduledTask({
    ...{ name: 't', cron: '0 2 * * *', enabled: true },
    playbookId: 'p',
  });
  assert.match(
    await call('manage_scheduled_task', { action: 'runNow', id }),
    /\nsecond, third: not reached$/,
  );
  const changeId = await approved('p');
  assert.match(questions[0]!, ownUndo);
  // A direct run and a run under a change must report the skipped step and the unreached machines
  // in the same words.
  for (const report of [answer, await call('manage_change', { action: 'run', changeId })])
    assert.match(report, /3\..* — ok \(skipped, when-check exit 1\)\n[\s\S]*\nNot reached: second, third$/);
});

test('nothing runs on a scope without machines, past the policy, or edited after its approval', async (t) => {
  const { host, directory, catalogue, call, approved } = await start(t);
  // The file `ran` is the proof for the whole test: whichever way a run is attempted below, it
  // must not exist at the end.
  const steps = [step(`touch ${directory}/ran`)];
  const { id } = catalogue.createPlaybook({ name: 'p', steps });
  const changeId = await approved('p');
  // The change was approved for the earlier scope, so editing the targets makes the approval void.
  // Run directly, the playbook then names a connection that does not exist, and has to fail
  // instead of running somewhere else.
  catalogue.updatePlaybook({ id, targets: ['renamed'] });
  assert.match(await call('manage_change', { action: 'run', changeId }), /has changed since the approval/);
  assert.match(await call('run_playbook', { id }), /FAILED[\s\S]*matches no saved connection/);
  const login = { port: 1, username: 'alice', authMethod: 'password' as const, password: 'x' };
  // Replaces the whole connection list. Each address serves as id, name and host, all share the
  // group `web`, and all go through the given jump host.
  const connect = (hosts: string[], hop = { host: '127.0.0.3', proxyId: '' }) =>
    host.changeSettings({
      connections: {
        ssh: hosts.map((address) => ({
          ...{ id: address, name: address, host: address, groupId: 'web', ...login },
          jumpHost: { ...hop, ...login },
        })),
      },
    });
  // From here the scope is a group, so the playbook can stay untouched while the machines behind
  // it change.
  catalogue.updatePlaybook({ id, groupId: 'web', targets: [] });
  // Three ways in which the same group comes to mean other machines: a second member, another jump
  // host address, and another proxy in front of the jump host.
  const otherMachines = [
    () => connect(['127.0.0.1', '127.0.0.2']),
    () => connect(['127.0.0.1'], { host: '127.0.0.4', proxyId: '' }),
    () => connect(['127.0.0.1'], { host: '127.0.0.3', proxyId: 'p' }),
  ];
  for (const connectElsewhere of otherMachines) {
    // Each round goes back to the same starting list and takes a new approval, so the refusal
    // comes from that round's difference alone.
    connect(['127.0.0.1']);
    const changeId = await approved('p');
    connectElsewhere();
    assert.match(await call('manage_change', { action: 'run', changeId }), /has changed since the approval/);
  }
  // A target of blanks must not match a connection whose name is empty, nor count as having no
  // target at all.
  connect(['']);
  catalogue.updatePlaybook({ id, groupId: '', targets: [' '] });
  assert.match(await call('run_playbook', { id }), /matches no saved connection/);
  // Without targets the playbook runs locally, so now the policy is what stands in its way.
  // Creating a scheduled task for it is refused as well, not just running it.
  catalogue.updatePlaybook({ id, targets: [] });
  host.changeSettings({ commandPolicyMode: 'safe' });
  assert.match(await call('run_playbook', { id }), /^Command blocked by policy: touch/);
  assert.match(
    await call('manage_scheduled_task', { action: 'create', name: 't', cron: '* * * * *', playbookId: id }),
    /^Command blocked/,
  );
  assert.ok(!existsSync(join(directory, 'ran')));
});

test('of two playbooks whose names differ only in case, the one that is named runs', async (t) => {
  const { directory, catalogue, call } = await start(t);
  for (const name of ['Restart', 'restart'])
    catalogue.createPlaybook({ name, steps: [step(`touch ${directory}/${name}`)] });
  // An exact name wins even though `Restart` was created first and would also match without regard
  // to case.
  await call('run_playbook', { name: 'restart' });
  assert.ok(existsSync(join(directory, 'restart')));
  // This spelling equals neither name. Surrounding blanks and case are then ignored, and the
  // earlier of the two playbooks is taken.
  await call('run_playbook', { name: ' RESTART' });
  assert.ok(existsSync(join(directory, 'Restart')));
});

test('the agent cannot take the need for an approval off a playbook by itself', async (t) => {
  const { directory, catalogue, call } = await start(t);
  // Overrides the consent that `start` gives by default, so every question in this test is
  // answered with no.
  answerQuestions(t, async () => false);
  const steps = [step(`touch ${directory}/ran`)];
  const { id } = catalogue.createPlaybook({ name: 'p', requireApproval: true, steps });
  assert.match(
    await call('manage_playbook', { action: 'update', id, requireApproval: false }),
    /^The operator did not/,
  );
  // The refused update must have left `requireApproval` as it was, which shows in the direct run
  // still being turned down.
  assert.match(await call('run_playbook', { id }), /is in MOP mode/);
  assert.ok(!existsSync(join(directory, 'ran')));
});

test("a trigger that the operator switches off while the agent's change to it waits stays off", async (t) => {
  const { host, catalogue, call } = await start(t);
  host.changeSettings({ commandPolicyMode: 'standard' });
  const { id: playbookId } = catalogue.createPlaybook({ name: 'p', steps: [step('reboot')] });
  catalogue.upsertTrigger({ id: 't', name: 't', enabled: true, kind: 'webhook', playbookId });
  const update = () => call('manage_trigger', { action: 'update', id: 't', cooldownSeconds: 60 });
  // Does something at the very moment when the question is open, then allows the change. `act`
  // runs only if the update really raises a question.
  const answerAfter = (act: () => void) => {
    answerQuestions(t, async () => {
      act();
      return true;
    });
  };
  // The update has to be applied to the trigger as it stands after the answer: the new cooldown of
  // 60 arrives, while `enabled` keeps the operator's false.
  answerAfter(() => catalogue.setTriggerEnabled('t', false));
  assert.match(await update(), /^Updated/);
  assert.deepEqual(
    catalogue.listTriggers().map(({ enabled, cooldownSeconds }) => [enabled, cooldownSeconds]),
    [[false, 60]],
  );
  // A trigger deleted in the meantime must not be brought back by storing an older copy of it.
  answerAfter(() => catalogue.deleteTrigger('t'));
  assert.match(await update(), /^No trigger/);
  assert.deepEqual(catalogue.listTriggers(), []);
});

test('a machine that was renamed does not drop out of a run unseen', async (t) => {
  const { host, catalogue, call } = await start(t);
  const { home } = await addWebServer(t, host);
  const scope = { targets: ['web', 'old name'] };
  // Each real run appends a single `x`, so the length of the file counts the runs.
  const command = 'printf x >> trace';
  catalogue.createPlaybook({ name: 'plain', ...scope, steps: [step(command)] });
  // An empty `dependsOn` still declares dependencies, so this playbook covers the ordered way of
  // running beside the plain one.
  catalogue.createPlaybook({ name: 'ordered', ...scope, steps: [step(command, { dependsOn: [] })] });
  const { id } = catalogue.createScheduledTask({
    ...{ name: 't', cron: '0 2 * * *', enabled: true },
    ...{ ...scope, command },
  });
  for (const [tool, args] of [
    ['run_playbook', { name: 'plain', dryRun: true }],
    ['manage_change', { action: 'plan', name: 'plain' }],
    ['run_playbook', { name: 'plain' }],
    ['run_playbook', { name: 'ordered' }],
    ['manage_scheduled_task', { action: 'runNow', id }],
  ] as const) {
    assert.match(await call(tool, args), /no saved connection is named "old name"/);
  }
  // Of the five calls the dry run and the plan execute nothing. The other three run on `web`
  // despite the unknown name, which gives three letters.
  assert.equal(readFileSync(join(home, 'trace'), 'utf8'), 'xxx');
  const nightly = { action: 'create', name: 'n', cron: '0 2 * * *', command: 'true' };
  // Here the tool's answer ends with the doubt about the scope or the playbook, so that it is
  // heard when the task is made and not at its first run.
  for (const [given, fault] of [
    [scope, /But no saved connection is named "old name"\.$/],
    [{ playbookId: 'gone' }, /But there is no playbook "gone"\.$/],
  ] as const) {
    assert.match(await call('manage_scheduled_task', { ...nightly, ...given }), fault);
  }
});

test('what is broken is refused with its place, and nothing is stored', async (t) => {
  const { catalogue, call } = await start(t);
  const before = catalogue.block();
  // The group is never closed, so this is not a valid regular expression.
  const unclosed = { command: 'true', expect: 'a(', expectMode: 'regex' } as const;
  for (const [tool, fields, place] of [
    ['manage_template', { body: 'a\n{% if x %}' }, /endif.*line 2/],
    ['manage_scheduled_task', { cron: '0 9-5 * * *', command: 'true' }, /invalid field "9-5"/],
    [
      'manage_scheduled_task',
      { cron: '0 9 * * *', command: 'true', pausedUntil: 'Monday' },
      /Invalid pausedUntil/,
    ],
    [
      'manage_trigger',
      { kind: 'pattern', playbookId: 'p', match: 'a(', matchMode: 'regex' },
      /^Invalid match.*a\(/,
    ],
    ['manage_playbook', { steps: [step('true'), step(' ')] }, /Step 2: command steps need/],
    ['manage_playbook', { steps: [step('true', { validate: unclosed })] }, /Step 1: validation expect.*a\(/],
  ] as const) {
    assert.match(await call(tool, { action: 'create', name: 'broken', ...fields }), place);
  }
  // One comparison after all attempts covers every kind of entry, since the catalogue is read as a
  // whole.
  assert.deepEqual(catalogue.block(), before);
});

test('captured output is data, and a secret reaches only the machine', async (t) => {
  const natsBus = new NatsEventBus({ servers: 'mesh' });
  // The bus is not connected; the mock only collects what would have gone out over the mesh, so
  // that it can be searched for secrets below.
  const published = t.mock.method(natsBus, 'publishTermData', () => {});
  const { host, directory, catalogue, call, approved, questions } = await start(t, { natsBus });
  let logged = '';
  host.terminalService.setSessionLogger({
    start() {},
    stop() {},
    write: (_id, text) => {
      logged += text;
    },
  });
  // Step `a` prints text full of shell syntax, and what follows `v:` is captured. The next step
  // inserts it bare, in single quotes and in double quotes. The 80 letters make the line long
  // enough for a terminal to wrap it inside the secret. The last step would fail the run if its
  // check did not skip it.
  catalogue.createPlaybook({
    name: 'p',
    maxParallelSteps: 2,
    params: [{ name: 'key', secret: true, defaultValue: 'stored-secret' }],
    steps: [
      step(`cd ${directory}; printf 'v: %s\\n' "\\$(touch x)'\\"; y"`, {
        id: 'a',
        captureVar: { name: 'v', pattern: 'v:' },
      }),
      step(`printf '%s|' {{v}} '{{v}}' "{{v}}" > out`, { dependsOn: ['a'] }),
      step(`: ${'x'.repeat(80)}; echo {{key}} > key`, { dependsOn: ['a'] }),
      step('false', { when: "{{ key }} == 'other'" }),
    ],
  });
  assert.match(
    await call('run_playbook', {
      name: 'p',
      paramValues: { key: 'given-secret-that-is-long-enough-to-wrap' },
    }),
    /completed OK/,
  );
  // Each insertion must arrive as exactly one argument, with nothing expanded or split, so the
  // same text followed by a bar stands there three times.
  assert.equal(readFileSync(join(directory, 'out'), 'utf8'), `$(touch x)'"; y|`.repeat(3));
  assert.match(readFileSync(join(directory, 'key'), 'utf8'), /given-secret/);
  // The secret belongs to the inner playbook, so the question about the outer one has to mask it
  // through the nesting.
  catalogue.createPlaybook({ name: 'outer', steps: [{ kind: 'playbook', playbookId: 'p' }] });
  await approved('outer');
  assert.match(questions.at(-1)!, /echo ••••••/);
  // Everything that outlives the run or leaves the host: the session log, the mesh events, the
  // chat messages and the settings file.
  const kept = [
    logged,
    JSON.stringify(published.mock.calls.map((event) => event.arguments)),
    JSON.stringify(host.storedMessages('chat')),
    readFileSync(join(directory, 'settings.json'), 'utf8'),
  ];
  // Looks for the beginning and the end of the given secret separately, because a wrapped line
  // could let one half through while the other is masked.
  for (const text of kept) assert.doesNotMatch(text, /given-s|to-wrap|stored-secret/);
});

test('a failed task says so, and a shutdown closes the change under way as aborted', async (t) => {
  const { directory, automation, catalogue, call, approved } = await start(t);
  // The parentheses confine `exit` to a subshell, so the command fails with code 3 without ending
  // the shell that runs it.
  const { id } = catalogue.createScheduledTask({
    name: 't',
    cron: '0 2 * * *',
    enabled: true,
    command: '(exit 3)',
  });
  const { history } = automation.scheduler;
  // Opens a run by hand, which makes the state "under way" certain without racing a real command.
  // The returned function closes it, and `clear` then removes it so that the statistics below
  // count one run.
  const end = history.begin(id, 'dawn');
  for (const action of ['history', 'drift'])
    assert.match(await call('manage_scheduled_task', { action }), /under way since dawn/);
  end({ at: 'dawn', ok: true, durationMs: 0 });
  history.clear();
  assert.match(
    await call('manage_scheduled_task', { action: 'runNow', id }),
    /FAILED: target local failed: exit code 3/,
  );
  assert.match(await call('manage_scheduled_task', { action: 'history' }), /1 run\(s\) recorded, 0% success/);
  // As after a start, which leaves only the task's own stamp.
  history.clear();
  assert.match(await call('manage_scheduled_task', { action: 'history' }), /0 run\(s\).*, last FAILED at 2/);
  // The failure stamp on the stored task is enough for the dashboard to rank it first, although
  // the history has just been emptied.
  const work = { scheduledTasks: catalogue.listScheduledTasks() };
  const { scheduledTasks } = collectWork(work);
  assert.equal(rankSituation(emptyFleet(0), work)[0]!.title, 'Scheduled task "t" last run failed');
  assert.deepEqual(
    scheduledTasks.map(({ ok, detail }) => [ok, detail]),
    [[false, 'failed']],
  );

  catalogue.createPlaybook({ name: 'p', steps: [step(`touch ${directory}/reached; sleep 600`)] });
  const changeId = await approved('p');
  const answer = call('manage_change', { action: 'run', changeId });
  // Stopping before the command has started would not test a change that is under way.
  while (!existsSync(join(directory, 'reached'))) await sleep(20);
  await automation.stop();
  // The ledger must already say `aborted` when `stop` resolves. The pending tool call is awaited
  // only afterwards, so that it does not outlive the test.
  assert.equal(automation.changeLedger.getChange(changeId)?.change.status, 'aborted');
  await answer;
});

test('whoever asks for a failure hears where it was and what was printed last, marked as output', async (t) => {
  const logged = t.mock.method(console, 'warn', () => {});
  const { automation, catalogue, call, approved } = await start(t);
  // The output holds a password line and then the line that explains the failure. The second has
  // to reach every answer, the first none.
  const command = 'echo "db password=hunter22"; echo No space left on device; (exit 3)';
  const { id: playbookId } = catalogue.createPlaybook({
    name: 'p',
    steps: [step('echo 41% used'), step(command, { name: 'copy' })],
  });
  catalogue.upsertTrigger({ id: 't', name: 't', enabled: true, kind: 'webhook', playbookId });
  const task = { name: 't', cron: '0 2 * * *', enabled: true };
  // One task runs the playbook and the other the bare command, as the two report their failures by
  // different ways.
  const tasks = [{ playbookId }, { command }].map((does) =>
    catalogue.createScheduledTask({ ...task, ...does }),
  );
  const changeId = await approved('p');

  const answers = [
    await call('run_playbook', { name: 'p' }),
    await call('manage_change', { action: 'run', changeId }),
    await call('manage_change', { action: 'status', changeId }),
  ];
  // The output of the successful first step is shown too, set apart as terminal content.
  for (const answer of answers) assert.match(answer, /<terminal_content>\n41% used\n<\/terminal_content>/);
  for (const { id } of tasks) {
    answers.push(await call('manage_scheduled_task', { action: 'runNow', id }));
    answers.push(await call('manage_scheduled_task', { action: 'history', id }));
  }
  automation.triggerEngine.fire_webhook('t');
  // Firing does not wait for the playbook, so the list of fires is polled until the outcome is
  // there.
  await waitFor('the outcome', () => automation.triggerEngine.listFires()[0]?.outcome);
  answers.push(await call('manage_trigger', { action: 'fires' }));
  // As after a start, which leaves only what stands on the entries.
  automation.scheduler.history.clear();
  const shown = await call('manage_playbook', { action: 'get', id: playbookId });
  // The playbook's own text contains the command, password included, so only the part from the
  // latest failure on is checked.
  answers.push(shown.slice(shown.indexOf('Latest failure')));
  for (const { id } of tasks) answers.push(await call('manage_scheduled_task', { action: 'history', id }));
  const log = logged.mock.calls.map(({ arguments: [line] }) => String(line));
  for (const answer of answers) {
    assert.match(answer, /local[\s\S]*exit code 3\n<terminal_content>[^<]*No space left on device\n<\/term/);
    assert.doesNotMatch(answer, /hunter22/);
  }
  // Five runs failed: the direct one, the change, the two tasks and the webhook. Each is logged
  // once, and asking for status or history logs nothing more.
  assert.equal(log.filter((line) => /local.*exit code 3\n[\s\S]*\| No space/.test(line)).length, 5);
});

test('a task that is run at once shows its output, and its history the failure before it', async (t) => {
  const { catalogue, call } = await start(t);
  // `first` does not exist, so `rmdir` fails with code 1 after the output has been printed.
  const command = 'echo 41% used; rmdir first';
  const { id } = catalogue.createScheduledTask({ name: 't', cron: '0 2 * * *', enabled: true, command });
  const runNow = () => call('manage_scheduled_task', { action: 'runNow', id });
  assert.match(await runNow(), /FAILED/);
  catalogue.updateScheduledTask({ id, command: 'echo 42% used' });
  // Compared in full, so nothing of the earlier failure may slip into the answer of a successful
  // run.
  assert.equal(
    await runNow(),
    'Task "t" executed now.\nlocal:\n<terminal_content>\n42% used\n</terminal_content>',
  );
  // The history keeps both: the latest success, and the failure before it together with the output
  // of that run, 41% and not 42%.
  assert.match(
    await call('manage_scheduled_task', { action: 'history' }),
    /last ok at 2.*, latest failure at 2.*: target local failed: exit code 1\n<terminal_content>\n41% used\n/,
  );
});

test('a task that could not be stored is not there, so that the second attempt makes the only one', async (t) => {
  const { directory, catalogue, call } = await start(t);
  const create = () =>
    call('manage_scheduled_task', { action: 'create', name: 't', cron: '0 2 * * *', command: 'true' });
  const file = join(directory, 'settings.json');
  renameSync(file, `${file}.kept`);
  // A directory takes the place of the settings file, so that writing it fails.
  mkdirSync(join(file, 'in the way'), { recursive: true });
  assert.doesNotMatch(await create(), /^Created/);
  // The entry must be gone from memory as well, or the second attempt below would leave two tasks.
  assert.deepEqual(catalogue.listScheduledTasks(), []);
  rmSync(file, { recursive: true });
  assert.match(await create(), /^Created/);
  assert.equal(catalogue.listScheduledTasks().length, 1);
});

test('a task is retried, alerts of a streak of failures and hands over to the next, but never in a circle', async (t) => {
  const { directory, automation, catalogue } = await start(t);
  const warn = t.mock.method(console, 'warn', () => {});
  const warnings = (text: string) =>
    warn.mock.calls.filter((call) => call.arguments.join(' ').includes(text));
  const create = (name: string, command: string) =>
    catalogue.createScheduledTask({ name, cron: '0 2 * * *', enabled: true, command });
  // Each task leaves its own letter in one file, so the trace shows which tasks ran and in what
  // order.
  const [good, bad] = [create('good', 'printf G >> trace'), create('bad', 'printf B >> trace')];
  // The job fails until the file `mended` exists. With one retry a failed run writes `jj`, and
  // then `bad` adds `B`.
  const task = catalogue.updateScheduledTask({
    id: create('job', 'printf j >> trace; test -e mended').id,
    ...{
      retryAttempts: 1,
      retryDelaySeconds: 0,
      alertAfterFailures: 2,
      onSuccess: good.id,
      onFailure: bad.id,
    },
  });
  // Closes the circle: the job leads to `good`, and `good` leads back to the job.
  catalogue.updateScheduledTask({ id: good.id, onSuccess: task.id });
  const { scheduler } = automation;
  // The first failed run stays below the threshold of 2 and the second reaches it. The retry
  // within a run does not count, or the alert would come a round early.
  for (const alerts of [0, 1]) {
    assert.deepEqual(await scheduler.runNow(task), { ran: true, error: 'target local failed: exit code 1' });
    assert.equal(warnings('has failed 2 consecutive run(s) — alert threshold 2 reached').length, alerts);
  }
  writeFileSync(join(directory, 'mended'), '');
  assert.deepEqual(await scheduler.runNow(task), { ran: true });
  // Two failed rounds give `jjBjjB`, the mended one `jG`. When `good` hands back, the job still
  // counts as running, so it is skipped with a warning.
  assert.equal(readFileSync(join(directory, 'trace'), 'utf8'), 'jjBjjBjG');
  assert.equal(warnings('task "job" still running').length, 1);

  // With two runs allowed at once the chain goes round a second time, adding `jGjG`, and then
  // meets the limit again.
  for (const { id } of [task, good]) catalogue.updateScheduledTask({ id, maxConcurrent: 2 });
  await scheduler.runNow(task);
  assert.equal(readFileSync(join(directory, 'trace'), 'utf8'), 'jjBjjBjGjGjG');
  assert.equal(scheduler.history.consecutiveFailures(task.id), 0);
});

test("a tab's own metrics fire a threshold once a cooldown; a gated playbook is only proposed", async (t) => {
  const { host, directory, automation, catalogue, call } = await start(t);
  catalogue.createPlaybook({ name: 'free', steps: [step('printf f >> trace')] });
  catalogue.createPlaybook({ name: 'gated', requireApproval: true, steps: [step('printf G >> trace')] });
  // Memory use is above 0 on a running machine, so a trigger fires on these values unless its own
  // fields prevent it.
  const threshold = { action: 'create', kind: 'threshold', metric: 'memoryUsagePercent', op: 'gt', value: 0 };
  // The first two must stay silent: one needs more than 100 percent, the other watches a different
  // host. The remaining three fire and end differently: run, refused, and proposed as a change.
  for (const fields of [
    { name: 'too high', playbookId: 'free', value: 100 },
    { name: 'elsewhere', playbookId: 'free', scopeHosts: ['other'] },
    { name: 'runs', playbookId: 'free' },
    { name: 'refused', playbookId: 'gated' },
    { name: 'proposes', playbookId: 'gated', actionType: 'propose-change' },
  ]) {
    await call('manage_trigger', { ...threshold, ...fields });
  }
  const { resourceMonitorService: monitor } = host.services;
  const tab = await host.openTab(directory);
  const snapshot = await waitFor('a sample that a busy machine has not broken off', async () => {
    const sample = await monitor.collectSnapshot(tab);
    return sample.memory && sample;
  });
  const fires = () => automation.triggerEngine.listFires().toReversed();
  // The same sample is sent twice. The second falls within the cooldown, so the list below still
  // holds one line per trigger.
  for (let round = 0; round < 2; round++) {
    monitor.emitSnapshot('monitor:snapshot', snapshot);
    await waitFor('the actions', () => fires().every(({ outcome }) => outcome));
  }
  const outcomes = fires()
    .map(({ triggerName, outcome }) => `${triggerName}: ${outcome}`)
    .join('\n');
  assert.match(
    outcomes,
    /^runs: ok .*\nrefused: .*only under an approved change\nproposes: proposed change \S+ \(memoryUsagePercent gt 0 .*$/,
  );
  const changeId = /chg-\S+/.exec(outcomes)![0];
  // A change proposed by a trigger still needs its approval, and once committed it cannot be run
  // again.
  assert.match(await call('manage_change', { action: 'run', changeId }), /must be approved/);
  await call('manage_change', { action: 'approve', changeId });
  assert.match(await call('manage_change', { action: 'run', changeId }), /status=committed/);
  assert.match(
    await call('manage_change', { action: 'run', changeId }),
    /is committed — .*plan a new change/,
  );
  // One `f` from the free playbook and one `G` from the approved change; the refused trigger and
  // the repeated run left nothing.
  assert.equal(readFileSync(join(directory, 'trace'), 'utf8'), 'fG');
});

test('a host that keeps no schedule is told of a due task, and neither runs, stamps nor records it', async (t) => {
  const due: string[] = [];
  const { automation, catalogue, call } = await start(t, { onTaskDue: ({ name }) => due.push(name) });
  const everyMinute = { name: 't', cron: '* * * * *', enabled: true };
  const task = catalogue.createScheduledTask({ ...everyMinute, command: 'true' });
  // Due every minute like the task, so a tick that fired schedule triggers would show up in the
  // list of fires.
  catalogue.upsertTrigger({ ...everyMinute, id: 't', kind: 'schedule', playbookId: 'p' });
  const { scheduler, triggerEngine } = automation;
  await scheduler.tick();
  // The stored task must equal the one returned at its creation, which rules out a stamp of a last
  // run.
  assert.deepEqual(
    [due, catalogue.listScheduledTasks(), scheduler.history.history(task.id), triggerEngine.listFires()],
    [['t'], [task], [], []],
  );
  const nightly = { action: 'create', name: 'n', cron: '0 2 * * *', command: 'true' };
  assert.match(await call('manage_scheduled_task', nightly), /^Created .* will not run by itself\.$/);
});

test("a trigger fires on a tab's output and on another's playbook, but not on what it has itself led to", async (t) => {
  const { host, directory, automation, catalogue, call } = await start(t);
  // Each playbook prints the word that the other trigger waits for, and `NOTED` prints its own
  // too. With a cooldown of 0 only the rule about a trigger's own consequences can end this.
  for (const [match, answer] of [
    ['ALARM', 'echo ALARM handled; echo NOTED'],
    ['NOTED', 'echo ALARM again; echo NOTED again'],
  ] as const) {
    const { id: playbookId } = catalogue.createPlaybook({ name: match, steps: [step(answer)] });
    const trigger = { id: match, name: match, match, playbookId };
    catalogue.upsertTrigger({ ...trigger, enabled: true, kind: 'pattern', cooldownSeconds: 0 });
  }
  const tab = await host.openTab(directory);
  const { triggerEngine } = automation;
  // The shell joins the two quoted halves, so the word stands in the output but not in the command
  // line as typed.
  await host.terminalService.runCommandAndWait(tab, `printf '%s\\n' 'AL''ARM'`);
  await waitFor('the end of the actions', () => {
    const fires = triggerEngine.listFires();
    return fires.length > 1 && fires.every(({ outcome }) => outcome);
  });
  const [first, ...others] = triggerEngine.listFires().toReversed();
  assert.equal(first!.reason, `pattern "ALARM" seen in ${tab} output`);
  // Compared as a set, because what matters is that `ALARM` does not fire again, not how often
  // `NOTED` does.
  assert.deepEqual(new Set(others.map(({ triggerName }) => triggerName)), new Set(['NOTED']));
  await waitFor('the count', async () => /fired 1x/.test(await call('manage_trigger', { action: 'list' })));
});

test('a trigger keeps its cooldown when the host dies while the playbook runs', async (t) => {
  const { automation, catalogue } = await start(t);
  const { id: playbookId } = catalogue.createPlaybook({ name: 'p', steps: [step('sleep 600')] });
  catalogue.upsertTrigger({ id: 't', name: 't', enabled: true, kind: 'webhook', playbookId });
  automation.triggerEngine.fire_webhook('t');
  // The playbook sleeps for ten minutes, so a stamp that appears now was written at the start of
  // the run; the missing outcome confirms that it is still going.
  await waitFor('the stamp', () => catalogue.listTriggers()[0]!.lastFiredAt);
  assert.equal(automation.triggerEngine.listFires()[0]!.outcome, undefined);
  // Ends the sleeping playbook, which would otherwise run on after the test.
  await automation.stop();
});
