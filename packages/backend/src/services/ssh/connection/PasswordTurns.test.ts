import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { type SshServer, startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { until } from '@tovrel/testing/openShellTab.ts';

const NEW_PASSWORD = 'another one';

function changePassword({ keyPath }: SshServer): void {
  const shadow = join(dirname(keyPath), 'shadow');
  const hash = execFileSync('openssl', ['passwd', '-6', NEW_PASSWORD], { encoding: 'utf8' }).trim();
  writeFileSync(
    shadow,
    readFileSync(shadow, 'utf8').replace(/^alice:[^:]*/, () => `alice:${hash}`),
  );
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
  return { service, servers, saved, countTabs, countRefusals };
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

test('lines that are cut after the password has expired cost two refused logins as well', async (t) => {
  const { servers, countTabs, countRefusals } = await restoreTabs(t, 0);
  await until(() => countTabs('ready') === 12);
  for (const server of servers) changePassword(server);
  const now = performance.now.bind(performance);
  t.mock.method(performance, 'now', () => now() + 60_000);
  await Promise.all(servers.map((server) => server.crash()));
  await until(() => countTabs('ready') === 0);
  await Promise.all(servers.map((server) => server.restart()));
  await until(() => countRefusals() >= 2 && countTabs('exited') === 12);
  assert.equal(countRefusals(), 2);
});
