import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { type SshServer, startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { until } from '@tovrel/testing/openShellTab.ts';
import { PasswordTurns } from './PasswordTurns.ts';

const NEW_PASSWORD = 'another one';

function changePassword({ keyPath }: SshServer, password = NEW_PASSWORD): void {
  const shadow = join(dirname(keyPath), 'shadow');
  const hash = execFileSync('openssl', ['passwd', '-6', password], { encoding: 'utf8' }).trim();
  writeFileSync(
    shadow,
    readFileSync(shadow, 'utf8').replace(/^alice:[^:]*/, () => `alice:${hash}`),
  );
}

/** Answers how to let minutes pass for whoever looks at the clock. */
function holdClock(t: TestContext): (minutes?: number) => void {
  const now = performance.now.bind(performance);
  let skippedMs = 0;
  t.mock.method(performance, 'now', () => now() + skippedMs);
  return (minutes = 1) => {
    skippedMs += minutes * 60_000;
  };
}

/** Three machines with the same account and four tabs each, which come back with the system. */
async function restoreTabs(t: TestContext, changed: number, config: string[] = []) {
  const servers = await Promise.all([{ config }, {}, {}].map(startSshServer));
  t.after(() => Promise.all(servers.map((server) => server.close())));
  for (const server of servers.slice(0, changed)) changePassword(server);
  const saved = { password: servers[0]!.password };
  const tabs = Array.from({ length: 12 }, (_, index) => {
    const { host, port } = servers[index % 3]!;
    const id = `ssh-${index}`;
    const login = { host, port, username: 'alice', authMethod: 'password', ...saved } as const;
    return { id, config: { type: 'ssh', id, title: id, cols: 80, rows: 24, ...login } as const };
  });
  const service = createTerminalService({
    terminalStateStore: { load: () => tabs, save: () => {} },
    renewConfig: (config) => ({ ...config, ...saved }) as TerminalConfig,
  });
  service.setRawEventPublisher(() => {});
  t.after(() => {
    for (const { id } of tabs) service.kill(id);
  });
  await service.restorePersistedTerminals();
  const countTabs = (state: string) =>
    service.getDisplayTerminals().filter(({ runtimeState }) => runtimeState === state).length;
  const countRefusals = () =>
    servers.flatMap((server) => server.log().match(/Failed password/g) ?? []).length;
  const cutLines = async () => {
    await Promise.all(servers.map((server) => server.crash()));
    await until(() => countTabs('ready') === 0);
    await Promise.all(servers.map((server) => server.restart()));
  };
  return { service, servers, saved, countTabs, countRefusals, cutLines };
}

for (const [changed, refusals] of [
  [0, 0],
  [1, 1],
] as const) {
  test(`tabs whose password ${changed} of their machines refuse cost ${refusals} refused logins`, async (t) => {
    const { countTabs, countRefusals } = await restoreTabs(t, changed);
    await until(() => countTabs('ready') === 12 - 4 * changed && countTabs('exited') === 4 * changed);
    assert.equal(countRefusals(), refusals);
  });
}

test('an expired password is refused twice, and its tabs come back with the first that has the new one', async (t) => {
  const { service, saved, countTabs, countRefusals } = await restoreTabs(t, 3);
  await until(() => countTabs('exited') === 12);
  assert.equal(countRefusals(), 2);
  saved.password = NEW_PASSWORD;
  await service.reconnectTerminal('ssh-5');
  await until(() => countTabs('ready') === 12);
  assert.equal(countRefusals(), 2);
});

test('a machine that wants a key beside the password holds up no other, and is asked once by each tab', async (t) => {
  const { servers, countTabs } = await restoreTabs(t, 0, ['AuthenticationMethods password,publickey']);
  await until(() => countTabs('ready') === 8 && countTabs('exited') === 4);
  assert.equal(servers[0]!.log().match(/Partial password/g)?.length, 4);
});

test('a machine that still has the password lets its tabs in after two others have refused it', async (t) => {
  const passMinutes = holdClock(t);
  const { servers, saved, countTabs } = await restoreTabs(t, 3);
  await until(() => countTabs('exited') === 12);
  const others = servers.filter((server) => !server.log().includes('Failed password'));
  assert.equal(others.length, 1);
  changePassword(others[0]!, saved.password);
  passMinutes(30);
  await until(() => countTabs('ready') === 4);
});

test('a password that somebody has tried elsewhere in vain brings the tabs of its own machines back', async (t) => {
  const passMinute = holdClock(t);
  const { service, servers, saved, countTabs, countRefusals, cutLines } = await restoreTabs(t, 0);
  await until(() => countTabs('ready') === 12);
  passMinute();
  for (const server of servers.slice(0, 2)) {
    const { host, port } = server;
    changePassword(server);
    const login = { host, port, username: 'alice', authMethod: 'password', ...saved } as const;
    const { id } = await service.createTerminal({
      type: 'ssh',
      id: 'new',
      title: 'new',
      cols: 80,
      rows: 24,
      ...login,
    });
    await until(() => service.getTerminalById(id)?.runtimeState === 'exited');
    service.kill(id);
    changePassword(server, saved.password);
  }
  assert.equal(countRefusals(), 2);
  await cutLines();
  await until(() => countTabs('ready') === 12);
});

test('an expired password costs two refused logins when lines are cut, and is tried again later', async (t) => {
  const passMinutes = holdClock(t);
  const { servers, saved, countTabs, countRefusals, cutLines } = await restoreTabs(t, 0);
  await until(() => countTabs('ready') === 12);
  passMinutes();
  for (const server of servers) changePassword(server);
  await cutLines();
  for (const refusals of [1, 2]) {
    await until(() => countRefusals() === refusals && countTabs('exited') === 12);
    passMinutes();
  }
  // As after a restart, when machines refuse everybody for a while.
  for (const server of servers) changePassword(server, saved.password);
  passMinutes(15);
  await until(() => countTabs('ready') === 12);
  assert.equal(countRefusals(), 2);
});

test('an expired password is refused twice in a quarter of an hour, and one changed machine holds up no other', (t) => {
  const passMinutes = holdClock(t);
  const turns = new PasswordTurns();
  const logins = ['a', 'b', 'c'].map((machine) => ['alice', 'secret', machine] as const);
  for (const login of logins) turns.tell(login, true);
  const countRefusals = (machines: typeof logins, minutes: number) => {
    let refusals = 0;
    for (let minute = 0; minute < minutes; minute++) {
      passMinutes();
      for (const login of machines) {
        if (!turns.mayAsk(login)) continue;
        turns.tell(login, false);
        refusals++;
      }
    }
    return refusals;
  };
  assert.equal(countRefusals(logins, 15), 2);
  for (const login of logins) turns.tell(login, true);
  assert.equal(countRefusals(logins.slice(0, 1), 15), 2);
  countRefusals(logins.slice(0, 1), 120);
  assert.equal(turns.mayAsk(logins[1]!), true);
});
