import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { BACKEND_SETTINGS_FILE } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import { requireDisplay } from '@tovrel/testing/desktop/VirtualDisplay.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import type { Page } from 'playwright-core';

await requireDisplay();

const SETTINGS = { commandPolicyMode: 'standard', experimental: { taskFinishGuardEnabled: false } } as const;

function chatIn(page: Page, sessionId: string) {
  return page.evaluate((id) => {
    const { title, isSessionBusy, messages } = appStore.chat.getSessionById(id)!;
    return { title, isSessionBusy, messages: JSON.parse(JSON.stringify(messages)) as UiMessage[] };
  }, sessionId);
}

function tabsIn(page: Page) {
  return page.evaluate(() => appStore.terminalTabs.map(({ id, title }) => ({ id, title })));
}

function gist(messages: UiMessage[]) {
  return messages.map(({ id, type, content, metadata }) => [id, type, content, metadata?.output]);
}

test('a chat runs a command after an approval; all see the same, also after a reload and a restart', async (t) => {
  const desktop = await startDesktop(t, { settings: SETTINGS, display: true });
  const { page, model } = desktop;
  const { tabId, sessionId } = await page.evaluate(async () => {
    appStore.createLocalTab();
    await Promise.all(appStore.terminalTabs.map(appStore.startTerminalRuntime));
    return { tabId: appStore.activeTerminalId!, sessionId: appStore.chat.activeSessionId! };
  });
  const second = await desktop.openWindow();
  await second.evaluate((id) => appStore.materializeTransferredTabs('chat', [id]), sessionId);
  const remote = await desktop.connect();
  const eventually = (
    window: Page,
    what: string,
    holds: (chat: Awaited<ReturnType<typeof chatIn>>) => boolean,
  ) =>
    waitFor(what, async () => {
      const chat = await chatIn(window, sessionId);
      return holds(chat) && chat;
    });

  const midAnswer = new Pause();
  model
    .expect([{ call: 'exec_command', args: { tabIdOrName: tabId, command: 'echo sum=$((40+2))' } }])
    .expect(['It is', midAnswer, ' 42.']);
  assert.ok(await page.evaluate((id) => appStore.sendChatMessage(id, 'Add  them'), sessionId));
  const asking = await eventually(second, 'the question', ({ messages }) =>
    messages.some(({ type }) => type === 'ask'),
  );
  assert.ok(asking.isSessionBusy);
  assert.doesNotMatch(JSON.stringify(asking.messages), /sum=42/);
  const question = asking.messages.find(({ type }) => type === 'ask')!;
  await page.evaluate(
    (id) => korvash.agent.replyMessage(id, { decision: 'allow' }),
    question.backendMessageId!,
  );

  // The page reloads in the middle of the answer, and hears the rest of it.
  await eventually(page, 'half the answer', ({ messages }) =>
    messages.some(({ content }) => content === 'It is'),
  );
  await desktop.reload();
  assert.ok((await chatIn(page, sessionId)).isSessionBusy);
  midAnswer.release();
  const chat = await eventually(page, 'the end of the task', ({ isSessionBusy }) => !isSessionBusy);
  assert.equal(chat.title, 'Add them');
  assert.match(chat.messages.find(({ type }) => type === 'command')?.metadata?.output ?? '', /sum=42/);
  assert.equal(chat.messages.findLast(({ type }) => type === 'text')?.content, 'It is 42.');
  assert.match((await page.evaluate((id) => korvash.terminal.getBufferDelta(id, 0), tabId)).data, /sum=42/);

  const elsewhere = await eventually(second, 'the end of the task', ({ isSessionBusy }) => !isSessionBusy);
  const { session } = await remote.call<{ session: { messages: UiMessage[] } }>('session:get', { sessionId });
  assert.deepEqual(
    [gist(elsewhere.messages), gist(session.messages)],
    [gist(chat.messages), gist(chat.messages)],
  );
  const tabs = await tabsIn(page);
  assert.deepEqual(
    tabs.map(({ title }) => title),
    ['Local', 'Local (1)'],
  );
  const { terminals } = await remote.call<{ terminals: typeof tabs }>('terminal:list');
  assert.deepEqual([await tabsIn(second), terminals.map(({ id, title }) => ({ id, title }))], [tabs, tabs]);

  const bounds = { left: 120, top: 90, width: 1111, height: 777 };
  const browserOf = (window: Page) => window.context().newCDPSession(window);
  const before = await browserOf(page);
  const { windowId } = await before.send('Browser.getWindowForTarget');
  await before.send('Browser.setWindowBounds', { windowId, bounds });
  await waitFor(
    'the stored bounds',
    () => JSON.parse(desktop.home.read(BACKEND_SETTINGS_FILE)).layout?.window?.width === bounds.width,
  );
  const moved = (await before.send('Browser.getWindowForTarget')).bounds;

  await desktop.stop();
  const sizes = new Set<string>();
  let isStarting = true;
  const started = desktop.start().finally(() => {
    isStarting = false;
  });
  while (isStarting) {
    const windows = ['search', '--onlyvisible', '--class', 'Tovrel', 'getwindowgeometry'];
    const geometry = await desktop.display.xdotool(...windows).catch(() => '');
    for (const [size] of geometry.matchAll(/\d+x\d+/g)) sizes.add(size);
  }
  await started;
  assert.deepEqual([...sizes], ['1111x777'], 'from its first moment on');
  assert.deepEqual(gist((await chatIn(desktop.page, sessionId)).messages), gist(chat.messages));
  assert.deepEqual(await tabsIn(desktop.page), tabs);
  assert.deepEqual((await (await browserOf(desktop.page)).send('Browser.getWindowForTarget')).bounds, moved);
});

test('a picked image is stored on the host and travels with a small preview', async (t) => {
  const { page, model } = await startDesktop(t, { settings: SETTINGS });
  model.expect('A black bar.');
  const sessionId = await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(2000, 500);
    canvas.getContext('2d')!.fillRect(0, 0, 2000, 500);
    const localFile = new File([await canvas.convertToBlob()], 'bar.png', { type: 'image/png' });
    await appStore.sendChatMessage(null, { text: 'What is it?', images: [{ localFile }] });
    return appStore.chat.activeSessionId!;
  });
  await waitFor('the end of the task', async () => !(await chatIn(page, sessionId)).isSessionBusy);
  const [image] = (await chatIn(page, sessionId)).messages[0]?.metadata?.inputImages ?? [];
  assert.deepEqual([image?.fileName, image?.status], ['bar.png', 'ready']);
  const previewSize = await page.evaluate(async (source) => {
    const preview = Object.assign(new Image(), { src: source });
    await preview.decode();
    return [preview.width, preview.height];
  }, image?.previewDataUrl);
  assert.deepEqual(previewSize, [256, 64]);
});
