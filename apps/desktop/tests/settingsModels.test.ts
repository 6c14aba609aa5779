/*
 * Edits models and profiles through the page and compares the result with the stored settings,
 * since most edits are stored as they are made, without a Save. A scripted model answers both the
 * probes sent when a model is saved and the later chat. Further tests bring in a second client or
 * a second window, to show that an edit changes its own part and leaves the rest as others have
 * stored it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelItem } from '@tovrel/shared/settings/settings.ts';
import { seriousViolations } from '@tovrel/testing/desktop/accessibility.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { answer, choose, openSection, PROBE_REQUESTS, storedSettings } from './drivers/settingsDriver.ts';

test('a new user adds a model and a profile, and the agent answers through them', async (t) => {
  const desktop = await startDesktop(t, {
    settings: { models: { items: [], profiles: [], activeProfileId: '' } },
  });
  const { page, model } = desktop;
  await page.getByRole('button', { name: 'Add a model' }).press('Enter');
  // Found by its focus: the first button has to lead a keyboard user straight to this one.
  await page.locator('button:focus', { hasText: 'Add Model' }).press('Enter');

  const dialog = page.getByRole('dialog');
  const save = dialog.getByRole('button', { name: 'Save' });
  assert.equal(await save.isDisabled(), true);
  // Each Tab moves on to the next field, so the order of the texts is the order of the fields. The
  // key ends in a zero-width space, which can come along unseen when a key is copied.
  for (const text of ['Own', 'scripted', model.baseUrl, `${model.apiKey}\u200b`]) {
    await page.keyboard.insertText(text);
    await page.keyboard.press('Tab');
  }
  await desktop.screenshot('settings-model-editor');
  assert.deepEqual(await seriousViolations(page), []);

  // All probe answers wait on one Pause, which holds the dialog in its probing state until release
  // is called. Awaiting reached first makes sure that Cancel is checked during a probe.
  const probing = new Pause();
  for (let request = 0; request < PROBE_REQUESTS; request++) model.expect([probing, 'OK']);
  // Steps back into the key field, from where Enter has to submit the dialog.
  await page.keyboard.press('Shift+Tab');
  await page.keyboard.press('Enter');
  await probing.reached;
  assert.equal(await dialog.getByRole('button', { name: 'Cancel' }).isDisabled(), true);
  probing.release();
  await dialog.waitFor({ state: 'detached' });
  await page.getByText('Active', { exact: true }).waitFor();

  // The name is stored at each key, and still the caret stays in the middle and an input method composes.
  await page.getByRole('button', { name: 'New Profile' }).click();
  const name = page.getByRole('textbox', { name: 'Profile Name' });
  // The caret goes to the start, so the composition happens before "New Profile". A caret thrown
  // to the end by a store update would give another order of the words.
  await name.press('Home');
  await page.keyboard.type('My ');
  // Playwright's keyboard cannot compose, so the steps go through the DevTools protocol, and the
  // final insertText replaces the composed "zhiban".
  const ime = await page.context().newCDPSession(page);
  for (const text of ['z', 'zhi', 'zhiban']) {
    await ime.send('Input.imeSetComposition', {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  }
  await page.keyboard.insertText('值班');
  assert.equal(await name.inputValue(), 'My 值班New Profile');
  await storedSettings(page, ({ models }) => models.profiles[0]?.name === 'My 值班New Profile');

  // After a restart the model, its key and the profile can only come from what was stored.
  await desktop.restart();
  model.expect('All is well.');
  await desktop.page.locator('.chat-panel').getByRole('textbox').fill('How is it?');
  await desktop.page.keyboard.press('Enter');
  await desktop.page.getByText('All is well.').waitFor();
  await desktop.stop();
  assert.deepEqual(desktop.home.filesWith(model.apiKey), []);
});

test('profiles are edited in place, and an edit keeps what it has no control for', async (t) => {
  const items = ['Main', 'A', 'B', 'Keyless'].map((name) => ({
    id: name,
    name,
    model: `${name}-1`,
    apiKey: name === 'Keyless' ? '' : 'key',
    requestParams: { seed: 7 },
  })) as unknown as ModelItem[];
  const profiles = [{ id: 'p', name: 'Day', globalModelId: 'Main', actionModelId: 'A' }];
  const desktop = await startDesktop(t, { settings: { models: { items, profiles, activeProfileId: 'p' } } });
  const { page } = desktop;
  const section = await openSection(page, 'Model');
  const card = section.getByRole('group', { name: 'Day' });
  // join puts a comma between entries, so two rows with nothing chosen read as "," and the text
  // also fixes the order.
  const chainIs = (chain: string) =>
    storedSettings(page, ({ models }) => models.profiles[0]?.fallbackModels?.join() === chain);
  const addRow = () => card.getByRole('button', { name: '+ Add fallback model' }).click();
  // The last profile cannot be deleted.
  assert.equal(await card.getByRole('button', { name: 'Delete' }).isDisabled(), true);

  await addRow();
  await addRow();
  await chainIs(',');
  await card.getByRole('combobox', { name: 'Fallback model 2' }).click();
  // Main is left out as the profile's global model and Keyless for want of a key. A is offered
  // although it is the action model.
  assert.deepEqual(await page.getByRole('option').allInnerTexts(), ['(select a model)', 'A', 'B']);
  await page.getByRole('option', { name: 'A', exact: true }).click();
  // The choice in row 2 also drops the empty row 1, or the chain would read ",A".
  await chainIs('A');
  await addRow();
  await choose(card, 'Fallback model 2', 'B');
  await card.getByRole('button', { name: 'Move up' }).last().click();
  await chainIs('B,A');
  // B already stands first. Choosing it again in place of A leaves one B, not "B,B".
  await choose(card, 'Fallback model 2', 'B');
  await chainIs('B');
  await choose(card, 'Action Model', '(None)');
  // None removes the property instead of storing an empty id.
  await storedSettings(page, ({ models }) => !('actionModelId' in models.profiles[0]!));

  await section.getByRole('button', { name: 'Keyless' }).click();
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Renamed');
  // What somebody else stores while the editor is open takes nothing from it, and is not undone by it.
  const theirs = items.map((item) => ({ ...item, maxTokens: 1234 }));
  await (await desktop.connect()).call('settings:set', { settings: { models: { items: theirs } } });
  // Save must come after the page has received the other client's change; otherwise the test would
  // not show that the open editor respects it.
  await page.waitForFunction(() => appStore.settings?.models.items[0]?.maxTokens === 1234);
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  const { models } = await storedSettings(page, ({ models }) => models.items[3]?.name === 'Renamed');
  assert.deepEqual(models.items[3]?.requestParams, { seed: 7 });
  // A set with the single value 1234 means that the renamed model kept the other client's change
  // too.
  assert.deepEqual(new Set(models.items.map(({ maxTokens }) => maxTokens)), new Set([1234]));
  // A model without a key can still be saved; the failure is kept in its profile.
  assert.match(models.items[3]?.profile?.error ?? '', /apiKey/);

  // The deleted model is one the card still uses. The reference stays and is marked as unknown.
  await section.getByRole('button', { name: 'Delete' }).nth(2).click();
  await answer(page, 'Delete');
  await card.getByText('unknown model').waitFor();

  await section.getByRole('button', { name: 'New Profile' }).click();
  await storedSettings(page, ({ models }) => models.activeProfileId === models.profiles[1]?.id);
  // Deleting the active profile has to make a remaining one active, here 'p'.
  await section.getByRole('button', { name: 'Delete' }).last().click();
  await answer(page, 'Delete');
  await storedSettings(page, ({ models }) => models.activeProfileId === 'p' && models.profiles.length === 1);
});

test('two windows that type into different profiles at the same time lose nothing', async (t) => {
  const profiles = ['a', 'b'].map((id) => ({ id, name: '', globalModelId: '' }));
  const desktop = await startDesktop(t, { settings: { models: { profiles, activeProfileId: 'a' } } });
  const windows = [desktop.page, await desktop.openWindow()];
  const names = ['Day shift', 'Night shift'];
  // Typing key by key in both windows at once makes their writes overlap. A window that stored the
  // whole list from its own older copy would wipe out letters typed in the other.
  await Promise.all(
    windows.map(async (page, index) => {
      const section = await openSection(page, 'Model');
      await section
        .getByRole('textbox', { name: 'Profile Name' })
        .nth(index)
        .pressSequentially(names[index]!);
    }),
  );
  await storedSettings(
    desktop.page,
    ({ models }) => models.profiles.map(({ name }) => name).join() === names.join(),
  );
});
