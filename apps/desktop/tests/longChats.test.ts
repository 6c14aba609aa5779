import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HistorySqliteStore } from '@tovrel/backend/services/history/HistorySqliteStore.ts';
import { resolveHistoryStoragePaths } from '@tovrel/backend/services/history/storagePaths.ts';
import { UIHistoryService } from '@tovrel/backend/services/history/UIHistoryService.ts';
import type { DesktopHome } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { chatOf } from './drivers/chatDriver.ts';
import { storedPanels } from './drivers/standInWindow.ts';

const OUTPUT = '14:09:41 web-01 api[48211]: no space left on device\n'.repeat(600);
/** Of the huge one more than a page may leave unread before the host cuts it off. */
const COMMANDS = { huge: 4500, long: 200, short: 1 };

function storeChats({ userDataDir }: DesktopHome): void {
  const store = new HistorySqliteStore({ filePath: resolveHistoryStoragePaths(userDataDir).sqliteDbPath });
  const views = new UIHistoryService({ store });
  for (const [id, count] of Object.entries(COMMANDS)) {
    views.recordEvent(id, { type: 'user_input', messageId: id, content: `A ${id} one`, inputKind: 'normal' });
    for (let index = 1; index <= count; index++) {
      if (index % 20 === 0) {
        const question = { messageId: `${id}-ask-${index}`, content: `Look again at ${index}` };
        views.recordEvent(id, { type: 'user_input', ...question, inputKind: 'normal' });
      }
      const commandId = `${id}-${index}`;
      const command = { messageId: commandId, commandId, command: `log ${index}`, tabName: 'web-01' };
      views.recordEvent(id, { type: 'command_started', ...command, isNowait: false });
      views.recordEvent(id, { type: 'command_finished', ...command, exitCode: 0, outputDelta: OUTPUT });
    }
  }
  views.dispose();
  store.close();
}

test('a chat of any length opens at its end and grows to its beginning, and one that nobody looks at is not read', async (t) => {
  const settings = storedPanels({ chat: ['short', 'long', 'huge'], terminal: [] });
  const desktop = await startDesktop(t, { settings, prepare: storeChats });
  const { page, model } = desktop;
  const chat = chatOf(page);
  const loadedAt = await page.evaluate(() => performance.timeOrigin);
  await chat.transcript.getByText('log 4500').waitFor();
  const read = () =>
    page.evaluate(() => appStore.chat.sessions.filter(({ isRead }) => isRead).map(({ title }) => title));
  assert.deepEqual(await read(), ['A huge one']);

  // What stands before the end comes while the user reads and searches, and moves nothing.
  const asked = await page.evaluateHandle(() => {
    const { readTranscript } = korvash.agent;
    const asked: (() => void)[] = [];
    korvash.agent.readTranscript = async (id, beforeId) => {
      if (id === 'long' && beforeId) await new Promise<void>((resolve) => asked.push(resolve));
      return readTranscript(id, beforeId);
    };
    return asked;
  });
  const askedAgain = () => page.waitForFunction((asked) => asked.length === 1, asked);
  const takePart = async () => {
    await asked.evaluate((asked) => asked.pop()!());
    await askedAgain();
    await chat.frames();
  };
  await chat.panel.locator('.panel-tab', { hasText: 'A long one' }).click();
  await askedAgain();
  const seen = chat.transcript.getByText('log 190');
  await chat.transcript.getByText('log 200').waitFor();
  await chat.transcript.hover();
  while (!(await seen.isVisible())) await page.mouse.wheel(0, -300);
  await chat.frames(20);
  const place = await seen.boundingBox();
  await takePart();
  assert.deepEqual(await seen.boundingBox(), place);

  await page.keyboard.press('Control+f');
  await page.keyboard.type('again at');
  await page.keyboard.press('Enter');
  const result = chat.panel.getByRole('search').getByText(/^\d+\/\d+$/);
  await result.getByText('2/7').waitFor();
  const target = await chat.transcript.getByText('Look again at 100').boundingBox();
  await takePart();
  await result.getByText('5/10').waitFor();
  assert.deepEqual(await chat.transcript.getByText('Look again at 100').boundingBox(), target);

  // The beginning is the chat's, and not that of what is there already.
  await chat.button('⇤ Top').click();
  await asked.evaluate(async (asked) => {
    while (appStore.chat.activeSession!.earlierCount > 0) {
      asked.pop()?.();
      await new Promise(requestAnimationFrame);
    }
  });
  await chat.transcript.getByText('A long one').waitFor();

  model.expect('Trim it.');
  await chat.say('And now?');
  await chat.transcript.getByText('Trim it.').waitFor();
  assert.deepEqual(await read(), ['A long one', 'A huge one']);
  assert.equal(await page.evaluate(() => performance.timeOrigin), loadedAt);
});
