/*
 * Drives a terminal service through scripted local and SSH backends and checks what it stores,
 * publishes and passes on to its shells. Each test builds its own service with `create`, then
 * plays the shell by printing to or ending a backend's session, and reads the results from the
 * service, the collected events and the backend's records. The backends' `state` and `beforeSpawn`
 * decide how a connection or start goes, so they have to be set before the step they are meant to
 * influence. Steps that finish later are awaited with `until` or one more turn of the event loop,
 * while delays and pauses are driven with mocked timers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type {
  LocalConnectionConfig,
  SshConnectionConfig,
} from '@tovrel/shared/terminals/connectionConfigs.ts';
import {
  renewTerminalConfig,
  sshEntryToTerminalConfig,
} from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import type { RenderableTerminal, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { ScriptedBackend } from '@tovrel/testing/ScriptedBackend.ts';
import type { PersistedTerminal } from './collaborators.ts';
import { HeadlessScreen } from './output/HeadlessScreen.ts';
import type { TerminalServiceOptions } from './TerminalService.ts';

const local = (id: string, more: Partial<LocalConnectionConfig> = {}): LocalConnectionConfig => ({
  type: 'local',
  id,
  title: id,
  cols: 80,
  rows: 24,
  ...more,
});

/**
 * `more` is spread last, so a key passed as undefined also replaces its default. The restore test
 * relies on this to build a config without an `authMethod`.
 */
const ssh = (id: string, more: Partial<SshConnectionConfig> = {}): SshConnectionConfig => ({
  type: 'ssh',
  id,
  title: id,
  cols: 80,
  rows: 24,
  host: 'example.org',
  port: 22,
  username: 'ops',
  authMethod: 'password',
  ...more,
});

interface PublishedEvent {
  channel: string;
  /**
   * The fields of several kinds of event in one type. An event carries just some of them: an exit
   * has only `terminalId` and `code`, for example. The cast in `create` hides this, so check the
   * channel before reading a field.
   */
  data: { terminalId: string; data: string; offset: number; code: number; terminals: RenderableTerminal[] };
}

/** A service whose local and SSH tabs do what the test says. */
function create(options: Partial<TerminalServiceOptions> = {}) {
  const localBackend = new ScriptedBackend();
  const sshBackend = new ScriptedBackend();
  // `options` comes last, so a test that passed its own `backends` would replace the two scripted
  // ones.
  const service = createTerminalService({ backends: { local: localBackend, ssh: sshBackend }, ...options });
  const events: PublishedEvent[] = [];
  service.setRawEventPublisher((channel, data) => events.push({ channel, data } as PublishedEvent));
  // Joins the published output in the order of the events, without telling tabs apart, so it suits
  // tests with a single tab.
  const output = () =>
    events.flatMap(({ channel, data }) => (channel === 'terminal:data' ? [data.data] : [])).join('');
  return { service, localBackend, sshBackend, events, output };
}

/** Runs until the condition holds; the test's own time limit ends a wait in vain. */
async function until(condition: () => boolean): Promise<void> {
  while (!condition()) await sleep(5);
}

test('a tab whose start fails leaves nothing behind, not even its title', async () => {
  const { service, localBackend, events } = create();
  localBackend.beforeSpawn = () => Promise.reject(new Error('no more terminals'));
  await assert.rejects(service.createTerminal(local('a', { title: 'Shell' })), /no more terminals/);
  // Not even a tab list may have been published for a tab that did not come to be.
  assert.deepEqual(events, []);

  localBackend.beforeSpawn = () => {};
  // Both are asked for before either start has finished, so the numbering has to work for tabs
  // that are still starting. Had the failed tab kept its title, 'b' would already be 'Shell (1)'.
  await Promise.all(['b', 'c'].map((id) => service.createTerminal(local(id, { title: 'Shell' }))));
  assert.deepEqual(
    service.getDisplayTerminals().map(({ title }) => title),
    ['Shell', 'Shell (1)'],
  );
  // `toString` is a name that every plain object inherits. A lookup that did not tell own keys
  // from inherited ones would find a function here and take it for a backend.
  await assert.rejects(
    service.createTerminal({ ...local('d'), type: 'toString' as 'local' }),
    /^Error: No backend found for connection type: toString$/,
  );
});

test('an id that is created twice has one session, with the later size', async () => {
  const { service, localBackend } = create();
  // The size arrives before the tab exists and has to be remembered. It beats the 80 columns of
  // the first config, so the session starts with 100.
  service.resize('a', 100, 30);
  const [first, second] = await Promise.all([
    service.createTerminal(local('a')),
    service.createTerminal(local('a', { cols: 90, title: 'Renamed' })),
  ]);
  assert.equal(first, second);
  assert.equal(localBackend.sessions.length, 1);
  assert.equal(localBackend.session.config.cols, 100);
  // The second call finds the tab there already and starts nothing. It applies its own size, 90
  // columns and the default 24 rows, to the one session, and its title as well.
  assert.deepEqual(localBackend.resized, ['90x24']);
  assert.equal(service.getTerminalConfig('a')?.title, 'Renamed');
});

test('a tab that connects anew gets what is typed into its group from the next command line on', async () => {
  const { service, localBackend, sshBackend } = create();
  // Too narrow for the greeting, which would stand between the texts on a busy machine.
  await service.createTerminal(local('a', { cols: 20 }));
  await service.createTerminal(ssh('s'));
  // Types each key into 'a' and passes it on to 's' as a broadcast from 'a'. The result has one
  // digit for each key: 1 if 's' took it, 0 if it did not. '11' means that both keys arrived.
  const type = (...keys: string[]) =>
    keys
      .map((key) => {
        service.write('a', key);
        return service.writeBroadcast(['s'], key, 'a').length;
      })
      .join('');
  // Waits until the text is on the screen of 'a', since the screen takes in output later than it
  // is printed. The next keys must not be typed before the prompt or program shows.
  const show = (text: string, shown: RegExp) => {
    localBackend.session.print(text);
    return until(() => shown.test(service.getRecentOutput('a')));
  };
  const connectAnew = async () => {
    await service.reconnectTerminal('s');
    sshBackend.session.print('$ ');
  };
  sshBackend.session.print('$ ');
  await show('hello\r\n$ ', /hello\n\$/);
  assert.equal(type('one two ', 'three'), '11');
  sshBackend.session.end(-1);
  assert.equal(type(' four'), '0');
  await connectAnew();
  // 's' is connected again, but 'a' is still in the line that began with 'one two three four'. The
  // new shell has not seen that beginning and would run `touch x` out of the tail, so it gets
  // neither key.
  assert.equal(type(' five; touch x', '\r'), '00');

  // The fresh prompt in 'a' begins a new line, and from here on 's' can follow it from its first
  // key.
  await show('\r\nfive\r\n$ ', /five\n\$/);
  assert.equal(type('less log', '\r'), '11');
  // The sequence `?1049h` switches 'a' to the alternate screen, as full-screen programs do. Keys
  // typed there are commands to the program and not part of a command line.
  await show('\x1b[?1049h\x1b[Hthe log\r\n:', /the log\n:/);
  sshBackend.session.end(-1);
  await connectAnew();
  assert.equal(type('G', 'q'), '00', 'the new shell would take it for a line');
  await show('\x1b[?1049l\r\nleft\r\n$ ', /left\n\$/);
  assert.equal(type('next', '\r'), '11');
});

test('a local shell that ends is followed by another one in the same tab', async () => {
  const { service, localBackend, events } = create();
  // Too narrow for the greeting, which would stand between the texts on a busy machine.
  await service.createTerminal(local('a', { cols: 20 }));
  // Kept in a variable because `localBackend.session` stands for the next shell once that has
  // started.
  const first = localBackend.session;
  first.print('before');
  first.end(0);
  // No shell is running at this moment. Both texts are held and reach the next shell as one write,
  // and the broadcast counts 'a' as reached while it leaves out the unknown id.
  service.write('a', 'typed between ');
  assert.deepEqual(service.writeBroadcast(['gone', 'a'], 'two shells'), ['a']);
  await until(() => localBackend.sessions.length === 2);
  await nextTurn();
  localBackend.session.print('after');
  // The ended shell speaks up and ends once more. Neither may touch the tab, which belongs to its
  // successor now: 'late' stays out of the buffer and no third shell starts.
  first.print('late');
  first.end(1);

  assert.equal(localBackend.sessions.length, 2);
  assert.equal(service.getBufferDelta('a', 0), 'beforeafter');
  assert.deepEqual(localBackend.written, ['typed between two shells']);
  assert.equal(
    events.some(({ channel }) => channel === 'terminal:exit'),
    false,
  );
});

test('a local shell that keeps ending right after its start is given up', async () => {
  const { service, localBackend, events } = create();
  await service.createTerminal(local('a'));
  // Ends shell after shell until the tab counts as exited. The state is read right after each end,
  // so giving up has to show at once; otherwise the loop would wait for a shell that does not
  // come.
  for (let started = 1; service.getTerminalById('a')?.runtimeState !== 'exited'; started++) {
    await until(() => localBackend.sessions.length === started);
    await nextTurn();
    localBackend.session.end(started);
  }
  // Each shell ends with its own number as the exit code, so the last code equals the number of
  // shells. The test thereby does not depend on how many starts are allowed.
  const lastExitCode = localBackend.sessions.length;
  assert.equal(service.getTerminalById('a')?.lastExitCode, lastExitCode);
  assert.deepEqual(events.findLast(({ channel }) => channel === 'terminal:exit')?.data, {
    terminalId: 'a',
    code: lastExitCode,
  });
});

test('a tab that is closed while its next shell starts leaves no shell behind', async () => {
  const { service, localBackend } = create();
  await service.createTerminal(local('a'));
  const first = localBackend.session;
  const start = Promise.withResolvers<void>();
  // Holds up the start of the second shell, so that the tab can be closed and opened again under
  // the same id while that start is still under way.
  localBackend.beforeSpawn = () => start.promise;
  first.end(0);
  service.kill('a');
  const reopened = service.createTerminal(local('a'));
  localBackend.beforeSpawn = () => {};
  start.resolve();
  await reopened;

  // The second session came from the start that was under way when the tab was closed, so it must
  // be killed once it arrives. The third belongs to the reopened tab and must live, although both
  // have the id 'a'.
  const [, orphan, current] = localBackend.sessions;
  assert.equal(orphan?.isKilled, true);
  assert.equal(current?.isKilled, false);
  // The very first shell reports its end again, which must not start another shell in the reopened
  // tab.
  first.end(0);
  assert.equal(localBackend.sessions.length, 3);
  assert.equal(service.getTerminalById('a')?.runtimeState, 'ready');
});

test('input for a connecting tab arrives in order once it is ready, or not at all', async () => {
  const { service, sshBackend } = create();
  sshBackend.state = 'initializing';
  await service.createTerminal(ssh('a'));
  service.write('a', 'rm -rf ');
  // Output alone does not release the held input; the backend must also report that it is ready.
  // Until then the text could end up in a login dialogue.
  sshBackend.session.print('Connecting...');
  service.write('a', '/tmp/x\n');
  assert.deepEqual(sshBackend.written, []);
  sshBackend.state = 'ready';
  sshBackend.session.print('$ ');
  service.write('a', 'ls\n');
  // The two pieces typed while connecting go out as one write and in order, ahead of `ls`. Line
  // feeds become carriage returns, which is what the Enter key sends.
  assert.deepEqual(sshBackend.written, ['rm -rf /tmp/x\r', 'ls\r']);

  sshBackend.state = 'initializing';
  await service.createTerminal(ssh('b'));
  // More than the service holds for a connecting tab. What follows has to be dropped too, because
  // the tail of a command would run as a command of its own. The count of writes therefore stays
  // at the 2 from tab 'a'.
  service.write('b', 'x'.repeat(300_000));
  service.write('b', 'the tail of a command\n');
  sshBackend.state = 'ready';
  sshBackend.session.print('$ ');
  assert.equal(sshBackend.written.length, 2);
});

test('a lost SSH tab is opened again under its id, with its output', async () => {
  const { service, sshBackend } = create();
  await service.createTerminal(ssh('a'));
  sshBackend.session.print('old');
  await assert.rejects(service.reconnectTerminal('a'), /^Error: Terminal a is not disconnected$/);
  sshBackend.session.end(-1);

  const lost = service.getTerminalById('a');
  assert.equal(lost?.runtimeState, 'exited');
  assert.equal(service.getTerminalRuntimeSnapshot('a')?.reconnectable, true);
  // The delay is taken out because only its range is known, while the other fields are compared
  // exactly.
  const { nextDelayMs = 0, ...scheduled } = lost?.reconnectState ?? {};
  assert.deepEqual(scheduled, { scheduled: true, attempt: 1, attempts: 0, gaveUp: false });
  assert.ok(nextDelayMs >= 800 && nextDelayMs <= 1200);

  sshBackend.beforeSpawn = () => Promise.reject(new Error('no client'));
  await assert.rejects(service.reconnectTerminal('a'), /no client/);
  // A failed attempt keeps the exit code of the lost connection. `lost` is the tab's live record,
  // so the checks below read its present state without fetching it again.
  assert.equal(lost?.lastExitCode, -1);
  sshBackend.beforeSpawn = () => {};
  await service.reconnectTerminal('a');
  assert.equal(lost?.runtimeState, 'initializing');
  assert.equal(lost?.reconnectState, undefined);
  // The first output of the ready backend turns the tab from 'initializing' to 'ready'. It is
  // added to the buffer of the earlier connection, which is why offset 0 gives 'oldnew'.
  sshBackend.session.print('new');
  assert.equal(service.getBufferDelta('a', 0), 'oldnew');
  assert.equal(lost?.runtimeState, 'ready');
  service.kill('a');
});

test('a tab is connected again as its saved connection stands now', async () => {
  const entry = { id: 'e', name: 'web', host: 'h', port: 22, username: 'u', authMethod: 'password' as const };
  const saved = { ssh: [{ ...entry, password: 'old' }], proxies: [], tunnels: [] };
  const { service, sshBackend } = create({ renewConfig: (config) => renewTerminalConfig(config, saved) });
  const { id } = await service.createTerminal(
    sshEntryToTerminalConfig(saved.ssh[0]!, { ...saved, title: 'web' }),
  );
  // First the password changes, then the entry is deleted. With nothing left to renew from, the
  // tab goes on with the config it had last, so 'new' appears twice. `saved` is changed in place
  // because `renewConfig` reads it at each call.
  for (const ssh of [[{ ...entry, password: 'new' }], []]) {
    saved.ssh = ssh;
    sshBackend.session.end(-1);
    await service.reconnectTerminal(id);
  }
  assert.deepEqual(
    sshBackend.sessions.map(({ config }) => 'password' in config && config.password),
    ['old', 'new', 'new'],
  );
  service.kill(id);
});

test('the greeting stands above a prompt that has not reached the screen yet', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { service, localBackend } = create();
  await service.createTerminal(local('a'));
  t.after(() => service.kill('a'));
  localBackend.session.print('vm$ ');
  t.mock.timers.tick(500);
  // The screen shows the prompt, and then what follows it.
  for (const _ of ['prompt', 'greeting']) await service.getScreen('a');
  // No dollar sign may stand between the greeting's line of underscores and the final prompt, and
  // nothing but blank space above it. So the prompt appears once, below the greeting.
  assert.match(service.getRecentOutput('a'), /^\s*_{5}[^$]*vm\$\s*$/);
});

test('a tab goes on at another machine only when it is asked to', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const entry = { id: 'e', name: 'web', port: 22, username: 'u', authMethod: 'password' as const };
  const saved = { ssh: [{ ...entry, host: 'staging' }], proxies: [], tunnels: [] };
  const { service, sshBackend } = create({ renewConfig: (config) => renewTerminalConfig(config, saved) });
  const { id } = await service.createTerminal(
    sshEntryToTerminalConfig(saved.ssh[0]!, { ...saved, title: 'web' }),
  );
  t.after(() => service.kill(id));
  sshBackend.session.print('$ ');
  saved.ssh = [{ ...entry, host: 'production' }];
  sshBackend.session.end(-1);
  // Longer than the first delay, which is at most 1200 ms, so the service connects again by
  // itself. It must stay with 'staging', although the saved entry names 'production' by now.
  t.mock.timers.tick(2000);
  // Only `setTimeout` is mocked, so a real turn of the event loop lets the promises behind the new
  // connection settle.
  await new Promise(setImmediate);
  sshBackend.session.end(-1);
  // Asked for by hand, so the saved entry is followed to its new host.
  await service.reconnectTerminal(id);
  assert.deepEqual(
    sshBackend.sessions.map(({ config }) => 'host' in config && config.host),
    ['staging', 'staging', 'production'],
  );
});

test('a refused login is tried again by itself only where it has worked before', async () => {
  const { service, sshBackend } = create();
  // Plays a login that the machine turns down, and returns what the service then plans for the
  // tab.
  const refuse = () => {
    sshBackend.state = 'failed';
    sshBackend.session.print('✘ All configured authentication methods failed');
    sshBackend.session.end(-1, 'refused');
    return service.getTerminalById('a')?.reconnectState;
  };
  await service.createTerminal(ssh('a'));
  assert.deepEqual(refuse(), { scheduled: false, attempt: 0, attempts: 0, nextDelayMs: 0, gaveUp: true });

  await service.reconnectTerminal('a');
  // This time the login succeeds and the connection is lost afterwards. The same refusal as before
  // is now taken as passing, and another attempt is scheduled.
  sshBackend.state = 'ready';
  sshBackend.session.print('$ ');
  sshBackend.session.end(-1);
  await service.reconnectTerminal('a');
  assert.equal(refuse()?.scheduled, true);
  service.kill('a');
});

test('a tab waits for its machine for as long as nobody answers, and says so once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { service, sshBackend } = create();
  t.after(() => service.kill('a'));
  await service.createTerminal(ssh('a'));
  sshBackend.session.print('work');
  sshBackend.session.end(-1);
  // Moves the clock far enough for the next attempt to fall due, however long the delays have
  // grown, and lets the new session start.
  const next = async () => {
    t.mock.timers.tick(100_000);
    await new Promise(setImmediate);
  };
  for (let attempt = 1; attempt <= 30; attempt++) {
    await next();
    // The first session plus one for each attempt: after attempt 30 there are 31, and the service
    // still has not given up.
    assert.equal(sshBackend.sessions.length, attempt + 1);
    sshBackend.session.print(' gone');
    sshBackend.session.end(-1, 'unreached');
  }
  // Each of the 30 attempts printed ' gone', yet the buffer holds it once. Repeating it would push
  // the earlier work out of the scrollback during a long outage.
  assert.equal(service.getBufferDelta('a', 0), 'work gone\r\n');
  await next();
  sshBackend.session.print(' connecting');
  sshBackend.session.print('\x1b[2J\x1b[H$ ');
  // ' connecting' was cleared from the screen before the prompt came, so it must not be found in
  // the buffer. The `s` flag lets the dots match across line breaks.
  assert.match(service.getBufferDelta('a', 0), /^work gone(?!.*connecting).*\$ $/s);

  sshBackend.session.end(0, 'over');
  await next();
  // One first session, 30 in vain and one that answered make 32. A connection that ended as 'over'
  // is not followed by another.
  assert.equal(sshBackend.sessions.length, 32);
});

test('a shell that takes the place of a lost one says so, unless somebody has asked for it', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { service, sshBackend } = create();
  t.after(() => service.kill('a'));
  await service.createTerminal(ssh('a'));
  // Plays a login that clears the screen twice, once while connecting and once when the shell is
  // ready. Returns what follows the last clearing, so a notice written any earlier, which the user
  // could not see, would be missing.
  const logIn = () => {
    sshBackend.state = 'initializing';
    sshBackend.session.print('\x1b[2J\x1b[HConnection established.\r\n');
    sshBackend.state = 'ready';
    sshBackend.session.print('\x1b[2J\x1b[H');
    sshBackend.session.print('$ ');
    return service.getBufferDelta('a', 0).split('\x1b[H').at(-1);
  };
  assert.equal(logIn(), '$ ');
  // A lost connection brings the notice, with escape sequences around it for its looks. An ending
  // with code 0 does not.
  const endings = [
    { code: -1, shown: /^\S+⚠ The connection was lost\. This is a new shell\.\S+\r\n\$ $/ },
    { code: 0, shown: /^\$ $/ },
  ];
  for (const { code, shown } of endings) {
    sshBackend.session.end(code);
    t.mock.timers.tick(100_000);
    await new Promise(setImmediate);
    assert.match(logIn()!, shown);
  }
  sshBackend.session.end(-1);
  await service.reconnectTerminal('a');
  assert.equal(logIn(), '$ ');
});

test('a line that a lost connection has cut does not go on in the next shell', async (t) => {
  // Only the clock is mocked: `tick` decides how much time has passed between two inputs, while
  // timers keep running as usual.
  t.mock.timers.enable({ apis: ['Date'] });
  const { service, sshBackend } = create();
  await service.createTerminal(ssh('a'));
  t.after(() => service.kill('a'));
  sshBackend.session.print('$ ');
  service.write('a', 'cd /srv/old ');
  sshBackend.session.end(-1);
  service.write('a', '&& ');
  await service.reconnectTerminal('a');
  service.write('a', 'rm -rf ');
  sshBackend.session.print('$ ');
  service.write('a', '*\n');
  service.write('a', 'ls\n');
  // Everything up to the next Enter belongs to the cut line `cd /srv/old && rm -rf *`. A new shell
  // starts in another directory, and there `rm -rf *` would delete the wrong files. Only the `ls`
  // after it gets through.
  assert.deepEqual(sshBackend.written.splice(0), ['cd /srv/old ', 'ls\r']);

  // Three cases after which the next line counts as new: a pause of a second since the last key,
  // an Enter that ended the line, and a focus report, which the terminal sends and nobody typed.
  for (const [lost, pauseMs] of [
    ['hello?', 1000],
    ['ls\n', 0],
    ['\x1b[I', 0],
  ] as const) {
    sshBackend.session.end(-1);
    service.write('a', lost);
    await service.reconnectTerminal('a');
    t.mock.timers.tick(pauseMs);
    service.write('a', 'pwd\n');
    sshBackend.session.print('$ ');
    // `splice(0)` empties the record while reading it, so each case is compared with its own
    // writes only.
    assert.deepEqual(sshBackend.written.splice(0), ['pwd\r'], `after ${JSON.stringify(lost)}`);
  }
});

test('a new connection leaves the last text in the scrollback, and no dead program on the screen', async () => {
  const { service, sshBackend } = create();
  await service.createTerminal(ssh('a'));
  const shows = (text: string) => until(() => service.getRecentOutput('a').includes(text));
  // The connection is lost while a program has the alternate screen and mouse reports switched on,
  // so nothing will switch them off. The next connection has to start from a normal screen.
  sshBackend.session.print('last words\r\n\x1b[?1049h\x1b[?1000hvim');
  await shows('vim');
  sshBackend.session.end(-1);
  await service.reconnectTerminal('a');
  sshBackend.session.print('\x1b[2J\x1b[H');
  sshBackend.session.print('connected');
  await shows('connected');
  // The clearing sent by the new connection must not take 'last words' with it, and 'vim' has to
  // go with its screen.
  assert.equal(service.getRecentOutput('a', 100).trimEnd(), 'last words\nconnected');
  sshBackend.session.end(-1);
  await service.reconnectTerminal('a');
  // This time no clearing comes first, and the new text must still begin on a line of its own.
  sshBackend.session.print('again');
  await shows('again');
  assert.equal(service.getRecentOutput('a', 100).trimEnd(), 'last words\nconnected\nagain');
  service.kill('a');
});

test('the tab list is saved after changes, but never while it is being restored', async () => {
  // One tab that can be restored, one of an unknown type, and one that names a key file but lacks
  // its `authMethod`, which the service has to work out.
  const stored: PersistedTerminal[] = [
    { id: 'a', config: local('a') },
    { id: 'b', config: { ...local('b'), type: 'telnet' as 'local' } },
    { id: 'c', config: ssh('c', { authMethod: undefined, privateKeyPath: '~/.ssh/id' } as object) },
  ];
  const saved: PersistedTerminal[][] = [];
  const { service, localBackend, sshBackend } = create({
    terminalStateStore: { load: () => stored, save: (terminals) => saved.push(terminals) },
  });
  // Nothing has been restored yet. Saving now would overwrite the stored tabs with an empty list.
  service.flushPersistedState();
  sshBackend.beforeSpawn = async () => {
    await sleep(200);
    // Tab 'a' may be there already while 'c' is still starting, and a list saved now could lose
    // 'c'.
    service.flushPersistedState();
    assert.deepEqual(saved, []);
  };
  assert.deepEqual(await service.restorePersistedTerminals(), {
    restored: ['a', 'c'],
    failed: [{ id: 'b', reason: 'No backend found for connection type: telnet' }],
  });
  assert.deepEqual(
    saved.map((terminals) => terminals.map(({ id }) => id)),
    [['a', 'c']],
  );

  // Opens the same tab with no `authMethod` again, which must not undo the one that was worked
  // out.
  await service.createTerminal(ssh('c', { authMethod: undefined } as object));
  localBackend.cwd = '/srv';
  service.setTitle('a', ' Renamed ');
  await until(() => saved.length === 2);
  assert.deepEqual(saved[1]?.[0]?.config, local('a', { title: 'Renamed', cwd: '/srv' }));
  // Takes the second tab, 'c', out of each saved list. Both the save after the restore and the one
  // after the changes must carry the key login.
  for (const [, config] of saved.map((terminals) => terminals.map((terminal) => terminal.config))) {
    assert.equal(config?.type === 'ssh' && config.authMethod, 'privateKey');
  }
  service.kill('a');
  service.kill('c');
});

test('restored tabs beyond the first shells are listed at once and started in turn, or when typed into', async () => {
  const ids = ['first', 'closed', 'broken', 'waiting', 'shown', 'typed'];
  const { service, localBackend } = create({
    terminalStateStore: { load: () => ids.map((id) => ({ id, config: local(id) })), save() {} },
  });
  const started: string[] = [];
  // Bound to the backend because the method is replaced just below and then called from the
  // replacement.
  const spawn = localBackend.spawn.bind(localBackend);
  localBackend.spawn = async (config) => {
    started.push(config.id);
    if (config.id === 'broken') throw new Error('No more terminals.');
    return spawn(config);
  };
  const written: string[] = [];
  localBackend.write = (_ptyId, data) => void written.push(data);
  const states = () => service.getDisplayTerminals().map(({ runtimeState }) => runtimeState);

  // All tabs count as restored, even 'broken', whose start has not been tried yet. Only the first
  // shell is awaited.
  assert.deepEqual((await service.restorePersistedTerminals({ shellsAtOnce: 1 })).restored, ids);
  assert.deepEqual(states(), ['ready', ...Array(5).fill('initializing')]);
  service.kill('closed');
  service.write('typed', 'uptime');
  service.startWaitingTerminals(['shown']);
  await until(() => !states().includes('initializing'));
  // 'typed' comes first because of its input and 'shown' next because it was asked for; the others
  // follow in their listed order. 'closed' is never started, and the failure of 'broken' does not
  // keep 'waiting' from its turn.
  assert.deepEqual(started, ['first', 'typed', 'shown', 'broken', 'waiting']);
  // The states follow the order of the tabs, not that of their starts, so the one 'exited' is
  // 'broken'.
  assert.deepEqual(states(), ['ready', 'exited', 'ready', 'ready', 'ready']);
  assert.deepEqual(written, ['uptime']);
  for (const id of ids) service.kill(id);
});

test('a machine is asked about itself once at a time, with a pause after no answer', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { service, localBackend, events } = create();
  const answers = [1, 2].map(() => Promise.withResolvers<TerminalSystemInfo | undefined>());
  let questions = 0;
  // There are two answers only, so a third question would throw here.
  localBackend.getSystemInfo = () => answers[questions++]!.promise;
  await service.createTerminal(local('a'));
  // Three pieces of output while the first answer is pending must lead to one question, not three.
  for (const chunk of 'abc') localBackend.session.print(chunk);
  answers[0]?.resolve(undefined);
  await nextTurn();
  localBackend.session.print('d');
  assert.equal(questions, 1);
  // The pause runs out and the question is asked again without any new output. Once it is
  // answered, 'e' asks nothing more.
  t.mock.timers.tick(10_000);
  assert.equal(questions, 2);
  const info = { os: 'linux', platform: 'linux', release: '6', arch: 'x64', hostname: 'h', isRemote: false };
  answers[1]?.resolve(info);
  await nextTurn();
  localBackend.session.print('e');
  assert.equal(questions, 2);
  assert.deepEqual(
    events.findLast(({ channel }) => channel === 'terminal:tabs')?.data.terminals[0]?.systemInfo,
    info,
  );
});

test('clients see the output without markers, with offsets that add up', async () => {
  const { service, localBackend, events, output } = create();
  await service.createTerminal(local('a'));
  const { print } = localBackend.session;
  // The second marker is cut in the middle, so its beginning has to be held back until the rest
  // arrives.
  print('__KORVASH_READY__one\r\n\x1b]1337;korvash_pre');
  print('cmd;ec=0\x07two_');
  // The last underscore is missing for now because a marker begins with one. When nothing follows,
  // it is published after a while, which the next line waits for.
  assert.equal(output(), 'one\r\ntwo');
  await until(() => output().endsWith('_'));
  print('x'.repeat(250_000));

  let offset = 0;
  for (const { channel, data } of events) {
    if (channel !== 'terminal:data') continue;
    offset += data.data.length;
    // An event's offset is the position after its text, counted in the characters that clients
    // receive. Markers do not count: 'one' and its line break end at 5.
    assert.equal(data.offset, offset);
  }
  assert.equal(service.getCurrentOffset('a'), offset);
  // An offset that is no number gives all that is kept, the last 200,000 characters. A fraction is
  // rounded down, so 2.5 before the end gives three characters.
  assert.equal(service.getBufferDelta('a', Number.NaN).length, 200_000);
  assert.equal(service.getBufferDelta('a', offset - 2.5), 'xxx');
  assert.equal(service.getBufferDelta('a', offset), '');
});

test('a screen is followed by exactly the output that it does not show', async () => {
  const { service, localBackend, output } = create();
  await service.createTerminal(local('a'));
  assert.equal(await service.getScreen('a'), null);
  const { print } = localBackend.session;
  const lines = (from: number, to: number) =>
    Array.from({ length: to - from }, (_, index) => `line ${from + index}\r\n`).join('');
  print(`__KORVASH_READY__${lines(0, 6000)}\x1b[31`);
  // The screens are asked for without waiting, so that output keeps arriving while they are drawn.
  // Each one's offset must still match exactly what it shows.
  const screens = [service.getScreen('a')];
  // The cuts fall inside a colour sequence, inside text that looks like a marker until the 'x',
  // and inside a real marker. A screen taken at such a point must neither lose nor repeat the
  // unfinished part.
  for (const chunk of ['mred_', '_KOR', 'x\x1b]1337;korvash_pre', 'cmd;ec=0\x07', lines(6000, 12_000)]) {
    print(chunk);
    screens.push(service.getScreen('a'));
  }

  // Draws the texts on a fresh screen. Writes are taken in later, so `afterWrites` has to be
  // awaited before drawing.
  const show = async (...texts: string[]) => {
    const screen = new HeadlessScreen({ cols: 80, rows: 24 }, () => {});
    for (const text of texts) screen.write(text);
    await new Promise<void>((resolve) => screen.afterWrites(resolve));
    return screen.draw();
  };
  const all = output();
  const expected = await show(all);
  for (const screen of await Promise.all(screens)) {
    const { data, offset } = screen!;
    // A client that shows the screen and then the output from its offset on must end up with the
    // same picture as one that has seen everything.
    assert.deepEqual(await show(data, all.slice(offset)), expected);
  }
});

test('output whose beginning is lost comes with the modes that it begins in', async () => {
  const { service, localBackend } = create();
  await service.createTerminal(local('a'));
  const { print } = localBackend.session;
  const missedModes = () => service.getMissedModes('a', 0, service.getBufferDelta('a', 0));
  const more = 'x'.repeat(200_000);
  print('__KORVASH_READY__\x1b[?1049h\x1b[?1;1002;1006;2004h\x1b[?25l');
  // The buffer still holds the sequences themselves, so a client that reads it from the start
  // misses nothing.
  assert.equal(missedModes(), '');
  print(more);
  // Another 200,000 characters have pushed the sequences out of the buffer. The alternate screen
  // comes first, because the kept output has to be drawn there.
  await until(() => /^\x1b\[\?47h.*\x1b\[\?1;2004;1006;1002h$/.test(missedModes()));
  print('\x1b[?1002;1006l\x1b[?25h\x1b[?1049l');
  // The switch back to the normal screen lies at the end of the kept output, whose beginning still
  // belongs to the alternate one, so `?47h` stays. The mouse modes 1002 and 1006 are no longer
  // switched on.
  await until(() => /^\x1b\[\?47h.*\x1b\[\?1;2004;25h$/.test(missedModes()));
  print(more);
  await until(() => /^\x1b\[\?47l/.test(missedModes()));
  assert.equal(service.getMissedModes('a', service.getCurrentOffset('a'), ''), '');
});

test('a flood is held back at its source until the screen has caught up', async () => {
  const { service, localBackend } = create();
  await service.createTerminal(local('a'));
  const line = `${'x'.repeat(70)}\r\n`;
  // Prints without giving the screen a turn, so its backlog grows until the source is told to
  // pause. The limit makes the test fail instead of filling the memory if that does not happen.
  for (let printed = 0; localBackend.pauses.length === 0; printed += line.length) {
    assert.ok(printed < 8_000_000);
    localBackend.session.print(line);
  }
  await until(() => localBackend.pauses.length === 2);
  assert.deepEqual(localBackend.pauses, [true, false]);
});

test("a tab's log and recording hold all of its output, and the log ends with its session", async () => {
  const { service, sshBackend } = create();
  const calls: string[] = [];
  service.setSessionLogger({
    start: (id, { title, type }) => calls.push(`start ${id} ${title} ${type}`),
    write: (_id, text) => calls.push(`write ${text}`),
    stop: () => calls.push('stop'),
  });
  service.setSessionRecorder({
    start: () => 'recording',
    stop: () => {},
    out: (id, text) => {
      calls.push(`${id} ${text}`);
      // A recorder that fails must not keep the same text from the log, so each piece has to
      // appear under both.
      throw new Error('The recording is full.');
    },
    resize: (id, cols, rows) => calls.push(`${id} ${cols}x${rows}`),
  });
  await service.createTerminal(ssh('a'));
  assert.throws(() => service.startRecording('its name'), /not found/);
  service.startRecording('a');
  sshBackend.session.print('one');
  service.resize('a', 100, 40);
  // The same size again is no change and must not be recorded twice.
  service.resize('a', 100, 40);
  sshBackend.session.print('last words');
  sshBackend.session.end(0);
  // The log starts with the first output and not with the tab. The recording goes by the id that
  // its `start` returned, and the last words are written before the log stops.
  assert.deepEqual(calls, [
    'recording one',
    'start a a ssh',
    'write one',
    'recording 100x40',
    'recording last words',
    'write last words',
    'stop',
  ]);
  service.kill('a');
});

test('tabs count as one machine only when they lead to the same one', async () => {
  const { service } = create();
  const jumpHost = { host: 'gate', port: 22, username: 'ops', authMethod: 'password' } as const;
  // Config, then the expected identity for files and monitoring, then the one for transfers. The
  // latter leaves out the user, and a loopback host counts as the local machine. Behind a jump
  // host, `localhost` is a different machine and must not be taken for this one.
  const cases: [SshConnectionConfig, string, string][] = [
    [ssh('1', { host: ' Example.org ' }), 'ssh://ops@example.org:22', 'ssh://example.org:22'],
    [ssh('2', { host: '[::1]' }), 'ssh://ops@[::1]:22', 'local://default'],
    [
      ssh('3', { host: 'localhost', jumpHost }),
      'ssh://ops@localhost:22 via ssh://gate:22',
      'ssh://localhost:22 via ssh://gate:22',
    ],
  ];
  for (const [config, fileSystem, transfer] of cases) {
    await service.createTerminal(config);
    assert.equal(service.getFileSystemIdentity(config.id), fileSystem);
    assert.equal(service.getMonitorIdentity(config.id), fileSystem);
    assert.equal(service.getTransferMachineIdentity(config.id), transfer);
    service.kill(config.id);
  }
  assert.throws(() => service.getFileSystemIdentity('gone'), /^Error: Terminal gone not found$/);
});

test("paths follow the rules of the tab's machine", async () => {
  const { service, sshBackend } = create();
  await service.createTerminal(ssh('a'));
  const check = async (cases: Record<string, string>) => {
    for (const [path, expected] of Object.entries(cases)) {
      assert.equal(await service.resolvePathForFileSystem('a', path), expected);
    }
  };
  Object.assign(sshBackend, { cwd: '/srv', homeDir: '/home/u' });
  // Only a lone `~` or one before a slash means the home directory; `~u` is an ordinary name in
  // the working directory. Relative paths are joined and tidied up, while absolute ones come back
  // as they are, dots included.
  await check({
    '~': '/home/u',
    '~/x': '/home/u/x',
    'a/../b': '/srv/b',
    '~u': '/srv/~u',
    '/etc/../tmp': '/etc/../tmp',
  });
  Object.assign(sshBackend, { cwd: 'C:\\work', homeDir: 'C:\\Users\\u', remoteOs: 'windows' });
  sshBackend.session.print('PS C:\\work> ');
  await check({ 'C:\\Users': 'C:\\Users', '~\\Desktop': 'C:\\Users\\u\\Desktop', 'x\\y': 'C:\\work\\x\\y' });
  await assert.rejects(
    service.readFile('a', 'x'),
    /^Error: Connection type ssh does not support filesystem operations\.$/,
  );
  service.kill('a');
});
