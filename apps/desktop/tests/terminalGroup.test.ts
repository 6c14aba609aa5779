import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { startTcpRelay } from '@tovrel/testing/network/tcpRelay.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

test('a group reaches a tab that has logged in again from the next command on, and names it until then', async (t) => {
  const server = await startSshServer();
  t.after(() => server.close());
  const relay = await startTcpRelay(server.port);
  t.after(() => relay.close());
  const web = {
    ...{ id: 'web', name: 'web-01', host: server.host, port: relay.port, username: 'alice' },
    ...{ authMethod: 'password' as const, password: server.password },
  };
  const { page } = await startDesktop(t, { settings: { connections: { ssh: [web] } } });
  const far = await ShownTerminal.open(page, 'web');
  const near = await ShownTerminal.open(page);
  const title = await page.evaluate((id) => appStore.getTerminalTab(id)!.title, near.id);
  for (const label of ['Broadcast input: Off', 'Broadcast group: web-01', `Broadcast group: ${title}`]) {
    await page.evaluate('__tovrelTogglePalette()');
    await page.getByRole('option', { name: label }).click();
  }
  const loginAgain = async () => {
    const { accepted } = relay;
    relay.cut();
    await waitFor('the login', () => relay.accepted > accepted);
    await waitFor('the prompt', () =>
      page.evaluate((id) => appStore.getTerminalTab(id)!.runtimeState === 'ready', far.id),
    );
  };
  const reached = near.view.getByText('Also typed into web-01');
  const missed = near.view.getByText('Not typed into web-01');

  await near.run('less /etc/passwd');
  await near.shows(/^root:/m);
  await loginAgain();
  await page.keyboard.press('q');
  await missed.waitFor();
  await near.shows(/less \/etc\/passwd\n.*[$#] *$/m);
  await near.run('echo again-$((40 + 2))');
  await far.shows(/^again-42$/m);
  await reached.waitFor();

  await page.keyboard.type('echo begun; ');
  await far.shows(/echo begun;/);
  await loginAgain();
  await near.run('echo rest-$((40 + 2))');
  await near.shows(/^rest-42$/m);
  await missed.waitFor();
  await near.run('echo next-$((40 + 2))');
  await far.shows(/^next-42$/m);
  assert.doesNotMatch((await far.rows()).join('\n'), /rest/);
});
