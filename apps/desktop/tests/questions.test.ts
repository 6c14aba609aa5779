/*
 * Checks that a press or a letter meant for one thing does not set off another that has just
 * appeared: in questions about commands, at the chat's buttons, on closing a chat and in the file
 * editor. The first two tests aim at screen positions with the display's pointer and use
 * `holdFirstSeconds` to stretch the short time in which a new button ignores clicks. A scripted
 * model plays the agent, and a `Pause` in its answer keeps it at work until the test goes on.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import type { Page } from 'playwright-core';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { showLayout } from './drivers/filesDriver.ts';
import { treeOf } from './drivers/layoutSketch.ts';
import { screenPointerOf } from './drivers/screenPointer.ts';
import type { Point } from './drivers/workspaceDriver.ts';

await requireDisplay();

const run = (command: string) => [{ call: 'exec_command', args: { tabIdOrName: 'Local', command } }];

/**
 * Keeps the first second of every question from beginning, however slow the machine is: the browser does not tell that it
 * has drawn one. Answers what lets it tell.
 */
async function holdFirstSeconds(page: Page): Promise<() => Promise<void>> {
  // The function that ends the hold lives in the page and cannot be sent over as a value, so a
  // handle to it is kept and called later.
  const held = await page.evaluateHandle(() => {
    const Observer = globalThis.IntersectionObserver;
    const waiting = new Map<IntersectionObserver, () => void>();
    let isHeld = true;
    // Observers made before this point are not held, so the hold must begin before the question in
    // view is drawn.
    globalThis.IntersectionObserver = class extends Observer {
      constructor(tell: IntersectionObserverCallback, options?: IntersectionObserverInit) {
        super((entries) => {
          // Keeps one report for each observer; a later one replaces an earlier one that is still
          // waiting.
          if (isHeld) waiting.set(this, () => tell(entries, this));
          else tell(entries, this);
        }, options);
      }
      /**
       * Without this the page could fetch the held entries by itself.
       */
      override takeRecords() {
        return isHeld ? [] : super.takeRecords();
      }
      override disconnect() {
        // A question that has gone meanwhile must not be reported when the hold ends.
        waiting.delete(this);
        super.disconnect();
      }
    };
    return () => {
      // Comes first, because observers made during the hold live on and must report directly from
      // now on. New ones get the browser's own class again, and then the waiting reports are
      // delivered.
      isHeld = false;
      globalThis.IntersectionObserver = Observer;
      for (const tell of waiting.values()) tell();
    };
  });
  return () => held.evaluate((letTell) => letTell());
}

/**
 * Three pixels aside: still on the same button, but not the very same spot, as with a hand that
 * moves a little.
 */
const nearby = ({ x, y }: Point) => ({ x: x + 3, y });

test('a click on "Allow" never allows the command that has just taken the place of another', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS, display: true });
  const { page, model, display } = desktop;
  const chat = chatOf(page);
  // Longer than the panel, so that all questions have their buttons at the same place.
  model.expect(`${'A long answer.\n\n'.repeat(60)}End.`);
  await chat.say('Tell me');
  await chat.transcript.getByText('End.').waitFor();
  await chat.idle();

  // An allowed command leads to the next turn, so the three questions follow one another and
  // `Done.` comes after the third.
  for (const name of ['first', 'second', 'third']) model.expect(run(`echo ${name}`));
  model.expect('Done.');
  await chat.say('Go');
  const pointer = await screenPointerOf(desktop, page);
  const isShown = (name: string) => chat.transcript.getByRole('alert').getByText(`echo ${name}`).waitFor();
  const ready = chat.ready('Allow');
  // Marked as disabled for assistive technology but enabled for the browser: such a button still
  // receives the click, and the page has to ignore it.
  const early = chat.button('Allow').and(page.locator('[aria-disabled]:enabled'));
  await ready.waitFor();
  const windowTitle = () => display.xdotool('getactivewindow', 'getwindowname');
  await waitFor('the question in the title', async () =>
    (await windowTitle()).startsWith('A question waits'),
  );
  // Begins when the first question is ready, so the second one is the first to be held.
  let letPass = await holdFirstSeconds(page);
  const place = await pointer.clickOn(ready);
  await isShown('second');
  // Two more clicks where "Allow" was pressed. Had one of them counted, the second question would
  // be gone and `early` would not be found.
  for (let click = 0; click < 2; click++) await pointer.click(nearby(place));
  await early.waitFor();
  await letPass();
  await ready.waitFor();

  letPass = await holdFirstSeconds(page);
  // This time the question is answered past the window, so the third one appears under a pointer
  // that has not clicked just before.
  await page.evaluate(() => {
    const { metadata, backendMessageId } = appStore.chat.activeSession!.messages.findLast(
      ({ type }) => type === 'ask',
    )!;
    return korvash.agent.replyMessage(metadata?.approvalId ?? backendMessageId!, { decision: 'allow' });
  });
  await isShown('third');
  await pointer.click(place);
  await early.waitFor();
  await letPass();
  // After the hold a click counts again, and `Done.` shows that the third command was allowed.
  await ready.click();
  await chat.transcript.getByText('Done.').waitFor();
  await waitFor('the usual title', async () => !(await windowTitle()).includes('question'));
});

test('what starts work never comes under the second press on "Stop" or "Add to queue"', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS, display: true });
  const { page, model, display } = desktop;
  const chat = chatOf(page);
  const pointer = await screenPointerOf(desktop, page);
  const stop = chat.button('Stop');
  // Returns once the model has reached the pause, so the agent is surely in the middle of its
  // answer. `release` lets that answer end.
  const startTask = async () => {
    const answer = new Pause();
    model.expect(['Thinking aloud', answer]);
    await chat.say('Work');
    await answer.reached;
    return answer;
  };
  // A press that had sent the text would have changed the editor or made the session busy.
  const untouched = async (text: string) => {
    await chat.frames();
    assert.equal(await chat.editor.innerText(), text);
    assert.equal(await page.evaluate(() => appStore.chat.activeSession!.isSessionBusy), false);
  };

  await startTask();
  await page.keyboard.type('restart the data');
  const place = await pointer.clickOn(stop);
  await chat.idle();
  // The second half of a double click on "Stop", landing on whatever has taken its place while a
  // prompt stands ready in the editor.
  await pointer.click(nearby(place));
  await untouched('restart the data');

  // One click is enough when the answer ends just before it.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  const answer = await startTask();
  await page.keyboard.type('restart the data');
  // The answer ends by itself before the click, so a click meant for "Stop" comes too late.
  answer.release();
  await chat.idle();
  await pointer.click(place);
  await untouched('restart the data');

  // By keyboard, and with prompts in the queue.
  await chat.button('Normal').click();
  // Held before the click, so that what appears once the prompt is queued stays in its first
  // second while the second click lands.
  const letPass = await holdFirstSeconds(page);
  const addPlace = await pointer.clickOn(chat.button('Add to queue'));
  await chat.panel.getByRole('listitem').getByText('restart the data').waitFor();
  await pointer.click(nearby(addPlace));
  await untouched('');
  await letPass();
  // `void` keeps the page from handing back the promise, which could keep this call waiting for an
  // answer that the `Pause` holds open.
  await page.evaluate(() => void appStore.sendChatMessage(appStore.chat.activeSessionId, 'Work'));
  model.expect(['Thinking aloud', new Pause()]);
  await page.waitForFunction(() => appStore.chat.activeSession!.isThinking);
  await chat.editor.focus();
  await stop.focus();
  // The first Return stops the work; the other two follow at 30 ms and must not start the queued
  // prompt, which is still in the list at the end.
  await display.xdotool('key', '--delay', 30, 'Return', 'Return', 'Return');
  await chat.idle();
  await pointer.click(place);
  await untouched('');
  await chat.panel.getByRole('listitem').getByText('restart the data').waitFor();
});

test('closing a chat whose agent works asks what becomes of that, and what goes on can be seen', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS, uiSettings: { themeId: 'tovrel-light' } });
  const { page, model } = desktop;
  const chat = chatOf(page);
  const closeTab = () => chat.activeTab.getByRole('button', { name: 'Close' }).click();
  // The command needs approval, so the agent is still at work, waiting for the user, when its tab
  // is closed.
  model.expect(run('echo asked'));
  await chat.say('Go');
  await chat.button('Allow').waitFor();
  await closeTab();
  await desktop.screenshot('chat-close-at-work');
  await page.getByRole('button', { name: 'Let It Go On' }).click();
  const sign = chat.panel.getByRole('img', { name: 'At work without a tab: Go' });
  await sign.waitFor();
  await desktop.screenshot('chat-untended');
  // Opening the chat from the message brings back the same question, and the sign goes because the
  // chat has a tab again.
  await page.locator('.toast', { hasText: 'Waits for you' }).getByRole('button', { name: 'Open' }).click();
  await chat.transcript.getByText('echo asked').waitFor();
  await sign.waitFor({ state: 'detached' });
  await closeTab();
  await page.getByRole('button', { name: 'Stop It' }).click();
  // Asks the agent's own records, since the chat has no tab left to look at. A missing snapshot
  // does not count as the end: `undefined === false` is false.
  await waitFor('the end of the work', () =>
    page.evaluate(async () => {
      const [entry] = await korvash.agent.getAllChatHistory();
      const snapshot = await korvash.agent.getSessionSnapshot(entry.id);
      return snapshot?.isBusy === false && !entry.waitsForUser;
    }),
  );
  await sign.waitFor({ state: 'detached' });
  assert.equal(await page.locator('.toast').count(), 0);
});

test('who types on after saving loses neither a letter nor what somebody else has written', async (t) => {
  const desktop = await startDesktop(t, { display: true });
  const { page, display, home } = desktop;
  const path = join(home.path, 'notes.txt');
  writeFileSync(path, 'as opened\n');
  await showLayout(page, treeOf('fileEditor'));
  await page.evaluate(
    (path) => appStore.openFileEditorFromFileSystem(appStore.terminalTabs[0].id, path),
    path,
  );
  const area = page.locator('.file-editor textarea');
  await area.press('Control+Home');
  await display.xdotool('type', 'mine ');
  // Written after the editor has read the file and before it saves, so the save meets a text it
  // does not know.
  writeFileSync(path, 'theirs');
  await display.xdotool('key', 'ctrl+s');
  await page.getByText('has changed since').waitFor();
  // Typed while the question is open. Line ends and spaces would press a button that had taken the
  // focus; here they must land in the text.
  await display.xdotool('type', '--delay', 20, 'and\n\n  more\t ');
  await waitFor('the text', async () => (await area.inputValue()).startsWith('mine and\n\n  more\t '));
  // Neither the save nor the keys typed after it may have replaced the other text.
  assert.equal(readFileSync(path, 'utf8'), 'theirs');
  await desktop.screenshot('editor-replace');
  await page.getByRole('button', { name: 'Replace' }).click();
  await page.getByText('File saved.').waitFor();
  // "Replace" writes what the editor holds now, including what was typed after ctrl+s, in front of
  // the opening text.
  assert.match(readFileSync(path, 'utf8'), /^mine and\n\n {2}more\t as opened/);
});
