// What one change and one read of a large settings document cost, and how long a change holds up everything else.
import { copyFileSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NodeSettingsService } from '@tovrel/backend/adapters/node/NodeSettingsService.ts';
import { createNodeSettingsBackups } from '@tovrel/backend/adapters/node/nodeSettingsBackups.ts';

/**
 * Builds a settings document of roughly one megabyte from saved connections and scripts, then
 * times changing, reading and loading it. Each change is set beside a bare write and copy of the
 * same document, which shows what the disk alone costs. The order matters: the document must have
 * its full size before any timing starts, and the load reads what the earlier steps have left in
 * the directory.
 */
const CONNECTIONS = 500;
const DOCUMENT_BYTES = 1_000_000;
const ROUNDS = 200;

/**
 * Times synchronous work only: a returned promise would not be awaited, and its duration would be
 * missed.
 */
function measure(work: (round: number) => void) {
  const durations = Array.from({ length: ROUNDS }, (_, round) => {
    const start = performance.now();
    work(round);
    return performance.now() - start;
  }).sort((a, b) => a - b);
  // With 200 sorted durations, index 100 is the upper of the two middle values and the last one is
  // the slowest.
  return { median: durations[ROUNDS / 2]?.toFixed(1), longest: durations.at(-1)?.toFixed(1) };
}

const directory = mkdtempSync(join(tmpdir(), 'tovrel-bench-'));
try {
  const settings = new NodeSettingsService(directory);
  createNodeSettingsBackups(settings, () => {});
  settings.setSettings({
    connections: {
      ssh: Array.from({ length: CONNECTIONS }, (_, index) => ({
        id: `ssh-${index}`,
        name: `host ${index}`,
        host: `10.0.${index >> 8}.${index & 255}`,
        port: 22,
        username: 'ops',
        authMethod: 'password',
        password: `password ${index}`,
      })),
    },
  });
  // What the connections leave open is filled with scripts, counted at 200 bytes each: a file of
  // 100,000 bytes leaves 900,000, so 4500 scripts follow. That is an estimate, so the real size is
  // read again afterwards and printed.
  const missing = DOCUMENT_BYTES - statSync(settings.getSettingsPath()).size;
  const command = 'systemctl status nginx && df -h && uptime';
  const scripts = Array.from({ length: Math.ceil(missing / 200) }, (_, index) => ({
    id: `scr-${index}`,
    name: `script ${index}`,
    command,
    tags: ['web', 'nightly'],
  }));
  settings.setSettings({ automation: { scripts } });
  const size = statSync(settings.getSettingsPath()).size;
  console.log(
    `${CONNECTIONS} saved connections, ${scripts.length} scripts, ${(size / 1e6).toFixed(2)} MB on disk`,
  );

  // The limit runs from 100 to 299, so each round sets a value that differs from the one before.
  const changes = measure((round) => settings.setSettings({ recursionLimit: 100 + round }));
  // The flush makes the write wait for the disk, as otherwise the figure would mostly show the
  // speed of the file cache.
  const bare = measure(() => {
    const file = join(directory, 'bare.json');
    writeFileSync(file, JSON.stringify(settings.getSettings(), null, 2), { flush: true });
    copyFileSync(file, `${file}.copy`);
  });

  const reads = 1_000_000;
  const readStart = performance.now();
  // The sum uses each value read, so the engine cannot drop the loop as dead work, and the check
  // below it fails if nothing was read.
  let limits = 0;
  for (let read = 0; read < reads; read++) limits += settings.getSettings().recursionLimit;
  // Milliseconds for one read times 1e6 gives nanoseconds: 50 ms for a million reads are 50 ns
  // each.
  const readNanoseconds = ((performance.now() - readStart) / reads) * 1e6;
  if (limits === 0) throw new Error('The settings were not read.');

  // A second service on the same directory has to load the document that the first one saved; only
  // its constructor is timed.
  const start = performance.now();
  new NodeSettingsService(directory);
  console.log(`load at start:       ${(performance.now() - start).toFixed(1)} ms`);
  console.log(`one read:            ${readNanoseconds.toFixed(0)} ns`);
  console.log(`bare write and copy: ${bare.median} ms, longest ${bare.longest} ms`);
  // A change runs to its end without a pause, so the slowest one holds up the event loop longest.
  console.log(`one change:          ${changes.median} ms, longest event-loop pause ${changes.longest} ms`);
} finally {
  rmSync(directory, { recursive: true });
}
