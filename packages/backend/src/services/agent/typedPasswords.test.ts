/*
 * Starts a Redis server that demands a password, types the client's command line with that
 * password into a terminal tab, and lets the scripted model work in the same tab. Afterwards the
 * password is looked for in all requests to the model and in the files of the host's directory.
 * Each wait for printed text matters, since the next input must find the client ready for it.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startAgentHost } from '@tovrel/testing/agentHost.ts';
import { untilPrinted } from '@tovrel/testing/agentTools.ts';
import { requirePrograms } from '@tovrel/testing/lacks.ts';
import { findFreePort } from '@tovrel/testing/network/findFreePort.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

await requirePrograms('redis-server', 'redis-cli');

const PASSWORD = 'gull-harbour-27';

test('a password that somebody has typed into a tab reaches neither the model nor the disk', async (t) => {
  const port = await findFreePort();
  const home = temporaryDirectory(t);
  // The empty save rule turns off Redis's own snapshots.
  const options = ['--port', String(port), '--requirepass', PASSWORD, '--save', '', '--dir', home];
  const server = spawn('redis-server', options, { stdio: 'ignore' });
  t.after(() => server.kill());
  const { host, model, directory } = await startAgentHost(t);
  const tabIdOrName = await host.openTab(home);
  const run = (command: string) => [{ call: 'exec_command', args: { tabIdOrName, command } }];
  const ask = () => host.gateway.dispatchTask('chat', 'How is the database?');

  host.terminalService.write(
    tabIdOrName,
    `redis-cli --no-auth-warning -h 127.0.0.1 -p ${port} -a ${PASSWORD}\r`,
  );
  await untilPrinted(host.terminalService, tabIdOrName, `:${port}> `);
  for (const command of ['PING', 'DBSIZE', 'SET a 1', 'GET a', 'TIME']) {
    // Each request uses up two answers: the call of the command and the closing words.
    model.expect(run(command)).expect('Well.');
    await ask();
  }
  // A subscription keeps the client busy, so that the last PING meets an occupied tab.
  host.terminalService.write(tabIdOrName, 'SUBSCRIBE news\r');
  await untilPrinted(host.terminalService, tabIdOrName, 'Reading messages');
  // The password now stands in the second row of its line.
  host.terminalService.resize(tabIdOrName, 60, 30);
  model.expect(run('PING')).expect('It is busy.');
  await ask();
  const requests = JSON.stringify(model.requests.map(({ body }) => body));
  const holds = (text: string) => requests.includes(text);
  // The three texts that must be found prove that the tab's output did reach the model; without
  // them the missing password would prove nothing.
  assert.deepEqual(['in `redis-cli`', 'PONG', 'Reading messages', PASSWORD].map(holds), [
    true,
    true,
    true,
    false,
  ]);
  const files = readdirSync(directory, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
  // The files are searched as raw bytes, so binary ones count too.
  assert.deepEqual(
    files.filter((file) => readFileSync(file).includes(PASSWORD)),
    [],
  );
});
