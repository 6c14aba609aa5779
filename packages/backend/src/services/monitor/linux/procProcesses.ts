import { readFileSync } from 'node:fs';
import { MAX_TOP_PROCESSES } from '../processList.ts';

/** Without its comments, which would cross the line with each sample. */
const PROGRAM = readFileSync(new URL('processes.awk', import.meta.url), 'utf8').replace(
  /^ *(?:#.*)?\n/gm,
  '',
);

/**
 * Lists the busiest processes and the largest. `ps` knows only the mean of a process's whole life, which is next to nothing
 * for a service that has idled for weeks and now spins. So each sample leaves what the next one subtracts, in `$before`.
 * Many programs take far longer than `sed` to read many small files.
 */
export const PROCESSES_COMMAND =
  `{ printf '%s\\n' "$before"; sed '' /proc/self/stat /proc/[0-9]*/stat; } | ` +
  `awk -v most=${MAX_TOP_PROCESSES} -v page="$(getconf PAGESIZE || echo 4096)" '${PROGRAM}'`;

/** What a sample has left for the next one, which is digits alone, whatever a process is called. */
export function readProcessTimes(text: string): string {
  return (text.match(/^\d+(?: \d+)?$/gm) ?? []).join('\n');
}
