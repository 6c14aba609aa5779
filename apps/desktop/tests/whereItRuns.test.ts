/*
 * Runs the same two checks in two shells: that the agent's tool calls name the place they act in
 * while `ssh` runs in the terminal, and that typing into a group of terminals is announced until
 * it is stopped. Most input comes from the display's own keyboard and pointer. The outcome is read
 * from files: the ssh user's home and the desktop's home both lie on the machine that runs the
 * test, so a call that went to the wrong side would show on disk.
 */
import assert from 'node:assert/strict';
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { lacks } from '@tovrel/testing/lacks.ts';
import { startSshServer } from '@tovrel/testing/network/sshServer.ts';
import { placeShell } from '@tovrel/testing/placeShell.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { ShownTerminal } from './drivers/ShownTerminal.ts';
import { screenPointerOf } from './drivers/screenPointer.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

await requireDisplay();

for (const name of ['bash', 'bash-4.2']) {
  const skip = lacks(name);
  test(`who types ssh into ${name} sees where the agent's next command runs`, { skip }, async (t) => {
    const server = await startSshServer();
    t.after(() => server.close());
    // A prompt of its own tells the remote shell from the local one, so the wait for `there$`
    // proves that the login is complete.
    appendFileSync(join(server.homeOf('alice'), '.bashrc'), "PS1='there$ '\n");
    const options = { settings: CHAT_SETTINGS, display: true, env: { SHELL: placeShell(t, name) } };
    const desktop = await startDesktop(t, options);
    const { page, model, display } = desktop;
    const type = (line: string) => display.xdotool('type', '--delay', 5, `${line}\n`);
    const terminal = await ShownTerminal.open(page);
    const pointer = await screenPointerOf(desktop, page);
    await pointer.clickOn(terminal.view);
    const there = join(server.homeOf('alice'), 'old.log');
    const here = join(desktop.home.path, 'old.log');
    // Both files begin alike, so afterwards a missing one and a changed one show which call
    // reached which side.
    for (const file of [there, here]) writeFileSync(file, 'precious');
    await type(`ssh -o StrictHostKeyChecking=no -p ${server.port} alice@${server.host}`);
    await terminal.shows(/password:\s*$/);
    // No keyboard of the display has all its letters.
    await page.keyboard.insertText(server.password);
    await page.keyboard.press('Enter');
    await terminal.shows(/^there\$\s*$/m);

    const title = await page.evaluate((id) => appStore.getTerminalTab(id)!.title, terminal.id);
    const args = { tabIdOrName: terminal.id };
    // The scripted answers are used in this order: a file write, a command, then the closing
    // words. The write is to act on this side and the command inside the ssh session.
    model.expect([{ call: 'write_file', args: { ...args, filePath: here, content: 'new' } }]);
    model.expect([{ call: 'exec_command', args: { ...args, command: `rm ${there}` } }]);
    model.expect('Done.');
    const chat = chatOf(page);
    await pointer.clickOn(chat.editor);
    await type('Tidy up');
    const question = chat.transcript.getByRole('alert');
    await question.getByText(`on ${title}, in \`ssh -p`).waitFor();
    // The file write carries the opposite note, because it does not pass through the shell in
    // which `ssh` runs.
    await chat.transcript.getByText(`on ${title}, not in \`ssh -p`).waitFor();
    await pointer.clickOn(chat.ready('Allow'));
    await chat.transcript.getByText('Done.').waitFor();
    assert.deepEqual([existsSync(there), readFileSync(here, 'utf8')], [false, 'new']);
    // The last request holds the results of the tools, so the model too is told where its command
    // went.
    assert.match(JSON.stringify(model.requests.at(-1)), /This went to .*, in `ssh -p/);
  });

  test(`what is typed into ${name} and a hidden tab says so until it is stopped`, { skip }, async (t) => {
    const desktop = await startDesktop(t, { display: true, env: { SHELL: placeShell(t, name) } });
    const { page, display } = desktop;
    const { tab } = workspaceOf(page);
    const hidden = await ShownTerminal.open(page);
    const shown = await ShownTerminal.open(page);
    const titles = await page.evaluate(
      (ids) => ids.map((id) => appStore.getTerminalTab(id)!.title),
      [hidden.id, shown.id],
    );
    const pointer = await screenPointerOf(desktop, page);
    await pointer.clickOn(shown.view);
    // The list is opened anew for each choice: first the switch, then the group entry of each of
    // the two terminals.
    for (const choice of ['Broadcast input: Off', ...titles.map((title) => `Broadcast group: ${title}`)]) {
      await display.xdotool('key', 'ctrl+shift+k');
      await pointer.clickOn(page.getByRole('option', { name: choice }));
    }
    await pointer.clickOn(shown.view);
    await shown.view.getByText(`Also typed into ${titles[0]}`).waitFor();
    for (const { id } of [hidden, shown])
      await tab(id).getByRole('img', { name: 'Gets what is typed into its group' }).waitFor();
    // Each run appends one `x`, so the length of the file is the number of runs, and a missing
    // file means none.
    const countRuns = () => {
      const log = join(desktop.home.path, 'runs');
      return existsSync(log) ? readFileSync(log, 'utf8').length : 0;
    };
    await display.xdotool('type', 'printf x >>~/runs\n');
    // One typed line gives two runs, one in the shown terminal and one in the hidden one.
    await waitFor('both runs', () => countRuns() === 2);
    await pointer.clickOn(shown.view.getByRole('button', { name: 'Stop' }));
    await display.xdotool('type', 'printf x >>~/runs; echo stopped\n');
    // The shown shell prints this after its own `x` is written, so the count below already
    // includes that run.
    await shown.shows(/^stopped$/m);
    // Two runs from before and one from the shown terminal; a fourth would mean that the hidden
    // one still got the keys.
    assert.equal(countRuns(), 3);
  });
}
