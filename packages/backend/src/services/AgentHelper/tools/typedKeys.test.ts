import assert from 'node:assert/strict';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { NodeCommandPolicyService } from '../../../adapters/node/NodeCommandPolicyService.ts';
import { describeKeys, readTypedKeys } from './commands/readTypedKeys.ts';
import { runCommand, runCommandNowait, writeStdin } from './terminalTools.ts';

test('no keys bring a forbidden command to run, from the history, in pieces or by completion', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const policy = new NodeCommandPolicyService(temporaryDirectory(t));
  const questions: string[] = [];
  const { context } = createToolContext(terminalService, {
    commandPolicyService: {
      evaluate: (command, mode) => policy.evaluate(command, mode),
      requestApproval: async ({ command }) => {
        questions.push(command);
        return false;
      },
    },
  });
  const type = (sequence: string[]) => writeStdin({ tabIdOrName: tab.id, sequence }, context);
  const file = join(directory, 'F');
  // Without rules nobody is asked.
  await type(['touch F', 'CR']);
  await type(['rm F', 'CR']);
  await type(['ESC', '[A', 'ESC', '[A', 'CR']);
  assert.ok(existsSync(file));
  assert.deepEqual(questions, []);

  await policy.addRule('denylist', 'touch *');
  await policy.addRule('allowlist', '*');
  const byHand = (keys: string) => terminalService.write(tab.id, keys);
  const ways: (string[] | string)[][] = [
    [['!!', 'CR']],
    [['!tou', 'CR']],
    [['ESC', '[A', 'CR']],
    [['DLE'], ['CR']],
    [['DC2', 'touch', 'CR']],
    [['to'], ['uch F', 'CR']],
    [['uch F', 'SOH', 'to', 'CR']],
    [['touc', 'HT', 'F', 'CR']],
    [
      ['to\\', 'CR'],
      ['uch F', 'CR'],
    ],
    [
      ['echo "', 'CR'],
      ['"; touch F #"', 'CR'],
    ],
  ];
  for (const mode of ['smart', 'safe'] as const) {
    context.commandPolicyMode = mode;
    for (const way of mode === 'safe' ? ways.filter(({ length }) => length === 1) : ways) {
      rmSync(file, { force: true });
      questions.length = 0;
      const answers: string[] = [];
      for (const keys of way) {
        if (typeof keys === 'string') byHand(keys);
        else answers.push(await type(keys));
      }
      const name = `${mode}: ${JSON.stringify(way)}`;
      assert.match(answers.join('\n'), /^(?:Command blocked by policy|User rejected command): /m, name);
      if (mode === 'safe') assert.deepEqual(questions, [], name);
      byHand('\x03');
      // By then whatever has been typed would have run.
      await runCommand({ tabIdOrName: tab.id, command: 'true' }, context);
      assert.ok(!existsSync(file), name);
    }
  }
});

test('a command that runs an earlier line again may run anything', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  const policy = new NodeCommandPolicyService(temporaryDirectory(t));
  const { context } = createToolContext(terminalService, {
    commandPolicyService: { evaluate: policy.evaluate.bind(policy), requestApproval: async () => false },
  });
  const run = (command: string) => runCommand({ tabIdOrName: tab.id, command }, context);
  await run('touch F');
  await run('rm F');
  await policy.addRule('denylist', 'touch *');
  for (const command of ['fc -s touch', 'command f\\c -s touch'])
    assert.equal(await run(command), `User rejected command: ${command}`);
  assert.ok(!existsSync(join(directory, 'F')));
});

test('where only rules allow, Ctrl-C stops a command, and a refusal names what has no rule', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const policy = new NodeCommandPolicyService(temporaryDirectory(t));
  await policy.addRule('allowlist', 'sleep *');
  const { context } = createToolContext(terminalService, {
    commandPolicyService: { evaluate: policy.evaluate.bind(policy), requestApproval: async () => false },
  });
  context.commandPolicyMode = 'safe';
  const on = { tabIdOrName: tab.id };
  await runCommandNowait({ ...on, command: 'sleep 600' }, context);
  await writeStdin({ ...on, sequence: ['ETX'] }, context);
  const answer = await runCommand(
    { ...on, command: 'f() { sleep 0; }; f; sleep "$(make a)" && reboot' },
    context,
  );
  assert.equal(answer, 'Command blocked by policy: make a\nreboot');
});

test('keys are judged as the lines that they make', () => {
  const cases: [begun: string, keys: string, lines: string, mayRunOther: boolean][] = [
    ['', 'reboot\r', 'reboot', false],
    ['re', 'boot\r\nls\n', 'reboot\nls', false],
    ['', '\x1b:wq\r', 'ESC\n:wq', false],
    ['\x1b', 'k\r', 'ESC\nk', true],
    ['', '\x03', 'ETX', false],
    ['', '\x15reboot\r', 'NAK\nreboot', false],
    ['', '\x1b[A', 'ESC\n[A', true],
    ['', "awk '!seen[$0]++' [ a != b ]\r", "awk '!seen[$0]++' [ a != b ]", false],
    ['', 'yes!\r', 'yes!', false],
    ['', 'echo "!ls"\r', 'echo "!ls"', true],
    ['', 'r\r', 'r', false],
  ];
  for (const [begun, keys, lines, mayRunOther] of cases) {
    const typed = readTypedKeys({ keys: begun, isContinued: false }, keys);
    assert.deepEqual(typed, { lines, mayRunOther }, JSON.stringify(begun + keys));
  }
  assert.equal(describeKeys('ls\x1b[A\x10\x7f\r'), 'ls[Up][Ctrl+P][DEL][Enter]');
});
