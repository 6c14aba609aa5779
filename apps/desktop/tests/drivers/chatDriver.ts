import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import type { Page } from 'playwright-core';

export const CHAT_SETTINGS = {
  commandPolicyMode: 'standard',
  experimental: { taskFinishGuardEnabled: false },
} as const;

export type MessageSketch = Partial<UiMessage>;

/** A window's chat panel, as its user finds the things in it. */
export function chatOf(page: Page) {
  const panel = page.locator('.chat-panel');
  const editor = panel.locator('.rich-input-editor');
  const transcript = panel.getByRole('region', { name: /^(Transcript|对话记录)$/ });
  const button = (name: string) => panel.getByRole('button', { name, exact: true });
  /** The same once it takes a press. */
  const ready = (name: string) => button(name).and(page.locator(':not([aria-disabled])'));
  const activeTab = panel.locator('.panel-tab[data-active]');
  const activeTitle = () => activeTab.locator('.panel-tab__label').getAttribute('title');
  return {
    activeTab,
    activeTitle,
    panel,
    editor,
    transcript,
    button,
    ready,
    async say(text: string) {
      await editor.click();
      await page.keyboard.insertText(text);
      await page.keyboard.press('Enter');
    },
    async reopen(title: string) {
      const history = page.getByRole('dialog', { name: 'Chat History' });
      await button('Chat History').click();
      await history.getByPlaceholder('Search session names...').fill(title);
      await history.getByText(title, { exact: true }).click();
      await history.waitFor({ state: 'detached' });
    },
    /** The title, and the text of every row and card that is drawn. */
    shown: async () =>
      [await activeTitle(), ...(await panel.locator('.chat-row, .chat-overlay').allTextContents())].join(
        '\n',
      ),
    /** As another program would. */
    copyPicture: () =>
      page.evaluate(async () => {
        const canvas = new OffscreenCanvas(300, 200);
        canvas.getContext('2d')!.fillRect(0, 0, 300, 200);
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })]);
      }),
    idle: () => page.waitForFunction(() => !appStore.chat.activeSession?.isSessionBusy),
    frames: (count = 3) =>
      page.evaluate(async (count) => {
        for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
      }, count),
    /** Puts a transcript into the window alone. The messages are the assistant's texts "m0", "m1"… unless they say otherwise. */
    show: (sketches: MessageSketch[]) =>
      page.evaluate((sketches) => {
        const defaults = { role: 'assistant', type: 'text', content: '', timestamp: 0 } as const;
        appStore.chat.activeSession!.replaceMessages(
          sketches.map((sketch, index) => ({ ...defaults, id: `m${index}`, ...sketch })),
        );
      }, sketches),
    append: (messageId: string, content: string) =>
      page.evaluate(
        (chunk) =>
          appStore.chat.handleUiUpdate({
            type: 'APPEND_CONTENT',
            sessionId: appStore.chat.activeSessionId!,
            ...chunk,
          }),
        { messageId, content },
      ),
  };
}
