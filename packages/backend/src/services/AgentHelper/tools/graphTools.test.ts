import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createToolContext, openBashTab } from '@tovrel/testing/agentTools.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import type { z } from 'zod';
import type { GraphToolExecutor, ToolExecutionContext } from '../ToolExecutionContext.ts';
import { CommandApprovals } from './commands/CommandApprovals.ts';
import { checkCommandPolicy } from './commands/commandPolicyCheck.ts';
import { editFile } from './editTools.ts';
import type { GraphNode } from './graphs/planGraph.ts';
import * as graph from './graphTools.ts';
import { runReadFile } from './readFile.ts';
import { runCommand } from './terminalTools.ts';

const planGraphTool = (args: z.input<typeof graph.planGraphSchema>) =>
  graph.planGraphTool(graph.planGraphSchema.parse(args));
const runGraphTool = (args: z.input<typeof graph.runGraphSchema>, context: ToolExecutionContext) =>
  graph.runGraphTool(graph.runGraphSchema.parse(args), context);

const node = (id: string, dependsOn?: string[], more: Partial<GraphNode> = {}): GraphNode => ({
  id,
  tool: 'say',
  args: { text: id },
  ...(dependsOn && { dependsOn }),
  ...more,
});

function open(execute: GraphToolExecutor['executeToolByName'], overrides?: Partial<ToolExecutionContext>) {
  const __graphToolExecutor = { executeToolByName: execute };
  return createToolContext(createTerminalService(), { __graphToolExecutor, ...overrides }).context;
}

/** Answers its text, or fails with it when it ends in "!". */
const say: GraphToolExecutor['executeToolByName'] = async ({ args }) => {
  const text = String(args.text);
  if (text.endsWith('!')) throw new Error(text);
  return text;
};
const statusesIn = (report: string) => Array.from(report.matchAll(/^### (.*)$/gm), ([, heading]) => heading);

test('a plan shows the batches, and a graph that cannot run says why', async () => {
  const diamond = [node('a'), node('b', ['a']), node('c', ['a']), node('d', ['b', 'c'])];
  const plan = await planGraphTool({ nodes: diamond });
  assert.match(
    plan,
    /^Graph plan \(validated, 4 nodes\):\n {2}batch 0: a\n {2}batch 1: b, c\n {2}batch 2: d\nroots: a\njoins \(fan-in\): d\nmax parallel: 5\n\n/,
  );
  const context = open(say);
  assert.equal(await runGraphTool({ nodes: diamond, dryRun: true }, context), plan);

  const cases: [nodes: GraphNode[], planned: string, run: string][] = [
    [
      [node('a'), node('x'), node('x')],
      'Graph rejected: duplicate node id "x".',
      'Graph rejected: duplicate node id "x".',
    ],
    [
      [node('a', ['x'])],
      'Graph invalid: Step "a" depends on unknown step id "x".\nFix the nodes/dependsOn and re-plan.',
      'Graph invalid: Node "a" depends on unknown step id "x".\nNothing was executed.',
    ],
    [
      [node('a', ['b']), node('b', ['a'])],
      'Graph invalid: Dependency cycle detected in playbook steps: a, b.\nFix the nodes/dependsOn and re-plan.',
      'Graph invalid: Dependency cycle detected in playbook steps: a, b.\nNothing was executed.',
    ],
  ];
  for (const [nodes, planned, run] of cases) {
    assert.equal(await planGraphTool({ nodes }), planned);
    assert.equal(await runGraphTool({ nodes }, context), run);
  }
});

test('results go into later calls as they are, and a failure takes only its dependents along', async () => {
  const nodes = [
    node('price', undefined, { args: { text: "$& $1 $'" } }),
    node('bad', undefined, { args: { text: 'out of order!' } }),
    node('buy', ['price'], { args: { text: 'pay {{price}}, not {{bad}} or {{none}}', list: ['{{price}}'] } }),
    node('repair', ['bad']),
    node('paint', ['repair', 'price']),
    node('long', undefined, { args: { text: 'x'.repeat(1600) } }),
  ];
  const report = await runGraphTool(
    { nodes },
    open(async (call, context) => {
      if (call.args.list) assert.deepEqual(call.args.list, ['{{price}}']);
      return say(call, context);
    }),
  );
  assert.equal(
    report,
    [
      '<graph_results nodes="6" ok="3" failed="1" skipped="2">',
      ["### price [OK]\n$& $1 $'", '### bad [FAILED]\nout of order!'].join('\n\n'),
      `\n### long [OK]\n${'x'.repeat(1500)}…[truncated 100 chars]`,
      '\n### repair [SKIPPED]\nA dependency failed or was skipped.',
      "\n### buy [OK]\npay $& $1 $', not {{bad}} or {{none}}",
      '\n### paint [SKIPPED]\nA dependency failed or was skipped.',
      '</graph_results>',
      '\nGraph finished: 3 ok, 1 failed, 2 skipped. Node results are addressable as {{nodeId}} in subsequent calls.',
    ].join('\n'),
  );
});

test('what one machine has printed does not run on the next', async (t) => {
  const { terminalService, tab, directory } = await openBashTab(t);
  writeFileSync(
    join(directory, 'log'),
    `$(touch ran) \`touch ran\` '; touch ran; ' "; touch ran; "\n; touch ran\n`,
  );
  const call = (id: string, command: string, dependsOn?: string[]) =>
    node(id, dependsOn, { tool: 'exec_command', args: { tabIdOrName: tab.id, command } });
  const { context } = createToolContext(terminalService, {
    __graphToolExecutor: {
      executeToolByName: ({ args }, nodeContext) => runCommand(args as never, nodeContext),
    },
  });
  const nodes = [
    call('log', 'cat log'),
    call('bare', 'echo {{log}} > bare', ['log']),
    call('double', 'echo "the log: {{log}}" > double', ['log']),
    call('single', "echo '{{log}}' > single", ['log']),
    call('again', 'bash -c "echo {{log}}"', ['log']),
  ];
  const report = await runGraphTool({ nodes, maxParallel: 1 }, context);
  assert.deepEqual(
    statusesIn(report),
    ['log', 'bare', 'double', 'single'].map((id) => `${id} [OK]`).concat('again [FAILED]'),
  );
  assert.match(report, /\nThe result of "log" cannot be inserted safely at its place in the command\.\n/);
  for (const file of ['bare', 'double', 'single']) {
    assert.match(
      readFileSync(join(directory, file), 'utf8'),
      /\$\(touch ran\) `touch ran` '; touch ran; ' "; touch ran; "\n; touch ran\n/,
    );
  }
  assert.ok(!existsSync(join(directory, 'ran')));
});

test('after a critical failure nothing starts any more', async () => {
  const nodes = [
    node('gate', undefined, { args: { text: 'closed!' }, critical: true }),
    ...['beside', 'later', 'last'].map((id) => node(id)),
    node('never', ['beside']),
  ];
  const report = await runGraphTool({ nodes, maxParallel: 2 }, open(say));
  assert.deepEqual(statusesIn(report), ['gate [FAILED]', 'beside [OK]']);
  assert.match(
    report,
    /^<graph_results nodes="2" ok="1" failed="1" skipped="0" aborted="critical-node-failed">\n/,
  );
  assert.match(report, /skipped — ABORTED because a critical node failed; remaining nodes were not run\.$/);
});

test('a command that was refused has failed, and takes its dependents along', async () => {
  const context = open(
    async ({ args }, nodeContext) =>
      (await checkCommandPolicy(String(args.text), 'exec_command', nodeContext)).message || 'done',
    {
      commandPolicyService: {
        evaluate: async (line) => (line === 'forbidden' ? 'deny' : 'ask'),
        requestApproval: async ({ command }) => command !== 'unwanted',
      },
    },
  );
  const nodes = [node('allowed'), node('unwanted'), node('forbidden'), node('next', ['unwanted'])];
  const report = await runGraphTool({ nodes }, context);
  const statuses = ['allowed [OK]', 'unwanted [FAILED]', 'forbidden [FAILED]', 'next [SKIPPED]'];
  assert.deepEqual(statusesIn(report), statuses);
  assert.match(report, /\nUser rejected command: unwanted\n[\s\S]*\nCommand blocked by policy: forbidden\n/);
});

test('what a tool reports as failed takes its dependents along', async (t) => {
  const { terminalService, tab } = await openBashTab(t);
  const tools: Record<string, (args: never, context: ToolExecutionContext) => Promise<string>> = {
    exec_command: runCommand,
    read_file: async (args, context) => (await runReadFile(args, context, { image: false })).resultText,
    edit_file: editFile,
  };
  const call = (id: string, tool: string, args: object) =>
    node(id, undefined, { tool, args: { tabIdOrName: tab.id, ...args } });
  const nodes = [
    call('good', 'exec_command', { command: 'true' }),
    call('bad', 'exec_command', { command: '(exit 3)' }),
    call('gone', 'exec_command', { command: 'true', tabIdOrName: 'web-9' }),
    call('missing', 'read_file', { filePath: '/nowhere' }),
    call('unedited', 'edit_file', { filePath: '/nowhere', oldString: 'a', newString: 'b' }),
    node('after-good', ['good']),
    node('after-bad', ['bad']),
  ];
  const { context } = createToolContext(terminalService, {
    __graphToolExecutor: {
      executeToolByName: (call, nodeContext) =>
        tools[call.name]?.(call.args as never, nodeContext) ?? say(call, nodeContext),
    },
  });
  assert.deepEqual(statusesIn(await runGraphTool({ nodes }, context)), [
    'good [OK]',
    ...['bad', 'gone', 'missing', 'unedited'].map((id) => `${id} [FAILED]`),
    'after-bad [SKIPPED]',
    'after-good [OK]',
  ]);
});

test('a stopped run starts no further group', async () => {
  const run = new AbortController();
  const started: string[] = [];
  const context = open(
    async (call, stepContext) => {
      started.push(String(call.args.text));
      run.abort();
      return say(call, stepContext);
    },
    { signal: run.signal },
  );
  const nodes = ['a', 'b', 'c'].map((id) => node(id));
  await assert.rejects(runGraphTool({ nodes, maxParallel: 2 }, context), { message: 'AbortError' });
  assert.deepEqual(started, ['a', 'b']);
});

test('a node that hangs fails after its time, and the others are not held up', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const context = open((call, stepContext) =>
    call.args.text === 'stuck' ? new Promise(() => {}) : say(call, stepContext),
  );
  const report = runGraphTool({ nodes: [node('stuck'), node('fine')] }, context);
  await new Promise(setImmediate);
  t.mock.timers.tick(120_000);
  assert.deepEqual(statusesIn(await report), ['stuck [FAILED]', 'fine [OK]']);
  assert.match(await report, /\nnode timeout 120000ms\n/);
});

test('the user is asked about one command at a time, and about none whose node is over', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const answers: ((reply: { decision: string }) => void)[] = [];
  const approvals = new CommandApprovals({
    waitForFeedback: () => new Promise((resolve) => answers.push(resolve)),
  });
  const questions: string[] = [];
  const ran: string[] = [];
  const context = open(
    async ({ args }, { commandPolicyService, sessionId, sendEvent }) => {
      const command = String(args.text);
      const request = { sessionId, messageId: command, command, toolName: 'say', sendEvent };
      if (await commandPolicyService.requestApproval(request)) ran.push(command);
      return command;
    },
    {
      commandPolicyService: {
        evaluate: async () => 'ask',
        requestApproval: (asked) => approvals.request(asked),
      },
      sendEvent: (_sessionId, event) => event.type === 'command_ask' && questions.push(event.command),
    },
  );
  const report = runGraphTool({ nodes: ['a', 'b', 'c'].map((id) => node(id)) }, context);
  await new Promise(setImmediate);
  assert.deepEqual(questions, ['a']);
  answers[0]!({ decision: 'allow' });
  await new Promise(setImmediate);
  t.mock.timers.tick(120_000);
  assert.deepEqual(statusesIn(await report), ['a [OK]', 'b [FAILED]', 'c [FAILED]']);
  answers[1]!({ decision: 'allow' });
  await new Promise(setImmediate);
  assert.deepEqual([questions, ran], [['a', 'b'], ['a']]);
});
