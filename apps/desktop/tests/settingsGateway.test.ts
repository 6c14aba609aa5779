import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { GatewayClient } from '@tovrel/testing/GatewayClient.ts';
import { findFreePort } from '@tovrel/testing/network/sshServer.ts';
import { answer, choose, openSection, storedSettings } from './drivers/settingsDriver.ts';

const EXPOSURE = 'WebSocket Gateway Exposure';

test('a token is shown once, lets a client in after a restart, and stands in no file', async (t) => {
  const desktop = await startDesktop(t);
  const { page, home } = desktop;
  const section = await openSection(page, 'Gateway');
  const name = section.getByRole('textbox', { name: 'Token name' });
  const create = section.getByRole('button', { name: 'Create' });
  await name.fill('  ');
  await create.click();
  await section.getByText('Token name is required.').waitFor();
  await name.fill('phone');
  await create.click();

  const dialog = page.getByRole('dialog');
  const token = await dialog.locator('pre').innerText();
  await desktop.screenshot('settings-token');
  assert.deepEqual(await seriousViolations(page), []);
  await dialog.locator('pre').hover();
  await page.mouse.down();
  await page.mouse.move(5, 5);
  await page.mouse.up();
  await dialog.getByRole('button', { name: 'Copy Token' }).click();
  const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
  await waitFor('the copy', async () => (await clipboard()) === token);
  await page.mouse.click(5, 5);
  await dialog.waitFor({ state: 'detached' });

  await name.fill('PHONE');
  await create.click();
  await section.getByRole('alert').waitFor();
  assert.equal(await name.inputValue(), 'PHONE');

  await desktop.stop();
  assert.deepEqual(home.filesWith(token), []);
  await desktop.start();

  // Behind a proxy a client is not taken for a program of this machine.
  const ping = async () => {
    const headers = { 'x-forwarded-for': '203.0.113.7', authorization: `Bearer ${token}` };
    const response = await fetch(`http://127.0.0.1:${desktop.gatewayPort}/api/v1/terminals`, { headers });
    return response.status;
  };
  assert.equal(await ping(), 200);
  await (await openSection(desktop.page, 'Gateway')).getByRole('button', { name: 'Delete' }).click();
  await answer(desktop.page, 'Delete');
  await desktop.page.getByText('No access tokens created').waitFor();
  assert.equal(await ping(), 401);
});

test('exposure, port and the mobile web server', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const section = await openSection(page, 'Gateway');
  const exposure = section.getByRole('combobox', { name: EXPOSURE });
  const ranges = section.getByRole('textbox', { name: 'Allowed IP Ranges' });
  const mobileWeb = section.getByRole('switch', { name: 'Mobile Web Server' });

  await mobileWeb.click();
  await answer(page, 'OK');
  assert.equal(await mobileWeb.isChecked(), false);

  await choose(section, EXPOSURE, 'Custom IP ranges');
  await ranges.fill(' , ');
  await ranges.blur();
  assert.equal(await exposure.innerText(), 'Localhost only');
  await choose(section, EXPOSURE, 'Custom IP ranges');
  await ranges.fill('10.0.0.0/8, 192.168.1.0/24\n172.16.0.0/12');
  await page.evaluate(async () => void (await appStore.saveCurrentAgentSetting()));
  await ranges.blur();
  await storedSettings(page, ({ gateway: { ws } }) => ws.access === 'custom' && ws.allowedCidrs.length === 3);
  await ranges.clear();
  await ranges.blur();
  assert.equal(await ranges.inputValue(), '10.0.0.0/8\n192.168.1.0/24\n172.16.0.0/12');
  await ranges.fill('10.0.0.0/8, 192.168.1/24, fe80::1');
  await ranges.blur();
  await section.getByRole('alert').getByText('192.168.1/24, fe80::1').waitFor();
  await desktop.screenshot('settings-unreadable-ranges');
  await ranges.fill('10.0.0.0/8');
  await section.getByRole('alert').waitFor({ state: 'detached' });

  // The pages for phones are not part of this repository, so a real start fails.
  await mobileWeb.click();
  await section.getByRole('alert').getByText('index.html').waitFor();
  assert.equal(await mobileWeb.isChecked(), false);
  await page.evaluate(() => {
    korvash.mobileWeb.start = async () => ({ running: true, port: 1, urls: ['http://192.0.2.1:1/'] });
  });
  await mobileWeb.click();
  await section.getByText('http://192.0.2.1:1/').waitFor();
  assert.equal(await section.getByRole('radio', { name: 'Manual' }).isDisabled(), true);
  await desktop.screenshot('settings-exposed');
  await mobileWeb.click();
  await choose(section, EXPOSURE, 'Localhost only');

  // The page's clock stands, so the pause is the test's however slowly it types.
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 600_000);
  const port = section.getByRole('textbox', { name: 'WebSocket Gateway Port' });
  const [oldPort, newPort] = [desktop.gatewayPort, await findFreePort()];
  await port.fill('1');
  await port.clear();
  await page.clock.runFor(1000);
  await port.pressSequentially(String(newPort));
  await page.clock.runFor(1000);
  await page.clock.resume();
  await storedSettings(page, ({ gateway }) => gateway.ws.port === newPort);
  const opened = [...desktop.host.output.matchAll(/Active ws:\S+:(\d+)/g)].map(([, port]) => Number(port));
  assert.deepEqual([...new Set(opened)], [oldPort, newPort]);
  assert.equal(await page.getByText('Save failed').count(), 0);

  const squatter = createServer().listen(0, '127.0.0.1');
  t.after(() => squatter.close());
  await once(squatter, 'listening');
  await port.fill(String((squatter.address() as AddressInfo).port));
  await port.blur();
  await page.getByText('another program may be using it').waitFor();
  assert.equal(await port.inputValue(), String(newPort));
  await (await GatewayClient.connect(`ws://127.0.0.1:${newPort}/`)).close();
});
