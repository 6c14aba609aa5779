/*
 * Drives the transport with two fake pages, one that reads along and one whose backlog is raised
 * and lowered by hand. Each page records the titles it was sent, which shows what was skipped.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { DesktopWindowTransport } from './DesktopWindowTransport.ts';
import type { RelayShell } from './TerminalOutputRelay.ts';

class FakePage {
  readonly drained = new Listeners();
  readonly titles: string[] = [];
  backlog = 0;

  /**
   * Every list in this test has a single tab, so its title stands for the whole list.
   */
  send(_channel: string, { terminals }: { terminals: { title: string }[] }): void {
    this.titles.push(terminals[0]!.title);
  }
}

test('a page that is behind with its reading gets only the last list of tabs, once it has caught up', () => {
  const [reading, behind] = [new FakePage(), new FakePage()];
  const transport = new DesktopWindowTransport(
    {
      windows: () => [{ page: reading }, { page: behind }],
      broadcast(channel: string, payload: never, pages = [reading, behind]) {
        for (const page of pages) page.send(channel, payload);
      },
    } as unknown as RelayShell,
    { getMonitorIdentity: () => null },
    () => 0,
  );
  const rename = (title: string) =>
    transport.send('terminal:tabs', {
      terminals: [{ id: 'a', title, type: 'local', cols: 80, rows: 24, runtimeState: 'ready' }],
    });

  rename('first');
  behind.backlog = 10_000_000;
  // `second` starts the hold, and the two that follow each replace the held list.
  for (const title of ['second', 'third', 'fourth']) rename(title);
  // Must come before the notification: the listener goes on waiting while the backlog is above
  // half the limit.
  behind.backlog = 0;
  behind.drained.notify();
  rename('fifth');
  assert.deepEqual(reading.titles, ['first', 'second', 'third', 'fourth', 'fifth']);
  assert.deepEqual(behind.titles, ['first', 'fourth', 'fifth']);
});
