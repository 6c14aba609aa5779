import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/scriptedModel.ts';
import { CHAT_SETTINGS, chatOf } from './chatDriver.ts';

for (const displayMode of ['classic', 'seamless'] as const) {
  test(`${displayMode}: ask, approve, refuse, stop, queue, find, roll back, branch, rename and reopen`, async (t) => {
    const desktop = await startDesktop(t, { settings: CHAT_SETTINGS, uiSettings: { chat: { displayMode } } });
    const { page, model } = desktop;
    const chat = chatOf(page);
    const sessionId = await page.evaluate(() => appStore.chat.activeSessionId!);
    const second = await desktop.openWindow();
    const other = chatOf(second);
    await page.bringToFront();
    const bothShow = (text: string) =>
      Promise.all([chat, other].map(({ transcript }) => transcript.getByText(text).first().waitFor()));
    const run = (command: string) => [{ call: 'exec_command', args: { tabIdOrName: 'Local', command } }];
    const lastRequest = () => JSON.stringify(model.mainRequests.at(-1)?.body.messages);

    model.expect(run('echo sum=$((40+2))')).expect('It is **42**.');
    await chat.editor.click();
    await page.keyboard.type('Add on @loc');
    await page.getByRole('option', { name: 'Local' }).waitFor();
    await page.keyboard.press('Enter');
    await page.keyboard.type(' please');
    await page.keyboard.press('Enter');
    await chat.button('Allow').waitFor();
    await desktop.screenshot(`chat-${displayMode}-approval`);
    await second.evaluate((id) => appStore.openChatSessionFromHistory(id), sessionId);
    await other.button('Allow').waitFor();
    await chat.button('Allow').click();
    await bothShow('It is 42.');
    if (displayMode === 'classic') await chat.transcript.getByText('sum=42', { exact: true }).waitFor();
    assert.equal(await other.button('Allow').count(), 0);
    assert.match(lastRequest(), /Add on \[MENTION_TAB:#Local##[^#]+#\] please.*sum=42/);
    await chat.idle();

    model.expect(run('touch refused')).expect('Left alone.');
    await chat.say('Touch it');
    await other.button('Deny').click();
    await bothShow('Left alone.');
    assert.equal(await chat.button('Deny').count(), 0);
    await chat.idle();

    model.expect(['Thinking aloud', new Pause()]);
    await chat.say('Take long');
    await bothShow('Thinking aloud');
    await chat.say('too early');
    assert.equal(await chat.editor.innerText(), 'too early');
    await chat.button('Stop').click();
    await chat.idle();

    await chat.button('Normal').click();
    await chat.button('Add to queue').click();
    await chat.say('second');
    await chat.say('third');
    const cards = chat.panel.getByRole('listitem');
    await cards.first().hover();
    await page.mouse.down();
    const target = (await cards.last().boundingBox())!;
    await waitFor('the slot', async () => {
      await page.mouse.move(target.x + 50 + Math.random() * 20, target.y + target.height + 4, { steps: 3 });
      return (await chat.panel.locator('[data-drop-at-end]').count()) > 0;
    });
    await desktop.screenshot(`chat-${displayMode}-queue`);
    await page.mouse.up();
    await cards.nth(1).getByRole('button').press('Alt+ArrowUp');
    assert.deepEqual(await cards.allInnerTexts(), ['$ third', '$ second', '$ too early']);
    model.expect('One.').expect('Two.').expect('Three.');
    await chat.button('Run queue').click();
    await bothShow('Three.');
    assert.match(lastRequest(), /third.*One\..*second.*Two\..*too early/);
    await chat.idle();

    await chat.editor.press('Control+f');
    await chat.panel.getByPlaceholder('Find in current chat...').fill('left alone');
    await chat.panel.locator('[data-match="active"]').getByText('Left alone.').waitFor();
    await desktop.screenshot(`chat-${displayMode}-find`);
    await page.keyboard.press('Escape');
    await chat.button('⇥ Bottom').click();

    await chat.button('Rollback and re-edit').last().click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Rollback' }).click();
    await chat.editor.getByText('too early').waitFor();
    await other.transcript.getByText('Three.').waitFor({ state: 'detached' });

    await chat.button('Branch from here').last().click();
    await page.waitForFunction((id) => appStore.chat.activeSessionId !== id, sessionId);
    await chat.transcript.getByText('Two.').click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Rename' }).click();
    await page.getByRole('dialog').getByRole('textbox').fill('Fork');
    await page.keyboard.press('Enter');
    await chat.button('Fork').waitFor();
    await chat.button('Close').last().click();
    await chat.button('Chat History').click();
    await page.getByPlaceholder('Search session names...').waitFor();
    await desktop.screenshot(`chat-${displayMode}-history`);
    await page.keyboard.type('for');
    await page.getByRole('dialog').getByRole('button', { name: /^Fork/ }).click();
    await chat.button('Fork').waitFor();
    await chat.transcript.getByText('Two.').waitFor();
    assert.equal(await chat.editor.innerText(), 'too early');
  });
}
