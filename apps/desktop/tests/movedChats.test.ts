import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';
import { workspaceOf } from './drivers/workspaceDriver.ts';

test('a chat takes its draft, its queue and its Stop button along, into another window, home and over a restart', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS });
  const { page, model } = desktop;
  const main = workspaceOf(page);
  const chat = chatOf(page);
  const working = new Pause();
  model.expect(['Half', working]);
  await chat.say('Work');
  await working.reached;
  await chat.button('Normal').click();
  await chat.say('Then this');
  await chat.panel.getByRole('listitem').getByText('Then this').waitFor();
  await page.keyboard.type('and later');

  const window = await desktop.openWindow(() => main.drag(chat.activeTab, main.zone('detach')));
  await main.showing('chat', []);
  const there = chatOf(window);
  await there.editor.getByText('and later').waitFor();
  assert.equal(await window.title(), 'Work – Tovrel');
  await there.panel.getByRole('listitem').getByText('Then this').waitFor();
  await there.button('Stop').click();
  await there.idle();
  assert.equal(await main.button('Chat · New Chat Session').getAttribute('data-count'), '0');

  // The queue has stopped with the task, and goes on only from here.
  model.expect('Done.');
  await there.editor.fill('');
  await there.button('Run queue').click();
  await there.transcript.getByText('Done.').waitFor();
  await there.idle();
  assert.equal(model.mainRequests.length, 2);
  await there.button('Queue').click();

  const workingAgain = new Pause();
  model.expect(['Half', workingAgain]);
  await there.say('Once more');
  await workingAgain.reached;
  await window.keyboard.type('typed last');
  await window.evaluate(() => void korvash.windowControls.close());
  await waitFor('one window', () => desktop.pages.length === 1);
  await main.button('Chat · New Chat Session').click();
  await chat.button('Stop').click();
  await chat.idle();
  await chat.editor.getByText('typed last').waitFor();

  // Whoever starts a task, the window that shows the chat can stop it.
  const workingForOthers = new Pause();
  model.expect(['Half', workingForOthers]);
  const remote = await desktop.connect();
  const sessionId = await page.evaluate(() => appStore.chat.activeSessionId);
  const task = remote.request('agent:startTask', { sessionId, userInput: 'From afar' }).catch(() => {});
  await workingForOthers.reached;
  await chat.editor.fill('');
  await chat.button('Stop').click();
  await chat.idle();
  await task;
  await remote.close();

  // Each chat has a composer of its own, also when its window is gone at the end.
  await page.keyboard.type('for the first');
  await chat.button('New session').click();
  await chat.editor.getByText('for the first').waitFor({ state: 'detached' });
  await page.keyboard.type('for the second');
  await desktop.openWindow(() => main.drag(chat.activeTab, main.zone('detach')));
  await chat.editor.getByText('for the first').waitFor();
  await desktop.restart();
  const again = chatOf(desktop.page);
  const drafts = new Set<string>();
  for (const tab of await again.panel.locator('.panel-tab').all()) {
    await tab.click();
    drafts.add(await again.editor.innerText());
  }
  assert.deepEqual(drafts, new Set(['for the first', 'for the second']));
});

test('a chat that was not shown since the start tells that it asks, and is answered in another window', async (t) => {
  const desktop = await startDesktop(t, { settings: CHAT_SETTINGS });
  const { page, model } = desktop;
  const main = workspaceOf(page);
  const chat = chatOf(page);
  model.expect([{ call: 'exec_command', args: { tabIdOrName: 'Local', command: 'uptime' } }]);
  await chat.say('Since when is it up?');
  await chat.button('Allow').waitFor();
  await chat.button('New session').click();
  await desktop.reload();

  assert.equal(await page.title(), 'A question waits – Tovrel');
  const asking = chat.panel.locator('.panel-tab', { hasText: 'Since' });
  await asking.getByTitle('running, waits for you').waitFor();
  const isRead = await page.evaluate(() => appStore.chat.sessions.map((session) => session.isRead));
  assert.deepEqual(isRead, [false, true]);

  const window = await desktop.openWindow(() => main.drag(asking, main.zone('detach')));
  const there = chatOf(window);
  await there.transcript.getByText('Since when is it up?').waitFor();
  model.expect('Since Monday.');
  await there.ready('Allow').click();
  await there.transcript.getByText('Since Monday.').waitFor();
  await there.idle();
  assert.equal(await page.title(), 'Tovrel');

  await window.evaluate(() => void korvash.windowControls.close());
  await asking.click();
  await chat.transcript.getByText('Since Monday.').waitFor();
  assert.equal(await chat.transcript.getByText('Since when is it up?').count(), 1);
});
