/*
 * Checks when an alert goes out, stays quiet or counts as failed, using a clock that the tests set
 * by hand and channels that they push in. Each test starts from its own service, whose log lines
 * are collected in an array. The short history limit of two lets one test also see old lines drop
 * out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Alert, AlertChannel } from '@tovrel/shared/operations/alerts.ts';
import { AlertService } from './AlertService.ts';

const DISK: Alert = { fingerprint: 'disk:web(1', title: 'Disk', severity: 'warning', source: 'test', at: 1 };

function setUp() {
  const clock = { now: 0 };
  const channels: AlertChannel[] = [];
  const lines: string[] = [];
  const alerts = new AlertService({
    channels,
    now: () => clock.now,
    historyLimit: 2,
    onLog: (line) => lines.push(line),
  });
  // Reduces the result to one word: the reason for not sending, or "sent".
  const fire = async (changes?: Partial<Alert>) =>
    (await alerts.fire({ ...DISK, ...changes })).reason ?? 'sent';
  return { clock, channels, lines, alerts, fire };
}

test('repeats stay quiet for five minutes from the end of the routing', async () => {
  const { clock, channels, alerts, fire } = setUp();
  channels.push({
    name: 'slow',
    async send() {
      // Sending takes a second of the fake clock, so the first alert goes out at 0 but its quiet
      // time counts from 1000.
      clock.now += 1000;
      return 'ok';
    },
  });
  assert.equal(await fire(), 'sent');
  // 299,999 ms after 1000, one short of the limit; the higher severity does not break the quiet.
  clock.now = 300_999;
  assert.equal(await fire({ severity: 'critical' }), 'deduped');
  clock.now++;
  assert.equal(await fire({ title: 'Later', severity: 'critical' }), 'sent');
  await fire({ fingerprint: 'other', title: 'Other' });
  // The line of the first routing has dropped out. The group keeps its first title, "Disk" and not
  // "Later", and its count of 3 includes the repeat that was not sent.
  assert.deepEqual(alerts.history(), [
    '1970-01-01T00:05:03.000Z warning Other (x1)',
    '1970-01-01T00:05:02.000Z critical Disk (x3)',
  ]);
  clock.now = 900_000;
  assert.deepEqual([alerts.ack('other'), alerts.ack('none')], [true, false]);
  assert.equal(await fire({ fingerprint: 'other' }), 'deduped');
  // The clock was wrong and is set back.
  clock.now = 0;
  // The clock is now 900,000 ms before the acknowledgement; the distance counts without its sign,
  // so the alert goes out.
  assert.equal(await fire({ fingerprint: 'other' }), 'sent');
});

test('an alert that no channel took is not sent, and its repeat is tried again', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const { channels, lines, fire } = setUp();
  // With no channel to fail, the routing counts as sent.
  assert.equal(await fire({ fingerprint: 'nobody listens' }), 'sent');
  channels.push(
    { name: 'mail', send: () => Promise.reject(new Error('refused')) },
    { name: 'pager', minSeverity: 'critical', send: async () => 'ok' },
  );
  // The warning reaches mail alone, which refuses, and starts no quiet time. The critical repeat
  // is therefore tried at once and taken by the pager, after which the group is quiet.
  assert.deepEqual(
    [await fire(), await fire({ severity: 'critical' }), await fire()],
    ['failed', 'sent', 'deduped'],
  );
  // The line left out is mail's refusal of the first attempt.
  assert.deepEqual(lines.slice(1), [
    '[alert] channel mail failed: refused',
    '[alert] routed "Disk" -> pager',
  ]);
  // A service with `onLog` reports there and leaves the console alone; the one below has none and
  // warns.
  assert.equal(warn.mock.callCount(), 0);

  await new AlertService({ channels }).fire(DISK);
  assert.deepEqual(
    warn.mock.calls.map((call) => call.arguments),
    [['[alerts] "Disk" did not go out by mail: refused']],
  );
});

test('a silence matches as a text, if asked also as a pattern, and only until its end', async () => {
  // "web(1" is no valid pattern but still matches as a text; "db(" is neither valid nor contained,
  // so it silences nothing.
  const cases: [matcher: string, regex: boolean, outcome: string][] = [
    ['web', false, 'silenced'],
    ['^disk:.e', false, 'sent'],
    ['^disk:.e', true, 'silenced'],
    ['web(1', true, 'silenced'],
    ['db(', true, 'sent'],
  ];
  for (const [matcher, regex, outcome] of cases) {
    const { clock, alerts, fire } = setUp();
    alerts.silence(matcher, 10, { regex });
    assert.equal(await fire(), outcome, matcher);
    clock.now = 10;
    // The silence ends at 10 itself. An alert that was sent at 0 is now a repeat, while a silenced
    // one never started a quiet time and goes out.
    assert.equal(await fire(), outcome === 'sent' ? 'deduped' : 'sent');
    assert.equal(alerts.groups_()[0]?.silenced, false);
  }
});

test('a channel that hangs holds up no other', async () => {
  const { channels, fire } = setUp();
  // The first channel finishes once the second has sent, so sending one after the other would
  // never end.
  const second = Promise.withResolvers<string>();
  channels.push(
    { name: 'hangs until the next has sent', send: () => second.promise },
    {
      name: 'next',
      async send() {
        second.resolve('ok');
        return 'ok';
      },
    },
  );
  assert.equal(await fire(), 'sent');
});
