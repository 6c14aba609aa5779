import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';
import { temporaryDirectory } from '@tovrel/testing/temporaryDirectory.ts';

const SIZES = [
  [100, 20],
  [70, 20],
  [45, 20],
  [45, 9],
  [120, 24],
] as const;

test('in bash, output without a line end outlasts every new size of the terminal', async (t) => {
  const home = temporaryDirectory(t);
  writeFileSync(join(home, '.bashrc'), "PS1='ready> '\n");
  process.env.HOME = home;
  const service = createTerminalService();
  let output = '';
  service.setRawEventPublisher((channel, event) => {
    if (channel === 'terminal:data') output += (event as { data: string }).data;
  });
  const prints = async (pattern: RegExp) => {
    while (!pattern.test(output)) await sleep(10);
    output = '';
  };
  const open = async (id: string) => {
    t.after(() => service.kill(id));
    await service.createTerminal({ type: 'local', id, title: id, shell: '/bin/bash', cols: 100, rows: 24 });
  };
  // The first tab is greeted, at a moment of its own.
  await open('greeted');
  await prints(/\|_\|.*(?:ready> |\x1b\[8G)$/s);
  await open('tab');
  const text = () => service.getRecentOutput('tab', 100).replaceAll('\n', '');
  await service.runCommandAndWait('tab', 'true');

  for (const length of [30, 100, 130, 200]) {
    const token = Array.from({ length }, (_, index) => index % 10).join('');
    service.write('tab', `clear; echo ${token} | tr -d '\\n'\r`);
    await prints(/\d\x1b\[\?2004hready> $/);
    let typed = '';
    for (const [cols, rows] of SIZES) {
      service.resize('tab', cols, rows);
      // The shell draws its line again, at the latest with the next key.
      service.write('tab', 'x');
      typed += 'x';
      await prints(new RegExp(`ready> ${typed}$`));
      while (!text().endsWith(`ready> ${typed}`)) await sleep(10);
      assert.equal(text(), `${token}ready> ${typed}`, `${length} digits at ${cols}x${rows}`);
    }
    service.write('tab', '\x15');
  }

  // A new window may have any size.
  service.write('tab', 'printf 7\r');
  await prints(/7\x1b\[\?2004hready> $/);
  assert.match(String((await service.getScreen('tab'))?.data), /\b7\r\nready> /);
});
