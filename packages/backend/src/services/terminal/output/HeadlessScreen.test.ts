import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HeadlessScreen } from './HeadlessScreen.ts';

test('what a full-screen program has left beyond the edge of a narrowed screen is not read', async () => {
  const screen = new HeadlessScreen({ cols: 6, rows: 2 }, () => {});
  const shows = (text: string) => {
    screen.write(text);
    return new Promise<void>((resolve) => screen.afterWrites(resolve));
  };
  await shows('\x1b[?1049h\x1b[Hxxxxxx');
  screen.resize({ cols: 4, rows: 2 });
  await shows('\x1b[H\x1b[Jyyyy');
  assert.deepEqual(screen.lastRows(2), ['yyyy', '']);
});
