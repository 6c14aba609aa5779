/*
 * Kills one process of a desktop whose two windows are busy, and checks that what had reached the
 * disk is still there afterwards. Each round prepares its killer first, loads both windows through
 * getBusy, waits for tabs and layout to be stored, starts copies and tab changes, and only then
 * kills. Settings, layout, chats, tabs and copied files are compared next. The rounds of one test
 * share a desktop, so each closes its extra tabs for the one after it.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { BACKEND_SETTINGS_FILE } from '@tovrel/testing/desktop/DesktopHome.ts';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { descendantsOf, processesNaming } from '@tovrel/testing/livingProcesses.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { TEST_LIMIT_MS } from '@tovrel/testing/timeLimits.ts';
import type { Page } from 'playwright-core';
import { dayWorkIn, prepareDayWork } from './drivers/dayWork.ts';
import { outline, row, treeOf } from './drivers/layoutSketch.ts';

/** How often each victim is killed; TOVREL_KILLS=10 makes a longer trial of it. */
const KILLS = Number(process.env.TOVREL_KILLS ?? 1);
const TABS_PER_WINDOW = 10;

/**
 * When the wait times out, the assertion prints the processes that are left, which says more than
 * a timeout would. If they have ended by then, it passes.
 */
async function untilNothingRuns({ home }: TestDesktop): Promise<void> {
  const left = () => processesNaming(home.path);
  await waitFor('every process to end', () => left().length === 0).catch(() => assert.deepEqual(left(), []));
}

/**
 * The host's exit is awaited even when the browser was the victim, so the host has to end by
 * itself once its browser is gone. The new start comes only after the last process of the old run
 * has ended.
 */
async function killAndStartAgain(desktop: TestDesktop, pid: number): Promise<void> {
  process.kill(pid, 'SIGKILL');
  await desktop.host.exited;
  await untilNothingRuns(desktop);
  await desktop.start();
}

/** Each finds its victim while the desktop is still at rest, and answers what kills it and sees it come back. */
const KILLERS: Record<string, (desktop: TestDesktop, second: Page) => Promise<() => Promise<unknown>>> = {
  host: async (desktop) => () => killAndStartAgain(desktop, desktop.host.pid),
  async browser(desktop) {
    const browser = descendantsOf(desktop.host.pid).find(({ commandLine }) => commandLine.includes('--app='));
    return () => killAndStartAgain(desktop, browser!.pid);
  },
  async "main window's page"(desktop) {
    const pid = await desktop.rendererOf(desktop.page);
    return () => desktop.killPage(desktop.page, pid);
  },
  async "second window's page"(desktop, second) {
    const pid = await desktop.rendererOf(second);
    return () => desktop.killPage(second, pid);
  },
};

/** Brings a window into the middle of its work: tabs that are flooded, an answer that has half arrived. */
async function getBusy(desktop: TestDesktop, page: Page, subject: string, chatShare: number) {
  const work = dayWorkIn(desktop, page);
  // The three shares add up to 100: a chatShare of 31 gives 31, 30 and 39.
  const tree = treeOf(row(['chat', 'terminal', 'monitor'], [chatShare, 30, 70 - chatShare]));
  await page.evaluate((tree) => appStore.layout.applyTree(tree), tree);
  const answered = await work.ask(`Question ${subject}.`, [`Answer ${subject}.`]);
  await work.untilAnswered(answered);
  // The answer stops here after "Half" and stays open until the caller releases the pause, so the
  // kill falls into a running answer.
  const midAnswer = new Pause();
  const unanswered = await work.ask(`Question ${subject}.`, ['Half', midAnswer, ' of it.']);
  const lines = Array.from({ length: TABS_PER_WINDOW }, () => 'cat service.log');
  // The first tab never stops writing, while the other nine print the file once.
  lines[0] = 'while :; do cat service.log; sleep 0.1; done';
  const tabIds = await Promise.all(lines.map(work.openTab));
  await midAnswer.reached;
  return { work, tree, answered, unanswered, midAnswer, tabIds };
}

/** Everything that the windows show, by its id. */
async function shownIn({ pages }: TestDesktop): Promise<Set<string>> {
  const shown = await Promise.all(
    pages.map((page) => page.evaluate(() => appStore.collectAssignedTabsByKind())),
  );
  return new Set(shown.flatMap(({ chat, terminal }) => [...chat, ...terminal]));
}

for (const [victim, prepareToKill] of Object.entries(KILLERS)) {
  test(`SIGKILL of the ${victim} in the middle of work loses nothing that was stored`, {
    timeout: KILLS * TEST_LIMIT_MS,
  }, async (t) => {
    const desktop = await startDesktop(t, { prepare: prepareDayWork });
    const { home } = desktop;
    const answeredIds: string[] = [];
    const workAndKill = async (round: number) => {
      const main = desktop.page;
      // A window is opened only if there is no second one yet; a later round takes the one that
      // came back.
      const second = desktop.pages.find((page) => page !== main) ?? (await desktop.openWindow());
      const kill = await prepareToKill(desktop, second);
      const remote = await desktop.connect();
      // The limit differs in each round, 300 and then 301, so a value left over from the round
      // before cannot pass.
      await main.evaluate((limit) => appStore.setRecursionLimit(limit), 300 + round);
      const [inMain, inSecond] = await Promise.all([
        getBusy(desktop, main, `A${round}`, 30 + round),
        getBusy(desktop, second, `B${round}`, 30),
      ]);
      answeredIds.push(inMain.answered, inSecond.answered);
      const chatsInMain = [inMain.answered, inMain.unanswered];
      // Only what is in the files before the kill can be demanded after it. The layout is checked
      // for the main window's ids alone, the tabs file for those of both windows.
      await waitFor('tabs and layout to be stored', () => {
        const tabs = home.read('terminal-tabs-state.json');
        const layout = JSON.stringify(JSON.parse(home.read(BACKEND_SETTINGS_FILE)).layout.v2);
        return (
          [...inMain.tabIds, ...inSecond.tabIds].every((id) => tabs.includes(id)) &&
          [...inMain.tabIds, ...chatsInMain].every((id) => layout.includes(id))
        );
      });

      const copies = () => globSync(join(home.path, 'copy-*/release/*'));
      // Copies of earlier rounds are still in the home folder, so the wait below looks for growth
      // and not for a first file.
      const copiedBefore = copies().length;
      // The victim dies while folders are copied and tabs open and close, in both windows.
      const changes = [inMain, inSecond].flatMap(({ work, tabIds }) => [
        work.copyFolder(tabIds[0]!),
        work.openTab('cat service.log'),
        ...tabIds.splice(TABS_PER_WINDOW / 2).map(work.closeTab),
      ]);
      // This is attached before the kill because calls under way may be rejected when their page
      // or host dies, and an unhandled rejection would fail the test.
      const settled = Promise.allSettled(changes);
      await waitFor('the first copied file', () => copies().length > copiedBefore);
      await kill();
      await settled;
      for (const { midAnswer } of [inMain, inSecond]) midAnswer.release();

      // The page is taken from the desktop again, since the one in main may have died with the old
      // browser.
      const found = await desktop.page.evaluate(
        async (chatIds) => ({
          limit: appStore.settings?.recursionLimit,
          root: appStore.layout.tree.root,
          chats: await Promise.all(chatIds.map((id) => korvash.agent.getUiMessages(id))),
        }),
        answeredIds,
      );
      assert.equal(found.limit, 300 + round);
      assert.equal(outline(found.root, 'kind'), outline(inMain.tree.root, 'kind'));
      // The back reference ties each answer to its own question: "Question A0" has to be followed
      // by "Answer A0", not by "Answer B0".
      for (const messages of found.chats)
        assert.match(JSON.stringify(messages), /Question (\w+)\..*Answer \1\./);
      // Each tabIds is down to its first five by now, as splice took the other five to be closed.
      // Those and the newly opened tab are left out, because the kill may have come before or
      // after their change. That makes 5 + 5 tabs and 2 chats.
      const stored = new Set([...inMain.tabIds, ...inSecond.tabIds, ...chatsInMain]);
      assert.deepEqual(stored.difference(await shownIn(desktop)), new Set());
      // A file that the copy never reached is not missed, but one that exists under its final name
      // has to be whole.
      for (const path of copies())
        assert.deepEqual(readFileSync(path), readFileSync(join(home.path, 'release', basename(path))));

      await remote.close();
      // The next round begins with one tab, as this one did.
      await desktop.page.evaluate(() =>
        Promise.all(appStore.terminalTabs.slice(1).map(({ id }) => appStore.closeTab(id))),
      );
    };
    for (let round = 0; round < KILLS; round++) await t.test(`kill ${round + 1}`, () => workAndKill(round));
    // An ordinary stop must leave no process behind either.
    await desktop.stop();
    await untilNothingRuns(desktop);
  });
}
