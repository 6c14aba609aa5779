/*
 * Brings about common setup errors and checks that each is explained in words where the user meets
 * it. The first test puts a taken gateway port and an unreachable SSH host into the settings of a
 * single desktop, then works through chat, settings and a terminal; the second starts the bare
 * host with an unusable configuration directory.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { test } from 'node:test';
import { HOST_MAIN } from '@tovrel/testing/desktop/HostProcess.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { chatOf } from './drivers/chatDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { addModel, NO_MODELS } from './drivers/settingsDriver.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

test('a taken port, no model, a wrong key and a host that is down each say what is the matter', async (t) => {
  // Port 0 lets the system pick a free port, which this listener then holds until the test ends so
  // that the gateway cannot have it.
  const taken = createServer().listen(0, '127.0.0.1');
  t.after(() => taken.close());
  await once(taken, 'listening');
  const { port } = taken.address() as AddressInfo;
  const down = {
    id: 'down',
    name: 'down',
    host: '127.0.0.1',
    port: 1,
    username: 'ops',
    authMethod: 'password',
    password: 'x',
  } as const;
  const { page, model, host } = await startDesktop(t, {
    settings: { models: NO_MODELS, gateway: { ws: { port } }, connections: { ssh: [down] } },
  });
  const { button } = workspaceOf(page);
  const chat = chatOf(page);

  await chat.say('Hello');
  await chat.transcript.getByText('A model is set under Settings → Model').waitFor();

  await button('Settings').click();
  await button('Gateway').click();
  await page.getByText(`The gateway is not open: it cannot listen on port ${port}`).waitFor();
  await button('Model').click();
  // The address is right and only the key is wrong, so the request reaches the model server and is
  // answered with 401.
  await addModel(page, { baseUrl: model.baseUrl, apiKey: 'wrong' });
  await page
    .locator('.kit-row')
    .getByText(/^401 invalid api key/)
    .waitFor();
  await button('New Profile').click();
  await button('Back').click();
  await chat.say('Hello again');
  await chat.transcript.getByText('correct the API Key of "Own" under Settings → Model').waitFor();

  const tabId = await page.evaluate(() => appStore.createSshTab('down')!);
  await new ShownTerminal(page, tabId).shows(/SSH Error: connect ECONNREFUSED/);
  // Lines that begin with spaces and "at" are stack frames; the failures above must not leave any
  // in the host's output.
  assert.doesNotMatch(host.output, /^\s+at /m);
});

test('a user-data directory that cannot be written ends the start with one line', () => {
  // This env replaces the inherited one entirely. /dev/null is not a directory, so nothing can be
  // created beneath it, whoever runs the test.
  const { status, stderr } = spawnSync(process.execPath, [HOST_MAIN], {
    env: { XDG_CONFIG_HOME: '/dev/null' },
    encoding: 'utf8',
  });
  assert.equal(status, 1);
  // Without the m flag, ^ and $ span the whole of stderr, so a second line would fail the match.
  assert.match(stderr, /^[^\n]*\/dev\/null\/Tovrel, which cannot be written[^\n]*XDG_CONFIG_HOME\.\n$/);
});
