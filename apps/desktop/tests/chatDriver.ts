/*
 * Drives a window's chat panel for the tests, in two ways. `say` uses mouse and keyboard as a user
 * would, while `show` and `append` write straight into `appStore` within the page, with no model
 * involved. `idle` and `frames` let the window catch up before a test looks at it.
 */
import type { UiMessage } from '@tovrel/shared/chatView.ts';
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
  const transcript = panel.getByRole('region', { name: 'Transcript' });
  const button = (name: string) => panel.getByRole('button', { name, exact: true });
  return {
    panel,
    editor,
    transcript,
    button,
    async say(text: string) {
      await editor.click();
      await page.keyboard.insertText(text);
      await page.keyboard.press('Enter');
    },
    // Holds at once if the session is not busy yet, so wait for a sign of the answer before
    // calling it.
    idle: () => page.waitForFunction(() => !appStore.chat.activeSession?.isSessionBusy),
    frames: (count = 3) =>
      page.evaluate(async (count) => {
        for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
      }, count),
    /** Puts a transcript into the window alone. The messages are the assistant's texts "m0", "m1"… unless they say otherwise. */
    show: (sketches: MessageSketch[]) =>
      page.evaluate((sketches) => {
        const defaults = { role: 'assistant', type: 'text', content: '', timestamp: 0 } as const;
        // The sketch is spread last and so wins over the defaults and the numbered id. A message
        // that `append` is to extend gets an id of its own this way, such as "live".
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
