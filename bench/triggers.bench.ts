// How fast a tab prints a log without the trigger engine, and with 0, 10 and 100 pattern triggers that never match.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createTriggerRuntime } from '@tovrel/backend/services/automation/triggers/createTriggerRuntime.ts';
import type { AutomationTrigger } from '@tovrel/shared/automation/automation.ts';
import { createTerminalService } from '@tovrel/testing/createTerminalService.ts';

/** Each round compares neighbours in time, in a changing order, and the middle one counts: single rounds scatter widely. */
const ROUNDS = 32;
/**
 * `undefined` runs without the engine, while 0 runs it with an empty list, which separates the
 * cost of the engine from that of its patterns. The first entry must stay the one without it,
 * since the ratios divide by index 0.
 */
const CASES = [undefined, 0, 10, 100];

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
process.env.HOME = directory;
const line = (index: number) =>
  `2031-04-05T06:07:08Z \x1b[32mINFO\x1b[0m request ${index} took ${index % 251} ms\n`;
const log = Array.from({ length: 50_000 }, (_, index) => line(index)).join('');
writeFileSync(join(directory, 'log'), log);

/**
 * Odd indexes give a plain text and even ones a regular expression: 3 looks for `disk 3 is full`,
 * 4 for `request \d+ failed: E4` at the end. In the log `took` follows the request number, so
 * neither kind matches.
 */
const trigger = (index: number): AutomationTrigger => ({
  ...{ id: `${index}`, name: `${index}`, enabled: true, kind: 'pattern', playbookId: 'none' },
  ...(index % 2
    ? { match: `disk ${index} is full` }
    : { match: `request \\d+ failed: E${index}$`, matchMode: 'regex' }),
});

/** Megabytes a second by the clock, and by the time that the event loop has worked, which a busy machine distorts less. */
type Speed = { clock: number; work: number };

/**
 * Builds a new service for each call, so triggers of one case cannot slow the next.
 */
async function measure(count: number | undefined): Promise<Speed> {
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
  // Returns once the shell has run a first command, which keeps its start out of the measured
  // time.
  await terminalService.runCommandAndWait('a', 'true');
  const [startedAt, workBefore] = [performance.now(), process.threadCpuUsage()];
  await terminalService.runCommandAndWait('a', `cat ${directory}/log`);
  const { user, system } = process.threadCpuUsage(workBefore);
  // Both are characters per microsecond, which equals MB/s. CPU time comes in microseconds:
  // 4,000,000 characters in 100,000 of them are 40 MB/s. It covers this thread only, so the work
  // of `cat` is left out.
  const speed = {
    clock: log.length / 1000 / (performance.now() - startedAt),
    work: log.length / (user + system),
  };
  terminalService.kill('a');
  return speed;
}

const rounds: Speed[][] = [];
for (let round = 0; round < ROUNDS; round++) {
  const speeds: Speed[] = [];
  for (const turn of CASES.keys()) {
    // Moves the starting case by one each round: round 1 runs 1, 2, 3, 0. The speed is stored
    // under its case and not its turn, so the rows stay comparable.
    const index = (round + turn) % CASES.length;
    speeds[index] = await measure(CASES[index]);
  }
  rounds.push(speeds);
}
/**
 * Of 32 sorted values this takes index 16, the upper of the two in the middle.
 */
const median = (of: (speeds: Speed[]) => number) => rounds.map(of).sort((a, b) => a - b)[ROUNDS >> 1]!;
for (const [index, count] of CASES.entries()) {
  const title = count === undefined ? 'no engine' : `${count} triggers`;
  const figure = (kind: keyof Speed) => {
    // The ratio is formed inside each round before the median is taken, so a slow spell of the
    // machine affects both sides of it. It can therefore differ slightly from the quotient of the
    // printed speeds.
    const ratio = median((speeds) => speeds[index]![kind] / speeds[0]![kind]);
    return `${median((speeds) => speeds[index]![kind]).toFixed(1)} MB/s, ratio ${ratio.toFixed(2)}`;
  };
  console.log(`${title.padEnd(13)}by work ${figure('work')}; by the clock ${figure('clock')}`);
}
rmSync(directory, { recursive: true, force: true });
process.exit(0);
