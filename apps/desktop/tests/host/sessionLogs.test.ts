import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

test('the log of a tab that is open when the last window closes is found after the next start', async (t) => {
  const TMPDIR = temporaryDirectory(t);
  const desktop = await startDesktop(t, {
    settings: { sessionLogging: { enabled: true } },
    env: { TMPDIR },
  });
  const { page, home, model, host } = desktop;
  await page.evaluate(async () => {
    await korvash.terminal.createTab({ type: 'local', id: 'kept', title: 'Kept', cols: 80, rows: 24 });
    await korvash.terminal.write('kept', 'echo $((6 * 7))-done\r');
  });
  const log = join(home.userDataDir, 'session-logs/kept.log');
  await waitFor('the output', () => existsSync(log) && readFileSync(log, 'utf8').includes('42-done'));
  await page.evaluate(() => void setTimeout(() => korvash.windowControls.close()));
  assert.equal(await host.exited, 0);
  const startFiles = readdirSync(TMPDIR).filter((name) => name.startsWith('korvash-'));
  assert.deepEqual(startFiles, [], 'nothing is left of its shell');

  await desktop.restart();
  model.expect([{ call: 'search_session_logs', args: { query: '42-done' } }]).expect('Found.');
  await (await desktop.connect()).call('agent:startTask', { sessionId: 'chat', userInput: 'Look it up' });
  const answer = model.mainRequests.at(-1)?.body.messages.at(-1)?.content;
  assert.match(String(answer), /^Found 1 match\(es\).*\n- \[Kept · kept · /);
});
