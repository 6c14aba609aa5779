// How fast a tab prints a log without the trigger engine, and with 0, 10 and 100 pattern triggers that never match.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createTriggerRuntime } from '@tovrel/backend/services/automation/triggers/createTriggerRuntime.ts';
import type { AutomationTrigger } from '@tovrel/shared/automation.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';

/** The cases take turns and the fastest round counts, since whatever else the machine does can only slow one down. */
const ROUNDS = 20;
const CASES = [undefined, 0, 10, 100];

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
process.env.HOME = directory;
const line = (index: number) =>
  `2031-04-05T06:07:08Z \x1b[32mINFO\x1b[0m request ${index} took ${index % 251} ms\n`;
const log = Array.from({ length: 50_000 }, (_, index) => line(index)).join('');
writeFileSync(join(directory, 'log'), log);

const trigger = (index: number): AutomationTrigger => ({
  ...{ id: `${index}`, name: `${index}`, enabled: true, kind: 'pattern', playbookId: 'none' },
  ...(index % 2
    ? { match: `disk ${index} is full` }
    : { match: `request \\d+ failed: E${index}$`, matchMode: 'regex' }),
});

async function megabytesPerSecond(count: number | undefined): Promise<number> {
  const terminalService = createTerminalService();
  terminalService.setRawEventPublisher(() => {});
  if (count !== undefined) {
    const listTriggers = () => Array.from({ length: count }, (_, index) => trigger(index));
    const actions = { runPlaybook: async () => '', proposeChange: async () => '' };
    createTriggerRuntime({
      ...actions,
      terminalService,
      automationManager: { listTriggers },
      flattenSnapshot: () => ({}),
    });
  }
  await terminalService.createTerminal({
    type: 'local',
    id: 'a',
    title: 'a',
    shell: '/bin/bash',
    cols: 120,
    rows: 32,
  });
  await terminalService.runCommandAndWait('a', 'true');
  const startedAt = performance.now();
  await terminalService.runCommandAndWait('a', `cat ${directory}/log`);
  const speed = log.length / 1000 / (performance.now() - startedAt);
  terminalService.kill('a');
  return speed;
}

const fastest = CASES.map(() => 0);
for (let round = 0; round < ROUNDS; round++) {
  for (const [index, count] of CASES.entries())
    fastest[index] = Math.max(fastest[index]!, await megabytesPerSecond(count));
}
for (const [index, count] of CASES.entries()) {
  const title = count === undefined ? 'no engine' : `${count} triggers`;
  console.log(
    `${title.padEnd(13)}${fastest[index]!.toFixed(1)} MB/s, ratio ${(fastest[index]! / fastest[0]!).toFixed(2)}`,
  );
}
rmSync(directory, { recursive: true, force: true });
process.exit(0);
