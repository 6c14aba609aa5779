/*
 * Drives the monitor over a simulated machine with a mocked clock, so that intervals, rates and
 * failures come out exactly. `create` wires the machine, the monitor and a collecting publisher
 * together; its `after` moves the clock, lets the running sample settle and hands back what was
 * published since the last call. `askedThrough` records the tab behind each command, which shows
 * how many commands were sent and through which tab. The last two tests build their own machines
 * to control the answers to the platform question.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ResourceMonitorSnapshot } from '@tovrel/shared/terminals/resourceMonitor.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { MonitoredMachine, sectionsOutput } from '@tovrel/testing/observability/MonitoredMachine.ts';
import { ResourceMonitorService } from './ResourceMonitorService.ts';

const SYSTEM_INFO = { os: 'debian', release: '', arch: '', hostname: 'db1', isRemote: true };
const LINUX = { systemInfo: { ...SYSTEM_INFO, platform: 'linux' } };

/** A monitor whose clock the test moves, over one machine that counts 1000 received bytes a second. */
function create(t: TestContext, commandMs = 0) {
  // `setImmediate` stays real, so `nextTurn` still yields to the event loop while intervals and
  // dates stand still.
  t.mock.timers.enable({ apis: ['setInterval', 'Date'], now: 1_700_000_000_000 });
  const askedThrough: string[] = [];
  const machine = new MonitoredMachine(async (terminalId) => {
    askedThrough.push(terminalId);
    // A null answer is a failed command; the snapshot then carries an error instead of figures.
    if (machine.getTerminalById(terminalId)?.runtimeState !== 'ready') return null;
    // The received bytes are the clock in milliseconds: 2000 ms later the counter is 2000 higher,
    // which is 1000 bytes a second at any interval. It is read before the clock moves on, so it
    // belongs to the start of the command.
    const network = `\n\neth0: ${Date.now()} 0 0 0 0 0 0 0 0 0`;
    // Moving the clock inside the command makes it last. Interval ticks that fall into this time
    // find a sample in flight and are skipped.
    t.mock.timers.tick(commandMs);
    return sectionsOutput({ network: `Inter-${network}` });
  });
  const monitor = new ResourceMonitorService(machine);
  t.after(() => monitor.stopAll());

  let published: ResourceMonitorSnapshot[] = [];
  monitor.setPublisher((_channel, snapshot) => published.push(snapshot));
  /** Answers what has been published since the last call, after `ms` more. */
  const after = async (ms: number) => {
    t.mock.timers.tick(ms);
    // Publishing happens some promise steps after the tick; an immediate runs only when those have
    // been worked off.
    await nextTurn();
    const news = published;
    published = [];
    return news;
  };
  return { machine, monitor, askedThrough, after };
}

const receivers = (snapshots: ResourceMonitorSnapshot[]) => snapshots.map(({ terminalId }) => terminalId);

test('tabs of one machine share its samples until each has been stopped by all who asked', async (t) => {
  const { machine, monitor, askedThrough, after } = create(t);
  for (const id of ['a', 'b']) machine.openTab(id, LINUX);
  monitor.start('a', 'window:1', 1000);
  assert.deepEqual(receivers(await after(0)), ['a']);
  // The blanks are trimmed, and the 500 ms have no effect because the running session keeps its
  // 1000 ms. Joining takes no sample of its own either: nothing arrives until the next tick.
  monitor.start(' b ', 'window:1', 500);
  monitor.start('b', 'window:2');
  assert.deepEqual(receivers(await after(999)), []);
  assert.deepEqual(receivers(await after(1)), ['a', 'b']);
  assert.deepEqual(askedThrough, ['a', 'a']);

  // `window:3` never asked for the tab, so its stop changes nothing. After `window:1` has left,
  // `window:2` still holds the tab.
  monitor.stop('b', 'window:3');
  monitor.stop('b', 'window:1');
  assert.deepEqual(receivers(await after(1000)), ['a', 'b']);
  monitor.stop('b', 'window:2');
  assert.deepEqual([monitor.isMonitoring('a'), monitor.isMonitoring('b')], [true, false]);
  assert.deepEqual(receivers(await after(1000)), ['a']);
  monitor.stop('a', 'window:1');
  assert.equal(monitor.getSessionForTerminal('a'), undefined);
  assert.deepEqual(receivers(await after(60_000)), []);
});

test('samples go on through another tab when theirs is closed, with the same counters', async (t) => {
  const { machine, monitor, askedThrough, after } = create(t);
  for (const id of ['a', 'b']) machine.openTab(id, LINUX);
  monitor.start('a');
  monitor.start('b');
  await after(0);
  machine.closeTab('a');
  const samples = await after(2000);
  assert.deepEqual(askedThrough, ['a', 'b']);
  // The counters belong to the session and not to the tab, so the first sample through `b` already
  // has a rate.
  assert.deepEqual(
    samples.map(({ terminalId, network }) => [terminalId, network?.[0]?.rxBytesPerSec]),
    [
      ['a', 1000],
      ['b', 1000],
    ],
  );

  machine.closeTab('b');
  // Computed before the clock moves, because a snapshot bears the time at which its sample began.
  const timestamp = Date.now() + 2000;
  assert.deepEqual(await after(2000), [
    { timestamp, terminalId: 'a', error: 'Terminal not found' },
    { timestamp, terminalId: 'b', error: 'Terminal not found' },
  ]);
  const tab = machine.openTab('a', { ...LINUX, runtimeState: 'initializing' });
  assert.equal((await after(2000))[0]!.error, 'Failed to execute Linux monitor command');
  tab.runtimeState = 'ready';
  // Failed samples leave the earlier counters and their time alone. The last success was 6 seconds
  // ago, so 6000 bytes give 1000 a second; had a failure moved the time on, the rate would be too
  // high.
  assert.equal((await after(2000))[0]!.network?.[0]?.rxBytesPerSec, 1000);
});

test('a machine that answers slowly is asked less often, and its rates stay true', async (t) => {
  const { machine, monitor, askedThrough, after } = create(t, 1500);
  machine.openTab('a', LINUX);
  monitor.start('a', undefined, 1000);
  await after(0);
  // Each command takes 1500 ms, so every other tick is skipped and samples begin at 0, 2000, 4000
  // and 6000 ms. Dividing by the interval instead of the time passed would give 2000 bytes a
  // second.
  for (let sample = 0; sample < 3; sample++) {
    const [snapshot] = await after(500);
    assert.equal(snapshot?.network?.[0]?.rxBytesPerSec, 1000);
  }
  assert.equal(askedThrough.length, 4);
});

test('every publisher receives each sample once, also behind one that fails', async (t) => {
  const { machine, monitor, after } = create(t);
  machine.openTab('a', LINUX);
  const received: string[] = [];
  const first = monitor.publisher!;
  const fails = () => {
    throw new Error('no room');
  };
  const last = (channel: string) => received.push(channel);
  // `first` and the second `last` are registered again without effect, since the publishers form a
  // set. `fails` stands before `last` to show that its error does not end the round.
  for (const publisher of [first, fails, last, last]) monitor.setPublisher(publisher);
  assert.equal(monitor.publisher, first);
  monitor.start('a');
  assert.equal((await after(0)).length, 1);
  assert.deepEqual(received, ['monitor:snapshot']);
});

test('keeps the interval within bounds', (t) => {
  const { machine, monitor } = create(t);
  for (const [asked, kept] of [
    [undefined, 2000],
    [Number.NaN, 2000],
    [100, 500],
    [3500, 3500],
    [60_000, 30_000],
  ]) {
    machine.openTab('a', LINUX);
    monitor.start('a', 'window:1', asked);
    assert.equal(monitor.getSessionForTerminal('a')?.intervalMs, kept);
    // Without this stop the session would live on and keep its first interval for the rows that
    // follow.
    monitor.stop('a', 'window:1');
  }
});

test('a machine that is none of the known ones is asked what it is until it has answered, and never again', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  // Null is no answer, so the question must be put again. The second answer names no known
  // platform and must settle the matter: a further question meets an empty list and fails the
  // assertion.
  const answers = [null, { stdout: "% Invalid input detected at '^' marker.", stderr: '' }];
  const machine = new MonitoredMachine(async () => {
    assert.ok(answers.length > 0, 'It has been asked again.');
    return answers.shift() ?? null;
  });
  machine.openTab('a');
  const monitor = new ResourceMonitorService(machine);
  t.after(() => monitor.stopAll());
  const errors: unknown[] = [];
  monitor.setPublisher((_channel, { error }) => errors.push(error));
  monitor.start('a', 'window:1', 1000);
  for (let sample = 0; sample < 4; sample++) {
    await nextTurn();
    t.mock.timers.tick(1000);
  }
  assert.deepEqual([...new Set(errors)], ['Unsupported monitor platform']);
  assert.deepEqual(answers, []);
});

test('finds out which platform a tab stands on', async () => {
  const platform = (name: string) => ({ systemInfo: { ...SYSTEM_INFO, platform: name } });
  const banner = 'Microsoft Windows [Version 10.0.19045.1]';
  // `detected` is what the `uname -s` command prints; with null it goes unanswered, and the tab's
  // record or a default has to decide. The mere words `cmd.exe` in an error do not make a machine
  // Windows, whereas the version banner outweighs a line saying `Linux`.
  const cases: [tab: Partial<TerminalRecord>, detected: string | null, platform: string][] = [
    [{ type: 'local' }, null, process.platform === 'win32' ? 'windows' : process.platform],
    [platform('darwin'), null, 'darwin'],
    [{ systemInfo: { ...SYSTEM_INFO, platform: '' } }, null, 'linux'],
    [{ ...platform('unix'), remoteOs: 'windows' }, null, 'windows'],
    [platform('unix'), 'Linux\nsh: cmd.exe: not found', 'linux'],
    [platform('unix'), `Linux\n${banner}`, 'windows'],
    [platform('unix'), 'Darwin\nmacOS', 'darwin'],
    [platform('unix'), 'FreeBSD', 'unknown'],
    [{ type: 'serial' }, null, 'unknown'],
  ];
  for (const [tab, detected, expected] of cases) {
    const machine = new MonitoredMachine(async (_terminalId, command) =>
      command.startsWith('uname -s') && detected !== null ? { stdout: detected, stderr: '' } : null,
    );
    machine.openTab('a', tab);
    const { system, error } = await new ResourceMonitorService(machine).collectSnapshot('a');
    assert.equal(system?.platform, expected);
    // Known platforms also get no answer to their sampling commands here, but that must not be
    // reported as an unsupported platform.
    assert.equal(error === 'Unsupported monitor platform', expected === 'unknown');
  }
});
