import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startDesktop } from '@tovrel/testing/desktop/startDesktop.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { waitFor } from '@tovrel/testing/desktop/waitFor.ts';
import { descendantsOf, livingProcesses } from '@tovrel/testing/livingProcesses.ts';
import { Pause } from '@tovrel/testing/model/scriptedModel.ts';
import { dayWorkIn, prepareDayWork } from './drivers/dayWork.ts';

/** How often each of the three is killed; TOVREL_KILLS=10 makes a longer trial of it. */
const KILLS = Number(process.env.TOVREL_KILLS ?? 1);

async function killAndStartAgain(desktop: TestDesktop, pid: number): Promise<void> {
  const family = new Set(descendantsOf(desktop.host.pid).map((member) => member.pid));
  process.kill(pid, 'SIGKILL');
  await desktop.host.exited;
  // The browser's crash handlers have left the family, but name the home.
  const left = () =>
    livingProcesses().filter(
      ({ pid, commandLine }) => family.has(pid) || commandLine.includes(desktop.home.path),
    );
  await waitFor('every process to end', () => left().length === 0).catch(() => assert.deepEqual(left(), []));
  await desktop.start();
}

const KILLERS: Record<string, (desktop: TestDesktop) => Promise<void>> = {
  host: (desktop) => killAndStartAgain(desktop, desktop.host.pid),
  browser(desktop) {
    const browser = descendantsOf(desktop.host.pid).find(({ commandLine }) => commandLine.includes('--app='));
    return killAndStartAgain(desktop, browser!.pid);
  },
  async page(desktop) {
    desktop.expectProblem(/A page has crashed/);
    const crashed = desktop.page.waitForEvent('crash');
    for (const { pid, commandLine } of descendantsOf(desktop.host.pid))
      if (commandLine.includes('--type=renderer')) process.kill(pid, 'SIGKILL');
    await crashed;
    await desktop.attach();
  },
};

for (const [victim, kill] of Object.entries(KILLERS)) {
  const timeout = KILLS * 300_000;
  test(`SIGKILL of the ${victim} in the middle of work loses nothing that was stored`, {
    timeout,
  }, async (t) => {
    const desktop = await startDesktop(t, { prepare: prepareDayWork });
    const [tabIds, chatIds] = [[] as string[], [] as string[]];
    for (let round = 0; round < KILLS; round++) {
      const work = dayWorkIn(desktop, desktop.page);
      const tabId = await work.openTab('while :; do cat service.log; sleep 0.1; done');
      tabIds.push(tabId);
      chatIds.push(await work.ask(`Question ${round}.`, [`Answer ${round}.`]));
      await work.untilAnswered(chatIds[round]!);
      await desktop.page.evaluate((limit) => appStore.setRecursionLimit(limit), 300 + round);
      await waitFor('the tab to be stored', () =>
        desktop.home.read('terminal-tabs-state.json').includes(tabId),
      );

      const midAnswer = new Pause();
      await work.showMonitor();
      await work.ask(`Unfinished ${round}.`, ['Half', midAnswer, ' of it.']);
      await midAnswer.reached;
      await work.copyFolder(tabId);
      await kill(desktop);
      midAnswer.release();

      const found = await desktop.page.evaluate(
        async (chatIds) => ({
          limit: appStore.settings?.recursionLimit,
          tabIds: appStore.terminalTabs.map(({ id }) => id),
          chats: await Promise.all(chatIds.map((id) => korvash.agent.getUiMessages(id))),
        }),
        chatIds,
      );
      assert.equal(found.limit, 300 + round);
      assert.deepEqual(found.tabIds.slice(1), tabIds);
      for (const [index, messages] of found.chats.entries())
        assert.match(JSON.stringify(messages), new RegExp(`Question ${index}.*Answer ${index}`));
      // A tab that has outlived its page is still being flooded.
      await desktop.page.evaluate((id) => korvash.terminal.write(id, '\x03'), tabId);
    }
  });
}
