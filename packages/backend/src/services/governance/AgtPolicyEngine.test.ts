/*
 * Loads policies through the engine from a temporary path and checks which rule decides for sample
 * actions. The first test covers the built-in policy and a failed load, the second a file full of
 * irregular rules.
 */
import assert from 'node:assert/strict';
import { mkdirSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';
import { AgtPolicyEngine } from './AgtPolicyEngine.ts';
import { loadPolicy } from './loadPolicy.ts';

/**
 * Each oddity has its effect: the rule with an empty name is dropped along with its star pattern,
 * which would otherwise allow everything. The "\r" is trimmed away, "escalate: yes" is cut to
 * "escalate", and "version: 2" counts for the whole policy although it stands inside a rule. The
 * last decision follows a top-level name and so belongs to no rule.
 */
const POLICY = `# comment
rules:
  - name: no pattern
    decision: allow
  - name: undecided
    actionPattern: wipe*
    reason:
  - name:
    actionPattern: *
    decision: allow
  - name: review\r
    actionPattern: Scale
    targetPattern: *
    decision: escalate: yes
    reason: needs: review
    version: 2
name: ours
    decision: allow`;

test('without a file the built-in rules decide, and an unreadable file leaves no policy', async (t) => {
  const path = join(temporaryDirectory(t), 'policy.yaml');
  const engine = new AgtPolicyEngine({ loadPolicy: () => loadPolicy(path) });
  // A directory in place of the file makes reading fail with an error other than "not found",
  // which must not lead to the built-in rules.
  mkdirSync(path);
  await assert.rejects(engine.load());
  assert.throws(() => engine.evaluate('read'), { message: 'Policy not loaded. Call load() first.' });
  rmdirSync(path);
  await engine.load();
  const cases: [action: string, target: string | undefined, outcome: string][] = [
    ['READ /var/log', undefined, 'allow allow-read'],
    ['readme', undefined, 'deny default'],
    ['restart nginx', 'Prod-web', 'escalate escalate-restart-prod'],
    ['restart', undefined, 'allow allow-restart'],
    ['Delete', 'staging', 'deny deny-delete'],
  ];
  for (const [action, target, outcome] of cases) {
    // "readme" is not "read" as a whole word. "Prod-web" fits "prod-*" in any case, whereas a
    // missing target counts as empty and falls through to the later allow rule.
    const { decision, rule } = engine.evaluate(action, target);
    assert.equal(`${decision} ${rule}`, outcome);
  }
});

test('a file is read line by line, and a rule that is not complete allows nothing', async (t) => {
  const path = join(temporaryDirectory(t), 'policy.yaml');
  writeFileSync(path, POLICY);
  const engine = new AgtPolicyEngine({ loadPolicy: () => loadPolicy(path) });
  await engine.load();
  assert.equal(engine.getPolicy()?.name, 'ours');
  assert.deepEqual(
    ['scale up', 'wipeout', 'read'].map((action) => engine.evaluate(action)),
    [
      {
        decision: 'escalate',
        rule: 'review',
        reason: 'needs: review',
        policyVersion: '2',
        action: 'scale up',
      },
      { decision: 'deny', rule: 'undecided', reason: '', policyVersion: '2', action: 'wipeout' },
      {
        decision: 'deny',
        rule: 'default',
        reason: "no rule matched, using default 'deny'",
        policyVersion: '2',
        action: 'read',
      },
    ],
  );
});
