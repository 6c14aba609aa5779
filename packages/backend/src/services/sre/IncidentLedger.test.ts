/*
 * Drives the ledger with a clock that the test moves by hand, so the timestamps in the postmortem
 * can be written out in full. The first test takes one incident from detection to resolution; the
 * second shows which incidents make room once the history limit is passed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { IncidentLedger } from './IncidentLedger.ts';

const DB_DOWN = { title: 'db down', source: 'watchdog' };

test('an incident gathers its story until it is resolved, and tells it as a postmortem', () => {
  let now = 1000;
  const ledger = new IncidentLedger({ now: () => now });
  const { id } = ledger.create(DB_DOWN).incident;
  assert.match(ledger.postmortem(id)!, /\n## Root cause\nNot yet determined\.\n/);
  // The clock now stands at 91,400 ms, printed as 00:01:31.400, and the 90.4 seconds since the
  // opening are shown as 90s.
  now += 90_400;
  assert.deepEqual([ledger.mitigate(id, 'ann'), ledger.mitigate(id)], [true, false]);
  // A mitigated incident still takes in repeats, since only a resolved one lets the same detection
  // open anew.
  assert.equal(ledger.create(DB_DOWN).isNew, false);
  assert.equal(ledger.create({ ...DB_DOWN, source: 'ann' }).isNew, true);
  ledger.setRca(id, 'full disk');
  ledger.linkRunbook(id, 'pb-1');
  assert.deepEqual([ledger.resolve(id), ledger.resolve(id), ledger.resolve('none')], [true, false, false]);
  assert.equal(ledger.create(DB_DOWN).isNew, true);
  assert.equal(ledger.list({ status: 'open' }).length, 2);
  const later = '1970-01-01T00:01:31.400Z';
  assert.equal(
    ledger.postmortem(id),
    `# Postmortem: db down
**Severity:** sev3  **Status:** resolved  **Source:** watchdog
**Affected:** —
**Opened:** 1970-01-01T00:00:01.000Z
**Mitigated:** ${later} (after 90s)
**Resolved:** ${later} (after 90s)
## Root cause
full disk
## Timeline
- 1970-01-01T00:00:01.000Z [detected] db down
- ${later} [mitigated] incident mitigated (ann)
- ${later} [detected] repeat detection
- ${later} [rca] full disk
- ${later} [action] linked runbook pb-1
- ${later} [resolved] incident resolved
## Runbook
Linked playbook: pb-1`,
  );
});

test('an unresolved oldest incident stops the trimming', () => {
  const ledger = new IncidentLedger({ historyLimit: 2 });
  const open = (title: string) => ledger.create({ title, source: 'test' }).incident.id;
  const first = open('a');
  ledger.resolve(open('b'));
  open('c');
  // The limit is 2, but the open a stands first and keeps the resolved b behind it.
  assert.equal(ledger.list().length, 3);
  ledger.resolve(first);
  // With d there are four: a and b are dropped, and the loop stops at c because the limit is met.
  open('d');
  assert.deepEqual(
    ledger.list().map(({ title }) => title),
    ['c', 'd'],
  );
});
