import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { createToolContext, untilPrinted } from '@tovrel/testing/agentTools.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { type Fleet, type FleetHostKind, openFleet } from '@tovrel/testing/testFleet.ts';
import { FeedbackReplies } from '../../Gateway/sessions/FeedbackReplies.ts';
import { CommandApprovals } from './commands/CommandApprovals.ts';
import type { CommandPolicy } from './commands/CommandPolicy.ts';
import { getDefaultHostConcurrency } from './commands/hostConcurrency.ts';
import { collectFacts, runFleetCommand } from './fleetTools.ts';

const ODD_HOSTS: Record<number, FleetHostKind> = {
  1: 'dead',
  2: 'mute',
  3: 'silent-shell',
  4: 'silent-shell',
  17: 'dead',
};

let fleet: Fleet;
before(async () => {
  fleet = await openFleet(Array.from({ length: 25 }, (_, index) => ODD_HOSTS[index] ?? 'shell'));
});
after(() => fleet.close());

const namesOf = (...kinds: FleetHostKind[]) =>
  fleet.hosts.flatMap(({ kind, name }) => (kinds.includes(kind) ? [name] : []));
const headingsOf = (report: string) => Array.from(report.matchAll(/^### (.*)$/gm), ([, heading]) => heading);
const factsIn = (answer: string) => JSON.parse(answer.split(/<\/?inventory>/)[1]!);

/** A policy that asks about every command; `answer` is what the user does then. */
function askingPolicy(answer: CommandPolicy['requestApproval']): CommandPolicy {
  return { evaluate: async () => 'ask', requestApproval: answer };
}

test('a fleet answers in order and within its limit, whatever is wrong with some of it', async (t) => {
  const log = join(temporaryDirectory(t), 'log');
  const questions: string[] = [];
  const { context } = createToolContext(fleet.terminalService, {
    commandPolicyService: askingPolicy(async ({ command }) => questions.push(command) > 0),
  });
  const command = `echo + >>${log}; seq 2000; echo - >>${log}; (exit 3)`;
  const targets = ['gone', ...namesOf('shell', 'dead', 'mute'), 'host-1'];
  const report = await runFleetCommand({ targets, command }, context);
  assert.match(
    report,
    /^Fleet command finished on 24 target\(s\): 20 ok, 4 failed\/errored\.\n<fleet_results count="24">\n/,
  );
  assert.deepEqual(headingsOf(report), [
    ...['gone [FAIL]', 'host-2 [FAIL]', 'host-3 [FAIL]', 'host-18 [FAIL]'],
    ...namesOf('shell').map((name) => `${name} [OK exit=3]`),
  ]);
  assert.match(report, /\n### host-3 \[FAIL\]\nTab not ready for commands \(initializing\)\.\n/);
  const lines = Array.from({ length: 2000 }, (_, index) => index + 1).join('\n');
  const shown = `${lines.slice(0, 1000)}\n…[truncated 6892 chars]…\n${lines.slice(-1000)}`;
  assert.ok(report.includes(`### host-25 [OK exit=3]\n${shown}\n</fleet_results>`));
  assert.deepEqual(questions, [command]);

  let running = 0;
  let most = 0;
  for (const sign of readFileSync(log, 'utf8').trim().split('\n')) {
    running += sign === '+' ? 1 : -1;
    most = Math.max(most, running);
  }
  assert.ok(most <= 12, `${most} commands ran at once`);
});

test('a refused command runs nowhere', async () => {
  const { context } = createToolContext(fleet.terminalService, {
    commandPolicyService: askingPolicy(async () => false),
  });
  const report = await runFleetCommand({ targets: ['host-1', 'host-6'], command: 'reboot' }, context);
  assert.match(report, /^Fleet command blocked by policy for all 2 target\(s\)\.\n/);
  assert.match(report, /\n### host-6 \[FAIL\]\nBlocked by command policy: User rejected command: reboot\n/);
  assert.doesNotMatch(fleet.terminalService.getRecentOutput('host-6'), /reboot/);
});

test('facts are asked about one by one, and each answer counts for one question', async () => {
  const replies = new FeedbackReplies();
  const approvals = new CommandApprovals({ waitForFeedback: (messageId) => replies.wait(messageId) });
  const questions: string[] = [];
  const { context } = createToolContext(fleet.terminalService, {
    commandPolicyService: askingPolicy((request) => approvals.request(request)),
    sendEvent: (_sessionId, event) => {
      if (event.type !== 'command_ask') return;
      questions.push(event.command);
      assert.match(event.tabName ?? '', /^host-[16]$/);
      const { approvalId, command } = event;
      const count = questions.length;
      setImmediate(() => {
        assert.equal(questions.length, count, 'two questions were open at once');
        // A double click.
        const reply = { decision: command === 'uptime' ? 'deny' : 'allow' };
        replies.submit(approvalId, reply);
        replies.submit(approvalId, reply);
      });
    },
  });
  const records = factsIn(await collectFacts({ targets: ['host-1', 'gone', 'host-6'] }, context));
  assert.equal(questions.length, 10);
  for (const { class: targetClass, commands, facts } of records) {
    assert.equal(targetClass, 'linux');
    assert.equal(commands.cmd3, 'uptime');
    assert.match(facts.cmd1, /^Linux /);
    assert.equal(facts.cmd3, 'BLOCKED: User rejected command: uptime');
    assert.match(facts.cmd4, /^lo /);
  }
});

test('a stop ends everything: what runs, what waits for a slot and what waits for its user', async () => {
  const { terminalService } = fleet;
  const run = new AbortController();
  const { context } = createToolContext(terminalService, { signal: run.signal });
  const approvals = new CommandApprovals({ waitForFeedback: () => new Promise(() => {}) });
  const asking = createToolContext(terminalService, {
    signal: run.signal,
    commandPolicyService: askingPolicy((request) => approvals.request(request)),
  });
  const targets = namesOf('silent-shell', 'shell');
  const command = 'echo answer $((6 * 7)); read line';
  const started = targets.slice(0, 12);
  const running = runFleetCommand({ targets, command }, context);
  const inventory = collectFacts({ targets: ['host-1'] }, asking.context);
  await Promise.all(started.map((name) => untilPrinted(terminalService, name, 'answer 42')));
  run.abort();

  const headings = headingsOf(await running);
  assert.deepEqual(
    headings.slice(0, 12),
    started.map((name) => `${name} [OK exit=not seen]`),
  );
  assert.deepEqual(headings.slice(12), Array(10).fill('(unknown) [FAIL]'));
  assert.deepEqual(factsIn(await inventory), [{ target: 'host-1', error: 'AbortError' }]);
  assert.deepEqual(getDefaultHostConcurrency().stats(), []);
  assert.ok(!terminalService.getCommandTasks('host-25').some((task) => task.command === command));
});

test('a machine that is lost at work has not done it', async (t) => {
  const { hosts, terminalService, close } = await openFleet(['shell', 'shell']);
  t.after(close);
  const { context } = createToolContext(terminalService);
  const command = `case $SSH_CONNECTION in *" ${hosts[1]!.address} "*) kill -9 $PPID;; esac; echo done`;
  const report = await runFleetCommand({ targets: ['host-1', 'host-2'], command }, context);
  assert.match(report, /^Fleet command finished on 2 target\(s\): 1 ok, 1 failed\/errored\./);
  assert.match(report, /\n### host-1 \[OK exit=0\]\ndone\n/);
  assert.match(
    report,
    /\n### host-2 \[FAIL exit=not seen\]\n[^#]*\[Exit code not seen: the session .* ended first\.\]\n/,
  );
});
