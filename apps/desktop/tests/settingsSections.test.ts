/*
 * Goes through the remaining settings sections as a user would and checks what ends up in the
 * store, in files or in a second window. Much of it concerns bad moments: a file changed by
 * someone else, a call that fails or takes long, a question whose subject disappears. For these
 * the tests replace functions of korvash inside the page, or change files from outside, and do so
 * before the click that runs into them. Typed text has to survive them unless the user gives it
 * up.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { answer, choose, openSection, skillText, storedSettings } from './drivers/settingsDriver.ts';

test('preferences, theme, rules and workflow are stored as they are chosen', async (t) => {
  const allowlist = Array.from({ length: 250 }, (_, index) => `tool${index} *`);
  const desktop = await startDesktop(t, {
    settings: { recursionLimit: 5000 },
    prepare: (home) => home.write('command-policy.json', { allowlist, denylist: [], asklist: [] }),
  });
  const { page } = desktop;
  const other = await desktop.openWindow();

  const section = await openSection(page, 'Theme');
  await section.getByRole('button', { name: 'Dark', pressed: true }).waitFor();
  await section.getByRole('button', { name: 'Light' }).click();
  // The second window was not touched, so its store has to follow by itself.
  await other.waitForFunction(() => appStore.settings?.themeId === 'tovrel-light');

  await openSection(page, 'Security');
  const allowed = section.getByRole('group', { name: 'Allowlist' });
  // Of 250 rules 28 are shown, which leaves 222 behind the button.
  const more = allowed.getByRole('button', { name: 'Show more (+222)' });
  await more.waitFor();
  assert.equal(await allowed.getByRole('listitem').count(), 28);
  await more.click();
  // Both rules are typed but not added. One is added later, trimmed to "ls *"; the other has to be
  // found in its field still.
  await allowed.getByRole('textbox').fill(' ls * ');
  await section.getByRole('textbox', { name: 'Denylist' }).fill('rm *');
  await section.getByRole('radio', { name: 'Safe' }).check();

  await openSection(page, 'Workflow');
  await section.getByText('5000').waitFor();
  // A step down from the stored 5000 lands on 1000. The End key leads to INF, which is stored as
  // 2147483647.
  await section.getByRole('slider').press('ArrowLeft');
  await storedSettings(page, ({ recursionLimit }) => recursionLimit === 1000);
  await section.getByRole('slider').press('End');
  await section.getByText('INF').waitFor();
  await section.getByRole('switch', { name: 'First-Turn Thinking Model' }).check();

  // What was typed or unfolded outlives another section and the overlay's closing.
  await page.getByRole('button', { name: 'Back' }).click();
  await openSection(page, 'Security');
  await allowed.getByRole('button', { name: 'Add' }).click();
  await allowed.getByRole('listitem', { name: 'ls *', exact: true }).waitFor();
  // In alphabetical order "tool99 *" comes after "tool249 *" and so stands last. Each try scrolls
  // to the end of the list again before it looks.
  await waitFor('the last rule', async () => {
    await allowed.getByRole('button', { name: 'Show less' }).scrollIntoViewIfNeeded();
    return allowed.getByText('tool99 *').isVisible();
  });
  assert.equal(await section.getByRole('textbox', { name: 'Denylist' }).inputValue(), 'rm *');
  await allowed.getByRole('listitem', { name: 'tool0 *' }).getByRole('button').click();
  // The blank matters: "tool0 " is not found in "tool10 *", so only the deleted rule can keep this
  // waiting.
  await waitFor('the rule to go', () => !desktop.home.read('command-policy.json').includes('tool0 '));

  await openSection(page, 'General');
  // Whoever thinks in the middle of a number has not given it yet, and it would cost every terminal its history.
  const scrollback = section.getByRole('textbox', { name: 'Scrollback Lines' });
  const inForce = () => page.evaluate(() => appStore.settings?.terminal?.scrollback);
  const before = await inForce();
  await scrollback.fill('1');
  // That nothing is stored cannot be waited for, so a delayed save is given a second to show
  // itself.
  await sleep(1000);
  assert.equal(await inForce(), before);
  // Escape puts the old number back, so the Enter after it has nothing new to store.
  await scrollback.press('Escape');
  await scrollback.press('Enter');
  assert.deepEqual([await scrollback.inputValue(), await inForce()], [String(before), before]);
  // Zero is a valid number of lines and must not be taken for an empty field. The font size of 200
  // typed next is stored as 100. Neither is confirmed with Enter; moving on to the next control is
  // enough.
  await scrollback.fill('0');
  await section.getByRole('textbox', { name: 'Font Size' }).fill('200');
  await choose(section, 'Language', '简体中文');
  await page.getByRole('button', { name: '工作流' }).waitFor();

  // The language was chosen last, so once it is stored the earlier choices are expected to be
  // there as well.
  const stored = await storedSettings(page, ({ language }) => language === 'zh-CN');
  assert.deepEqual(
    [
      stored.themeId,
      stored.terminal.fontSize,
      stored.terminal.scrollback,
      stored.commandPolicyMode,
      stored.recursionLimit,
    ],
    ['tovrel-light', 100, 0, 'safe', 2147483647],
  );
  assert.deepEqual(Object.values(stored.experimental), [true, true, true, true, true]);
});

test('a slip in the file of custom themes is told of and does not cost the chosen one', async (t) => {
  const colors = Array(16).fill('#111111');
  const themes = JSON.stringify([
    { name: 'Mine', foreground: '#eeeeee', background: '#10262c', cursor: '#ff0000', colors },
  ]);
  const { page, home } = await startDesktop(t, {
    uiSettings: { themeId: 'Mine' },
    // Puts a comma after the list of colours, before the closing brace, which JSON does not allow.
    // The theme named in the settings thus cannot be found at the start.
    prepare: (home) => home.write('custom-themes.json', themes.replace(']}', '],}')),
  });
  const notices = page.getByText('custom-themes.json cannot be read');
  await notices.waitFor();
  const section = await openSection(page, 'Theme');
  const reload = section.getByRole('button', { name: 'Reload Custom Themes' });
  await reload.click();
  // A second notice beside the first shows that the reload did read the file again.
  await notices.nth(1).waitFor();
  home.write('custom-themes.json', themes);
  await reload.click();
  // Mine is pressed without being clicked, so the choice was kept while its theme could not be
  // loaded.
  await section.getByRole('button', { name: 'Mine', pressed: true }).waitFor();
});

test('tools and skills are switched, and the chosen skill is the one opened and deleted', async (t) => {
  // The test server runs under the same Node.js as the tests and starts out disabled, so that the
  // switch is what starts it.
  const command = process.execPath;
  const args = [new URL(import.meta.resolve('@tovrel/testing/mcpTestServer.ts')).pathname];
  const { page, home } = await startDesktop(t, {
    prepare(home) {
      home.write('mcp.json', { mcpServers: { notes: { command, args, enable: false } } });
      for (const name of ['first', 'second']) {
        home.write(`skills/${name}/SKILL.md`, skillText(name));
        // These two skills lie outside the data directory, in a folder the page groups under
        // ".agents".
        home.write(`../../.agents/skills/${name}.md`, skillText(`shared-${name}`));
      }
    },
  });
  const section = await openSection(page, 'Tools');
  // Holds the call back until the test resolves the promise, then passes it on with the same
  // arguments. Without this the busy state could be over before it is looked for.
  const switching = await page.evaluateHandle(() => {
    const { setMcpEnabled } = korvash.tools;
    const held = Promise.withResolvers<void>();
    korvash.tools.setMcpEnabled = (...change) => held.promise.then(() => setMcpEnabled(...change));
    return held;
  });
  const server = section.getByRole('switch', { name: 'notes', exact: true });
  await server.click();
  await server.and(page.locator('[aria-busy="true"]')).waitFor();
  await switching.evaluate((held) => held.resolve());
  // The count comes from the running server, so it shows that the held call did go through.
  await section.getByText('5 tools').waitFor();
  await section.getByRole('switch', { name: 'exec_command' }).click();
  await section.getByRole('switch', { name: 'exec_command', checked: false }).waitFor();
  await storedSettings(page, ({ tools }) => tools.builtIn.exec_command === false);
  // A switch that the agent does not heed would pass for a guard.
  assert.equal(await section.getByRole('switch', { name: /^(write|edit)_file$/ }).count(), 0);

  await openSection(page, 'Skills');
  await section.getByRole('switch', { name: 'shared-first' }).click();
  // One of the two shared skills is off, so the group is mixed. It is then found as a checkbox,
  // because a switch has no mixed state in ARIA. A click on the mixed control turns both on, and
  // the next one turns both off.
  await section.getByRole('checkbox', { name: '.agents' }).and(page.locator(':indeterminate')).click();
  await section.getByRole('switch', { name: '.agents', checked: true }).click();
  // Just two entries: the skills in the data directory were not switched and leave no trace here.
  await storedSettings(page, ({ tools }) => Object.values(tools.skills).join() === 'false,false');

  const [first, second] = ['first', 'second'].map((name) =>
    join(home.userDataDir, 'skills', name, 'SKILL.md'),
  );
  const row = section.getByRole('group', { name: 'second', exact: true });
  await row.getByRole('button', { name: 'Edit' }).click();
  await waitFor('the file to open', () => home.opened().includes(second!));
  await row.getByRole('button', { name: 'Delete' }).click();
  await answer(page, 'Delete');
  await row.waitFor({ state: 'detached' });
  // Deleting removes the file of the chosen skill and leaves its neighbour's alone.
  assert.deepEqual([existsSync(first!), existsSync(second!)], [true, false]);
});

test('the memory editor loses neither the file nor what was typed', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const section = await openSection(page, 'Memory');
  const editor = section.getByRole('textbox', { name: 'Memory Content' });
  const save = section.getByRole('button', { name: 'Save Memory' });
  const reload = section.getByRole('button', { name: 'Reload Memory' });
  // The path is known only after the page has loaded the memory, hence the wait.
  const path = await waitFor('the memory file', () => page.evaluate(() => appStore.memoryFilePath));

  await editor.fill('Mine');
  // The file changes behind the editor's back while "Mine" is typed but not saved.
  writeFileSync(path, 'A lesson');
  // The second click of a double click must not count as consent to overwrite: the file keeps its
  // text and the editor its own.
  await save.dblclick({ delay: 100 });
  await section.getByText('The memory file has changed').waitFor();
  assert.deepEqual([readFileSync(path, 'utf8'), await editor.inputValue()], ['A lesson', 'Mine']);
  // The box with the file's text has to follow a further change without a reload, so that the user
  // decides on what is there now.
  writeFileSync(path, 'Theirs');
  const inFile = section.getByRole('textbox', { name: 'Now in the file' });
  await waitFor('what is in the file', async () => (await inFile.inputValue()) === 'Theirs');
  await desktop.screenshot('settings-memory-changed');
  await openSection(page, 'General');
  await openSection(page, 'Memory');
  assert.equal(await editor.inputValue(), 'Mine');
  // Reload is the one step here that gives up the typed text for the file's.
  await reload.click();
  await waitFor('the new text', async () => (await editor.inputValue()) === 'Theirs');

  await editor.fill('Mine');
  // A directory in place of the file makes writing fail whatever rights the tests run with.
  rmSync(path);
  mkdirSync(path);
  await save.click();
  await page.getByText('Save failed').waitFor();
  assert.equal(await editor.inputValue(), 'Mine');

  // The typed text outlives even a reload of the window. Save stays disabled, since the file could
  // not be read and there is nothing to compare with.
  await desktop.reload();
  await openSection(page, 'Memory');
  assert.deepEqual([await save.isDisabled(), await editor.inputValue()], [true, 'Mine']);
  rmSync(path, { recursive: true });
  await reload.click();
  // A trial click waits until the button can be used but does not press it. Text is then typed and
  // saved, which creates the file anew.
  await save.click({ trial: true });
  await editor.fill('Kept');
  await save.click();
  await waitFor('the file', () => readFileSync(path, 'utf8') === 'Kept');

  await editor.fill('Mine');
  writeFileSync(path, 'Theirs');
  // Overwriting the other text takes this explicit button.
  await section.getByRole('button', { name: 'Replace It with Mine' }).click();
  await waitFor('the replaced file', () => readFileSync(path, 'utf8') === 'Mine');
});

test('a slot keeps the agent settings, says what it could not restore, and takes its question along', async (t) => {
  const desktop = await startDesktop(t, { settings: { commandPolicyMode: 'safe' } });
  const { page } = desktop;
  const section = await openSection(page, 'Security');
  const slot = page.getByRole('button', { name: 'Agent Setting 1' });
  const save = page.getByRole('button', { name: 'Save the current Agent settings' });
  const question = page.getByRole('alertdialog');
  // Cancel without aria-disabled serves as the sign that the question accepts an answer; it is
  // awaited before the keys that are meant to count.
  const ready = question.getByTitle('Cancel').and(page.locator(':not([aria-disabled])'));
  await save.click();
  await ready.waitFor();
  // Somebody who types has not seen the question.
  await question.press('l');
  await ready.waitFor();
  // A single Enter does not confirm: Escape can still cancel after it, and no slot has been made.
  await question.press('Enter');
  await question.press('Escape');
  await question.waitFor({ state: 'detached' });
  assert.equal(await slot.count(), 0);
  // Fails once only. The original function is put back before the error is thrown, so later saves
  // work.
  await page.evaluate(() => {
    const { saveCurrent } = korvash.agentSettings;
    korvash.agentSettings.saveCurrent = async () => {
      korvash.agentSettings.saveCurrent = saveCurrent;
      throw new Error('No space is left.');
    };
  });
  await save.click();
  await ready.waitFor();
  for (const _ of ['shown', 'pressed']) await page.keyboard.press('Enter');
  // Above the question, and until it is closed.
  await page.locator('.toast').getByText('No space is left.').click();
  // After the failure the question is still open and can be answered again.
  await ready.waitFor();
  await question.getByRole('button').last().press('Enter');
  await question.waitFor({ state: 'detached' });

  // What changes now belongs to the slot in use.
  await page.evaluate(() => appStore.saveCurrentAgentSetting());
  // Moves away from Safe, so that its return on the click shows that the slot restored it.
  await section.getByRole('radio', { name: 'Smart' }).check();
  // The slot refers to the profile deleted here, so it can be restored only in part. The other
  // profile is saved first, so that one remains.
  await page.evaluate(async () => {
    const { activeProfileId } = appStore.settings!.models;
    await appStore.saveProfile({ id: 'other', name: 'Other', globalModelId: '' });
    await appStore.deleteProfile(activeProfileId);
  });
  await slot.click();
  await section.getByRole('radio', { name: 'Safe', checked: true }).waitFor();
  const warning = page.getByRole('status').filter({ hasText: 'Some saved settings were not restored' });
  await warning.waitFor();
  await slot.click({ button: 'right' });
  await desktop.screenshot('settings-slots');
  await page.getByRole('menuitem', { name: 'Overwrite' }).click();
  await answer(page, 'Overwrite');
  await warning.waitFor({ state: 'detached' });

  await slot.click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  // Deletes the slot past the open question, which then has nothing to ask about and must close by
  // itself. A new slot under the same name must not bring it back.
  await page.evaluate(() => korvash.agentSettings.delete('agent-setting-slot-1'));
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  await page.evaluate(() => korvash.agentSettings.saveCurrent());
  await slot.waitFor();
  assert.equal(await page.getByRole('alertdialog').count(), 0);
});

test('a failed version check says so, unless an update is known', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const section = await openSection(page, 'Version');
  await section.getByText('Check Failed', { exact: true }).waitFor();

  // 128 characters without a blank, to see how a long address fits into the section.
  const downloadUrl = `https://example.com/${'releases/'.repeat(12)}`;
  // Holds the check open until the returned function is called, so that the button stays at
  // "Checking...". The answer is built on the state already known, including the failure, which is
  // why both the update and the failed check are shown afterwards.
  const release = await page.evaluateHandle(async (downloadUrl) => {
    const known = await korvash.version.getState();
    const { promise, resolve } = Promise.withResolvers<typeof known>();
    korvash.version.check = () => promise;
    return () => resolve({ ...known, status: 'update-available', latestVersion: '99.0.0', downloadUrl });
  }, downloadUrl);
  await section.getByRole('button', { name: 'Check Updates' }).click();
  assert.equal(await section.getByRole('button', { name: 'Checking...' }).isDisabled(), true);
  await release.evaluate((answer) => answer());
  await answer(page, 'Close');

  await section.getByText('Update Available').waitFor();
  await section.getByText('Version check failed: ').waitFor();
  await section.getByRole('button', { name: downloadUrl }).click();
  // The page is opened outside the app, and the test home keeps a record of it.
  await waitFor('the download page', () => desktop.home.opened().includes(downloadUrl));
  await desktop.screenshot('settings-update');
});
