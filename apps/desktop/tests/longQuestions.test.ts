import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import type { Locator } from 'playwright-core';
import { CHAT_SETTINGS, chatOf } from './drivers/chatDriver.ts';

test('a command that is longer than its panel is read from its beginning, and scrolling to its answers lasts', async (t) => {
  const { page, model } = await startDesktop(t, { settings: CHAT_SETTINGS });
  const chat = chatOf(page);
  const shows = async (part: Locator, isWanted: boolean) => {
    await part.waitFor();
    await waitFor(`${part} ${isWanted ? 'in' : 'out of'} sight`, async () => {
      const [view, box] = await Promise.all([chat.transcript.boundingBox(), part.boundingBox()]);
      return (box!.y >= view!.y && box!.y + box!.height <= view!.y + view!.height) === isWanted;
    });
  };
  const ask = (command: string) =>
    model.expect([{ call: 'exec_command', args: { tabIdOrName: 'Local', command } }]);
  ask(`uptime; ${'\n'.repeat(60)}: hidden`);
  ask(`uptime beginning\n${': step\n'.repeat(60)}: end`);
  model.expect('Done.\n\n'.repeat(60));

  await chat.say('Go');
  const question = chat.transcript.getByRole('alert');
  await shows(question.getByText('uptime;'), true);
  await shows(chat.button('Allow'), true);
  await chat.ready('Allow').click();

  const header = question.getByRole('button', { name: /^Ask/i });
  await shows(header.last(), true);
  await shows(chat.button('Allow').last(), false);
  await chat.transcript.hover();
  await page.mouse.wheel(0, 10_000);
  await shows(chat.button('Allow').last(), true);
  // The composer takes a part of the panel.
  await chat.editor.click();
  await page.keyboard.insertText('a\nb\nc\nd');
  await chat.frames();
  await shows(chat.button('Allow').last(), true);
  await chat.ready('Allow').last().click();
  await shows(chat.transcript.getByText('Done.').last(), true);
});
