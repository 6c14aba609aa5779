/*
 * Drives the Gateway section of the settings in a running desktop and looks for the effect outside
 * the page too: in the stored settings, the files of the home directory, the output of the host,
 * or the answer to a real client. Every test starts a desktop of its own and reaches the controls
 * through openSection. Locators are looked up afresh at each use, so they are declared once and
 * reused while controls come and go. They belong to one page, though: after a restart desktop.page
 * has to be read again.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { GatewayClient } from '@tovrel/testing/GatewayClient.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { answer, choose, openSection, storedSettings } from './drivers/settingsDriver.ts';

const EXPOSURE = 'WebSocket Gateway Exposure';

test('a token is shown once, lets a client in after a restart, and stands in no file', async (t) => {
  const desktop = await startDesktop(t);
  const { page, home } = desktop;
  const section = await openSection(page, 'Gateway');
  const name = section.getByRole('textbox', { name: 'Token name' });
  const create = section.getByRole('button', { name: 'Create' });
  // Two blanks count as no name, and the refusal comes from the click, not from a disabled button.
  await name.fill('  ');
  await create.click();
  await section.getByText('Token name is required.').waitFor();
  await name.fill('phone');
  await create.click();

  const dialog = page.getByRole('dialog');
  const token = await dialog.locator('pre').innerText();
  await desktop.screenshot('settings-token');
  assert.deepEqual(await seriousViolations(page), []);
  // Neither a click beside the dialog nor Escape may close it, since the token cannot be shown
  // again; the click on Copy Token fails if one of them did.
  await page.mouse.click(5, 5);
  await page.keyboard.press('Escape');
  await dialog.getByRole('button', { name: 'Copy Token' }).click();
  await dialog.getByRole('status').getByText('Copied').waitFor();
  assert.equal(await page.evaluate(() => navigator.clipboard.readText()), token);
  await desktop.screenshot('settings-token-copied');
  await dialog.getByRole('button', { name: 'Close' }).click();
  await dialog.waitFor({ state: 'detached' });

  // Names that differ only in case clash. The refused name stays in the field to be corrected.
  await name.fill('PHONE');
  await create.click();
  await section.getByRole('alert').waitFor();
  assert.equal(await name.inputValue(), 'PHONE');

  // Stopping first means that what the desktop writes on its way out is searched as well.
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
  // The same header is refused without another restart, so a deletion has to reach the running
  // gateway by the time the list shows as empty.
  assert.equal(await ping(), 401);
});

test('exposure, port and the mobile web server', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const section = await openSection(page, 'Gateway');
  const exposure = section.getByRole('combobox', { name: EXPOSURE });
  const ranges = section.getByRole('textbox', { name: 'Allowed IP Ranges' });
  const mobileWeb = section.getByRole('switch', { name: 'Mobile Web Server' });

  // The pages for phones are not part of this repository.
  await section.getByText('This build has no pages for phones').waitFor();
  assert.equal(await mobileWeb.isDisabled(), true);

  // Without a range the choice is not yet in force, so the box goes on showing the exposure that
  // is.
  await choose(section, EXPOSURE, 'Custom IP ranges');
  await section.getByText('takes effect with the first range. Until then: Localhost only.').waitFor();
  assert.equal(await exposure.innerText(), 'Localhost only');
  await desktop.screenshot('settings-awaits-ranges');
  // Typed without a click, so the field must have taken the focus when the choice was made. A lone
  // comma holds no range: on blur the field goes away and the choice has to be made again.
  await page.keyboard.type(' , ');
  await ranges.blur();
  await ranges.waitFor({ state: 'detached' });
  await choose(section, EXPOSURE, 'Custom IP ranges');
  await ranges.fill('10.0.0.0/8, 192.168.1.0/24\n172.16.0.0/12');
  // Saving the agent settings while the ranges are typed but not yet stored must not cost the
  // text; the blur that follows still stores all three.
  await page.evaluate(async () => void (await appStore.saveCurrentAgentSetting()));
  await ranges.blur();
  await storedSettings(page, ({ gateway: { ws } }) => ws.access === 'custom' && ws.allowedCidrs.length === 3);
  // An emptied field does not store an empty list. The three ranges come back, one to a line,
  // whatever separated them when typed.
  await ranges.clear();
  await ranges.blur();
  assert.equal(await ranges.inputValue(), '10.0.0.0/8\n192.168.1.0/24\n172.16.0.0/12');
  await ranges.fill('10.0.0.0/8, 192.168.1/24, fe80::1');
  await ranges.blur();
  await section.getByRole('alert').getByText('192.168.1/24, fe80::1').waitFor();
  await desktop.screenshot('settings-unreadable-ranges');
  // The alert goes while the text is being corrected, before any blur.
  await ranges.fill('10.0.0.0/8');
  await section.getByRole('alert').waitFor({ state: 'detached' });

  await page.evaluate(() => {
    // Replaces the calls inside the page, so the switch can be used without a server being opened.
    // The store has to load the status again to notice.
    korvash.mobileWeb.getStatus = async () => ({ running: false });
    korvash.mobileWeb.start = async () => ({ running: true, port: 1, urls: ['http://192.0.2.1:1/'] });
    return appStore.loadMobileWebStatus();
  });
  await mobileWeb.click();
  await section.getByText('http://192.0.2.1:1/').waitFor();
  assert.equal(await section.getByRole('radio', { name: 'Manual' }).isDisabled(), true);
  await desktop.screenshot('settings-exposed');
  await mobileWeb.click();
  await choose(section, EXPOSURE, 'Localhost only');
  // With Localhost only in force, the click that started the server before leads to a dialog, and
  // the switch stays off.
  await mobileWeb.click();
  await answer(page, 'OK');
  assert.equal(await mobileWeb.isChecked(), false);

  const port = section.getByRole('textbox', { name: 'WebSocket Gateway Port' });
  const [oldPort, newPort] = [desktop.gatewayPort, await findFreePort()];
  // What stands there on the way is no port yet, and what is none leads to no other.
  await port.fill('1');
  await port.clear();
  await port.press('Enter');
  // 99999 lies above 65535, the highest TCP port, so the field is marked invalid and nothing is
  // stored.
  await port.fill('99999');
  await port.press('Enter');
  await port.and(page.locator('[aria-invalid="true"]')).waitFor();
  await port.fill(String(newPort));
  await port.press('Enter');
  await storedSettings(page, ({ gateway }) => gateway.ws.port === newPort);
  // A Set keeps the order of first appearance, so ports 4000, 4000, 5000 would become 4000, 5000.
  // Equality therefore shows that the gateway went straight from the old port to the new one, with
  // no stop at 1 or at a default.
  const opened = [...desktop.host.output.matchAll(/Active ws:\S+:(\d+)/g)].map(([, port]) => Number(port));
  assert.deepEqual([...new Set(opened)], [oldPort, newPort]);
  assert.equal(await page.getByText('Save failed').count(), 0);

  // Port 0 lets the system pick a free port, which is known only once the server listens.
  const squatter = createServer().listen(0, '127.0.0.1');
  t.after(() => squatter.close());
  await once(squatter, 'listening');
  await port.fill(String((squatter.address() as AddressInfo).port));
  await port.press('Tab');
  await page.getByText('another program may be using it').waitFor();
  // A move that fails puts the port in force back into the field, and the gateway must still
  // accept clients there.
  await waitFor('the port in force', async () => (await port.inputValue()) === String(newPort));
  await (await GatewayClient.connect(`ws://127.0.0.1:${newPort}/`)).close();
});

test('a gateway that cannot listen says so in its section for as long as that is so', async (t) => {
  const squatter = createServer().listen(0, '127.0.0.1');
  t.after(() => squatter.close());
  await once(squatter, 'listening');
  const { port } = squatter.address() as AddressInfo;
  const desktop = await startDesktop(t, { env: { KORVASH_WS_PORT: String(port) } });
  const { page } = desktop;
  const section = await openSection(page, 'Gateway');
  const notice = section.getByRole('alert').filter({ hasText: `cannot listen on port ${port}` });
  await notice.waitFor();
  // The failure is told in the section alone, where it stays, and not in a passing toast as well.
  assert.equal(await page.locator('.toast').count(), 0);
  await desktop.screenshot('settings-gateway-taken');
  // Frees the port, so that the retry can succeed without a restart.
  squatter.close();
  await notice.getByRole('button', { name: 'Try Again' }).click();
  await notice.waitFor({ state: 'detached' });
});

test('what the environment has opened is shown beside what is saved', async (t) => {
  const { page } = await startDesktop(t, { env: { KORVASH_WS_HOST: '0.0.0.0' } });
  const section = await openSection(page, 'Gateway');
  await section.getByText('In force now: Internet (all interfaces)').waitFor();
  // The note must go after an explicit choice, although the environment variable is still set.
  await choose(section, EXPOSURE, 'Localhost only');
  await section.getByText('In force now').waitFor({ state: 'detached' });
});
