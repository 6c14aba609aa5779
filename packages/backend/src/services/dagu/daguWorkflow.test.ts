import assert from 'node:assert/strict';
import { execSync } from 'node:child_process';
import { test } from 'node:test';
import { daguExecutionPlan, parseDaguYaml } from './daguWorkflow.ts';

test('scripts and preconditions keep their meaning in a shell', () => {
  const { playbook } = parseDaguYaml(`
steps:
  - &first
    name: a
    script: |
      x="one"
      echo "$x"
    preconditions: { condition: "$(echo 1)", expected: "1" }
  - { name: b, depends: a }
  - { <<: *first, name: c, depends: [a] }`);
  assert.equal(daguExecutionPlan(playbook), '  [wave 1] a\n  [wave 2] b, c');
  const { when, command } = playbook.steps[2]!;
  assert.equal(execSync(`${when} && ${command}`, { encoding: 'utf8' }), 'one\n');
  assert.throws(() => parseDaguYaml('steps:\n  - [a'), /line 2/);
});

test('a command that is given as words gets these very words', () => {
  const { playbook } = parseDaguYaml(`
steps:
  - command: [printf, "%s|", "hi there", "it's $X", "", "a;b", "$(date)"]`);
  const output = execSync(playbook.steps[0]!.command!, {
    encoding: 'utf8',
    env: { ...process.env, X: 'so' },
  });
  assert.equal(output, "hi there|it's so||a;b|$(date)|");
});
