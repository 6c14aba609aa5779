import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Playbook, PlaybookStep } from '@tovrel/shared/automation/automation.ts';
import { openBashTab } from '@tovrel/testing/agentTools.ts';
import { executePlaybook } from './executePlaybook.ts';

async function run(t: TestContext, ...playbooks: Partial<PlaybookStep>[][]) {
  const { terminalService, directory } = await openBashTab(t);
  process.env.SHELL = '/bin/bash';
  const stored = playbooks.map(
    (steps, index): Playbook => ({
      id: `p${index}`,
      name: `p${index}`,
      steps: steps.map((step) => ({ id: 's', kind: 'command', ...step })),
      params: steps.some(({ dependsOn }) => dependsOn) ? [{ name: 'name', defaultValue: 'web' }] : undefined,
    }),
  );
  const listTemplates = () => [{ id: 't', name: 't', body: 'é{{ n }}' }];
  const automationManager = {
    listPlaybooks: () => stored,
    listScripts: () => [],
    listTemplates,
    markPlaybookRun() {},
  };
  const record = await executePlaybook(
    { terminalService, automationManager, getSettings: () => ({}), sleepMs: async () => {} },
    stored[0]!,
  );
  return { target: record.targets[0]!, read: (name: string) => readFileSync(join(directory, name), 'utf8') };
}

const undo = (mark: string) => ({
  rollback: { kind: 'command' as const, command: `printf ${mark} >> ~/trace` },
});

test('a failure undoes the failed step first, then those that ran', async (t) => {
  const { target, read } = await run(t, [
    { kind: 'template', templateId: 't', templateTargetPath: '~/a b;c', templateValues: { n: 1 } },
    { command: 'printf "$V" >> ~/trace', env: { V: "'" }, ...undo('A') },
    { command: 'true', when: 'false', ...undo('skipped') },
    { command: 'printf r >> ~/trace; false', retryAttempts: 1, onError: 'continue', ...undo('B') },
    {
      command: 'true',
      validate: { command: 'echo down', expect: '^up$', expectMode: 'regex' },
      ...undo('C'),
    },
    { command: 'printf never >> ~/trace' },
  ]);
  assert.deepEqual(
    [read('a b;c'), read('trace'), target.ok, target.rollbackOk],
    ['é1', "'rrCBA", false, true],
  );
});

test('sub-playbooks that lead back are refused', async (t) => {
  const { target } = await run(
    t,
    [{ kind: 'playbook', playbookId: 'p1' }],
    [{ kind: 'playbook', playbookId: 'p0' }],
  );
  assert.deepEqual(
    [target.steps[0]?.error, target.rolledBack],
    ['sub-playbook "p1" failed on: local', undefined],
  );
});

test('a sub-playbook gets its parameters and the order of its dependencies', async (t) => {
  const { target, read } = await run(
    t,
    [{ kind: 'playbook', playbookId: 'p1' }],
    [
      { id: 'late', dependsOn: ['early'], command: 'printf -- "-{{ name }}" >> ~/trace' },
      { id: 'early', dependsOn: [], command: 'printf early >> ~/trace' },
    ],
  );
  assert.deepEqual([read('trace'), target.ok], ['early-web', true]);
});

test('no text that a machine prints runs as a command where bash counts with it', async (t) => {
  const { target, read } = await run(
    t,
    [{ kind: 'playbook', playbookId: 'p1' }],
    [
      {
        id: 'a',
        dependsOn: [],
        command: "echo 'used: x[$(touch ~/run)]'",
        captureVar: { name: 'n', pattern: 'used:' },
      },
      { id: 'b', dependsOn: ['a'], command: 'n={{ n }}; ((n > 90)) && echo full' },
    ],
  );
  assert.equal(target.ok, false);
  assert.throws(() => read('run'), { code: 'ENOENT' });
});
