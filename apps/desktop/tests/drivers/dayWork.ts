import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopHome } from '@tovrel/testing/desktop/DesktopHome.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import type { AnswerPart } from '@tovrel/testing/model/scriptedModel.ts';
import type { Page } from 'playwright-core';

const FILES_TO_COPY = 200;

/** Gives a home the log that tabs are flooded with, and a folder to copy. */
export function prepareDayWork({ path }: DesktopHome): void {
  const line = (index: number) => `\x1b[32mINFO\x1b[0m request ${index} took ${index % 251} ms\n`;
  writeFileSync(
    join(path, 'service.log'),
    Array.from({ length: 10_000 }, (_, index) => line(index)).join(''),
  );
  mkdirSync(join(path, 'release'));
  for (let file = 0; file < FILES_TO_COPY; file++)
    writeFileSync(join(path, 'release', `${file}.bin`), Buffer.alloc(20_000, file));
}

/** What a user does all day in one window. */
export function dayWorkIn({ home, model }: TestDesktop, page: Page) {
  return {
    /** A new tab whose shell has been given the line. */
    openTab: (line: string) =>
      page.evaluate(async (line) => {
        const id = appStore.createLocalTab()!;
        await appStore.startTerminalRuntime(appStore.terminalTabs.find((tab) => tab.id === id)!);
        await korvash.terminal.write(id, `${line}\r`);
        return id;
      }, line),

    closeTab: (id: string) => page.evaluate(async (id) => void (await appStore.closeTab(id)), id),

    /** Asks in a new chat, and answers the chat's id without waiting for the model. */
    ask(question: string, answer: AnswerPart[]): Promise<string> {
      model.expect(answer, { session: question });
      return page.evaluate(async (question) => {
        const id = appStore.chat.createSession();
        await appStore.sendChatMessage(id, question);
        return id;
      }, question);
    },

    untilAnswered: (sessionId: string) =>
      page.waitForFunction((id) => appStore.chat.getSessionById(id)?.isSessionBusy === false, sessionId, {
        polling: 50,
      }),

    /** Starts to copy the folder through a tab, and answers the transfer's id. */
    copyFolder: (terminalId: string, targetDirPath = mkdtempSync(join(home.path, 'copy-'))) =>
      page.evaluate(
        async ({ terminalId, home, targetDirPath }) => {
          const { id } = await korvash.filesystem.startTransfer({
            origin: 'user',
            mode: 'copy',
            sourceTerminalId: terminalId,
            sourcePaths: [`${home}/release`],
            targetTerminalId: terminalId,
            targetDirPath,
          });
          return id;
        },
        { terminalId, home: home.path, targetDirPath },
      ),

    showMonitor: () => page.evaluate(() => void appStore.layout.ensurePrimaryPanelForKind('monitor')),
  };
}
