import { median } from '@tovrel/shared/util/statistics.ts';
import type { TestDesktop } from '@tovrel/testing/desktop/TestDesktop.ts';
import { managerOf } from '../../apps/desktop/tests/drivers/connectionsDriver.ts';
import { stopCopyingFrames } from '../keyToGlyph.ts';

const KEYS = 120;
/** No multiple of a frame, so that the keys fall on every part of one. */
const KEY_PAUSE_MS = 57;
const STAMP_INTERVAL_MS = 1000;

/** Key to paint in the "Name" field of an SSH connection, in milliseconds, while a task is stamped every second. */
export async function measureFormTyping(desktop: TestDesktop): Promise<number> {
  const { page } = desktop;
  const manager = managerOf(page);
  await stopCopyingFrames(page);
  await manager.open();
  await manager.button('Add').click();
  await manager.field('Name').focus();

  const client = await desktop.connect();
  const tasks = await page.evaluate(() => appStore.settings!.automation.scheduledTasks);
  let stamping: Promise<unknown> = Promise.resolve();
  const stamper = setInterval(() => {
    const stamped = {
      id: 'stamped',
      name: 'stamped',
      cron: '* * * * *',
      lastRunAt: new Date().toISOString(),
    };
    stamping = client.call('settings:set', {
      settings: { automation: { scheduledTasks: [...tasks, stamped] } },
    });
  }, STAMP_INTERVAL_MS);

  const times = await page.evaluateHandle(() => {
    const times: number[] = [];
    // A task that is queued from a frame's callback runs when that frame has been painted.
    addEventListener('keydown', ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => times.push(performance.now() - timeStamp))),
    );
    return times;
  });
  await page.keyboard.type('x'.repeat(KEYS), { delay: KEY_PAUSE_MS });
  clearInterval(stamper);
  await stamping;
  await page.getByRole('button', { name: 'Back' }).click();
  return median(await times.jsonValue());
}
