/*
 * Takes a Windows connection from the form where it is entered to commands that an agent runs in
 * its tab. The first half saves the connection with a wrong password, corrects it, and has a
 * scripted model issue one command and one playbook. The second half leaves a long command running
 * and stops it from the keyboard. The model's replies are queued before the task that consumes
 * them starts, and the id of the active tab, read after login, ties the model's calls to the
 * terminal on screen.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PlaybookStep } from '@tovrel/shared/automation/automation.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { startWinrmHost } from '@tovrel/testing/wsman/startWinrmHost.ts';
import { managerOf } from './drivers/connectionsDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';

test('what the form begins with leads into a Windows host as it is installed', {
  skip: lacks('winrm-host'),
}, async (t) => {
  const { host, port, username, password } = await startWinrmHost(t);
  // Step a prints `in /usr`, from which the pattern captures `/usr` as `place`, so step b lists
  // `/usr/bin`. Its closing `exit 6` makes the playbook fail with a code that the report has to
  // name.
  const steps: PlaybookStep[] = [
    {
      id: 'a',
      kind: 'command',
      command: '"in /usr"',
      captureVar: { name: 'place', pattern: '/\\w+', regex: true },
    },
    { id: 'b', kind: 'command', command: 'Get-Item {{place}}/bin | Select-Object Name; sh -c "exit 6"' },
  ];
  const playbooks = [{ id: 'p', name: 'look', targets: ['dc'], steps }];
  const desktop = await startDesktop(t, {
    settings: { commandPolicyMode: 'smart', automation: { playbooks } },
  });
  const { page, model } = desktop;
  const manager = managerOf(page);
  await manager.open();
  await manager.section('WinRM');
  await manager.button('Add').click();
  await manager.fill({ Name: 'dc', Host: host, Port: String(port), User: username, Password: 'wrong' });
  await desktop.screenshot('connections-windows');
  await manager.save();

  const openTab = async () => {
    await page.getByRole('button', { name: 'New Tab', exact: true }).click();
    await page.getByRole('menuitem', { name: 'dc' }).click();
    return new ShownTerminal(page, (await page.evaluate(() => appStore.activeTerminalId))!);
  };
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await (await openTab()).shows(/refused the password of "CORP\\alice"/);

  await manager.open();
  await manager.row('dc').click();
  await manager.fill({ Password: password });
  await manager.save();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  const terminal = await openTab();
  await terminal.shows(/session ready to/);
  const tabIdOrName = await page.evaluate(() => appStore.activeTerminalId!);
  model.expect([
    { call: 'exec_command', args: { tabIdOrName, command: 'cd /usr; Get-ChildItem | Select-Object Name' } },
  ]);
  model.expect([{ call: 'run_playbook', args: { name: 'look' } }]);
  model.expect('Done.');
  await page.evaluate(() => korvash.agent.startTask('look', 'Look around on the host.'));
  await terminal.shows(/Name\s+----\s+bin/);
  await desktop.screenshot('windows-tab');
  // The report reaches the test as a message sent back to the model. Stringifying turns its line
  // breaks into `\n` escapes, so the `.*` below can run across what were separate lines.
  const answer = await waitFor('the playbook', () =>
    model.requests
      .flatMap(({ body }) => body.messages)
      .map(({ content }) => JSON.stringify(content))
      .find((text) => text?.includes('Target dc')),
  );
  assert.match(answer, /FAILED: exit code 6.*Name.*bin/);

  // Keeps the third reply open, so that the agent is still in the middle of its turn when the
  // command is interrupted.
  const thinking = new Pause();
  const command = '"begun"; Start-Sleep 1000';
  model.expect([{ call: 'exec_command', args: { tabIdOrName, command, waitMode: 'nowait' } }]);
  model.expect('It runs.');
  model.expect([thinking, 'It still runs.']);
  model.expect('It was stopped.', {
    when: ({ messages }) => JSON.stringify(messages.at(-1)).includes('AGENT_NOTIFICATION'),
  });
  const task = page.evaluate(() => korvash.agent.startTask('wait', 'Wait on the host.'));
  await thinking.reached;
  // Anchored to a whole line, so the echoed command, which also contains `begun`, does not count
  // as its output.
  await terminal.shows(/^begun$/m);
  await terminal.focus();
  await page.keyboard.press('Control+c');
  await terminal.shows(/pipeline has been stopped/);
  thinking.release();
  await task;
  await desktop.screenshot('windows-tab-interrupted');
});
