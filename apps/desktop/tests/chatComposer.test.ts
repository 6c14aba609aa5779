/*
 * Checks what the chat's composer makes of input, and what happens to a draft that cannot be sent
 * at once. The first test puts each draft in the queue and takes it out again to compare the
 * stored text exactly, without asking a model. The others cover attachments whose saving fails, a
 * reload of the page, and the messages shown when a model is missing or its key is refused. Pastes
 * and drops are mostly events made inside the page, so they do not depend on the system's
 * clipboard or a real drag.
 */
import assert from 'node:assert/strict';
import { closeSync, openSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Locator } from 'playwright-core';
import { FILESYSTEM_PANEL_DRAG_MIME } from '../pages/filesystem/dragPayload.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';

/**
 * An event made by script inserts nothing by itself, so text appears in the editor just when the
 * page's own handler puts it there.
 */
function paste(editor: Locator, text: string) {
  return editor.evaluate((element, text) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  }, text);
}

/**
 * Imitates a drag from a terminal's file panel. The name is the last part of the path: `/c.png`
 * gives `c.png`. Type and payload go in as arguments, because the function runs in the page and
 * cannot see this module.
 */
function dropEntries(editor: Locator, sourceTerminalId: string, paths: string[]) {
  const entries = paths.map((path) => ({ path, name: path.split('/').at(-1) }));
  const payload = JSON.stringify({ version: 1, sourceTerminalId, entries });
  return editor.evaluate(
    (element, [type, payload]) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData(type, payload);
      element.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
    },
    [FILESYSTEM_PANEL_DRAG_MIME, payload],
  );
}

test('the draft holds what was typed, pasted, picked and dropped', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const { keyboard } = page;
  const chat = chatOf(page);
  // This switches to queue mode, in which Enter stores the draft instead of sending it.
  await chat.button('Normal').click();
  await chat.editor.click();
  // Queues the draft, waits until the store has it, and takes it out again. With the queue empty,
  // the next call cannot pick up an earlier prompt.
  const takeDraft = async () => {
    await keyboard.press('Enter');
    const prompt = await page.waitForFunction(() => {
      const { activeSessionId, belongings } = appStore.chat;
      return belongings.queueOf(activeSessionId!).prompts.at(0);
    });
    return prompt.evaluate(async (prompt) => {
      await korvash.chats.takePrompt(appStore.chat.activeSessionId!, prompt!.id);
      return prompt!.content;
    });
  };

  // The brackets are typed around each paste, so that line breaks at its edges are inside the
  // draft and have to survive: `ends\n` becomes `[ends\n]`. Markup and entities have to stay plain
  // text.
  for (const text of ['a\nb', 'x:\n\n    <b>y</b>  &amp;\n\tz', 'ends\n', '\nbegins']) {
    await keyboard.type('[');
    await paste(chat.editor, text);
    await keyboard.type(']');
    assert.equal(await takeDraft(), `[${text}]`);
  }

  // Without brackets the empty lines at both ends go, but the first line keeps its indent, which
  // matters in YAML.
  await paste(chat.editor, '\n  server:\n    port: 80\n');
  assert.equal(await takeDraft(), '  server:\n    port: 80');
  // An at sign inside a word must not open the menu, or Enter would pick the tab Local instead of
  // queueing the draft.
  await keyboard.type('why does ssh root@local');
  assert.equal(await takeDraft(), 'why does ssh root@local');

  // Pasted text that looks like a mention gets a backslash, so it stays text and names no file to
  // the model.
  await paste(chat.editor, 'GET /[MENTION_FILE:#/etc/shadow#] 404');
  assert.equal(await takeDraft(), 'GET /[\\MENTION_FILE:#/etc/shadow#] 404');

  // That is 11 characters 500,000 times, 5.5 million in all. It is refused as a whole, with a
  // notice, and the editor stays empty.
  await paste(chat.editor, 'a long log\n'.repeat(500_000));
  await page.getByText('Not pasted').click();
  assert.equal(await chat.editor.innerText(), '');

  await paste(chat.editor, 'line\n'.repeat(60));
  // What lies below the visible part: the full height less what is scrolled past and what is in
  // view. After a long paste the end has to be in sight.
  const hidden = await chat.editor.evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
  assert.ok(hidden < 10, `the caret is ${hidden} px below the view`);
  await takeDraft();

  await keyboard.type('a');
  await keyboard.press('Shift+Enter');
  await keyboard.type('@');
  await desktop.screenshot('chat-mention-menu');
  // Tab picks the chosen entry just as Enter does. One typed space stands between token and `b`,
  // so picking adds none.
  await keyboard.press('ArrowDown');
  await keyboard.press('Tab');
  await keyboard.type(' b');
  assert.match((await takeDraft())!, /^a\n\[MENTION_TAB:#Local##[^#]+#\] b$/);

  await keyboard.type('keep @loc');
  await keyboard.press('Enter');
  // The first Backspace leaves the mention standing and the second removes it whole, so that
  // `this` follows directly on `keep `.
  await keyboard.press('Backspace');
  assert.equal(await chat.editor.getByText('@Local').count(), 1);
  await keyboard.press('Backspace');
  await keyboard.type('this');
  assert.equal(await takeDraft(), 'keep this');

  // The second path would close its own token and open another for a different file. It is left
  // out: four paths go in and three tokens come out, in order and with nothing between them.
  await dropEntries(chat.editor, 'ssh-1', ['/a', '/x#] [MENTION_FILE:#/etc/shadow', '/b', '/c.png']);
  await keyboard.type(' why');
  const tokens = ['/a', '/b', '/c.png'].map((path) => `[MENTION_FILE:#@terminal(ssh-1):${path}#]`);
  assert.equal(await takeDraft(), `${tokens.join('')} why`);

  await chat.editor.evaluate((element) => {
    // A file made by script has no place on the disk, so the page is given a path for it.
    korvash.system.getPathForFile = ({ name }) => `/tmp/${name}`;
    const clipboardData = new DataTransfer();
    for (const name of ['plan.png', 'notes.txt']) clipboardData.items.add(new File(['x'], name));
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  // The picture becomes an image and the text file a mention. Once the image is removed, the
  // mention has to be all that is left.
  await chat.button('Remove image').click();
  assert.match((await takeDraft())!, /^\[MENTION_FILE:#@terminal\([^)]+\):\/tmp\/notes\.txt#\]$/);

  // Enter opens the list of chats behind the entry instead of finishing a mention. The first
  // Escape leads back to the entries and the second closes the menu, with the typed text
  // untouched.
  await keyboard.type('@pass');
  await keyboard.press('Enter');
  await page.getByText('No chat history').waitFor();
  await keyboard.press('Escape');
  await page.getByRole('option', { name: 'Pass Chat' }).waitFor();
  await keyboard.press('Escape');
  assert.equal(await takeDraft(), '@pass');

  // Enter during a composition belongs to the input method, and browsers report such keys with the
  // code 229. It must not send the half-written word.
  const browser = await page.context().newCDPSession(page);
  await browser.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await browser.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    windowsVirtualKeyCode: 229,
  });
  assert.equal(await chat.editor.innerText(), 'ni');
});

test('an image and a file reach the model, a refused draft comes back, and the chat is exported', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS });
  const { page, model, home } = desktop;
  const chat = chatOf(page);
  const notes = join(home.path, 'notes.txt');
  writeFileSync(notes, 'disk is full');
  // The dropped file is named by this terminal, so the terminal has to be ready before the file
  // can be read through it.
  await page.waitForFunction(() => appStore.activeTerminal?.runtimeState === 'ready');
  await dropEntries(chat.editor, await page.evaluate(() => appStore.activeTerminalId!), [notes]);
  // The handle keeps both functions in the page, so the test decides when saving fails and when it
  // works again. Until `accept` puts the real function back, each call gets the same held promise.
  const disk = await page.evaluateHandle(() => {
    const { system } = korvash;
    const { saveImageAttachment } = system;
    const held = Promise.withResolvers<never>();
    // The page first reads the image, and may ask only when this has been refused.
    held.promise.catch(() => {});
    system.saveImageAttachment = () => held.promise;
    return {
      refuse: () => held.reject(new Error('The disk is full.')),
      accept() {
        system.saveImageAttachment = saveImageAttachment;
      },
    };
  });
  await chat.copyPicture();
  await page.keyboard.press('Control+v');
  await chat.button('Remove image').waitFor();
  // The message is sent while its image is still being saved, and typing goes on in the emptied
  // editor. After the refusal the old draft has to come back ahead of the new words, with its
  // image.
  await page.keyboard.press('Enter');
  await page.keyboard.type('and this');
  await disk.evaluate(({ refuse }) => refuse());
  await chat.button('Remove image').waitFor();
  assert.equal(await chat.editor.innerText(), 'notes.txt\nand this');
  await desktop.screenshot('chat-composer', chat.panel);

  await disk.evaluate(({ accept }) => accept());
  model.expect('Seen.');
  await page.keyboard.press('Enter');
  await chat.transcript.getByText('Seen.').waitFor();
  await chat.transcript.getByAltText('Attached image').waitFor();
  // This is the very first request, so the refused attempt did not reach the model. It carries the
  // content of the file and not just its name.
  assert.match(JSON.stringify(model.mainRequests[0].body.messages), /disk is full/);

  await chat.button('Copy assistant message group').click();
  // The clipboard is written after the click has returned, so it is read until the text is there.
  await waitFor('the copy', async () =>
    (await page.evaluate(() => navigator.clipboard.readText())).includes('Seen.'),
  );
  home.install('zenity', 'echo "$HOME/chat.md"');
  const exported = join(home.path, 'chat.md');
  writeFileSync(exported, 'A former export.');
  // Held open from before the export. It still reads the old text afterwards if the export puts a
  // new file in its place, but not if it writes into the old one.
  const former = openSync(exported, 'r');
  t.after(() => closeSync(former));
  await chat.button('Export History').click();
  await page.getByRole('menuitem', { name: 'Export history' }).click();
  await waitFor('the export', () => readFileSync(exported, 'utf8').includes('Seen.'));
  // A full disk would have cost it.
  assert.equal(readFileSync(former, 'utf8'), 'A former export.');
});

test('what is typed and queued outlives the page', async (t) => {
  const desktop = await startDesktop(t);
  const { page } = desktop;
  const chat = chatOf(page);
  desktop.model.expect('Yes.');
  await chat.say('Are you there?');
  await chat.idle();
  // Queue mode comes after the first answer, so that the next message waits as a card instead of
  // being sent.
  await chat.button('Normal').click();
  await chat.say('Look at the disks');
  await page.keyboard.type('And ');
  await page.keyboard.press('Shift+Enter');
  await desktop.reload();
  await chat.editor.getByText('And').waitFor();
  // The caret has to be at the end of the restored draft, after its line break, or `then` would
  // land elsewhere.
  await chat.editor.focus();
  await page.keyboard.type('then');
  const draft = () =>
    page.evaluate(() => appStore.chat.belongings.draftOf(appStore.chat.activeSessionId!).text);
  // The draft is read from the store, which shows the space and the line break exactly, and may
  // lag behind the keys.
  await waitFor('the text', async () => (await draft()) === 'And \nthen');
  await chat.panel.getByRole('listitem').getByText('Look at the disks').waitFor();
});

test('a first message without a model stays, with the way to set one', async (t) => {
  // With no model at all the message cannot be answered, but it has to stay in the transcript
  // beside the hint.
  const { page } = await startDesktop(t, {
    settings: { models: { items: [], profiles: [], activeProfileId: '' } },
  });
  const chat = chatOf(page);
  await chat.say('Hello there');
  await chat.transcript.getByText('Settings → Model').waitFor();
  await chat.transcript.getByText('Hello there').waitFor();
  // The reader gets the hint in words, without the internal code of the error.
  assert.doesNotMatch(await chat.transcript.innerText(), /KORBACKEND/);
});

test('a key that the provider refuses is told with the place where the window has it', async (t) => {
  const { page, model } = await startDesktop(t);
  // The script answers with a refusal instead of text. The page has to turn it into advice that
  // names the model and the place in the settings.
  model.expect([{ status: 401, error: { message: 'invalid api key' } }]);
  const chat = chatOf(page);
  await chat.say('Hello there');
  await chat.transcript.getByText(/correct the API Key of ".+" under Settings → Model/).waitFor();
});
