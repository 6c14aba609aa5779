import { createHash, randomUUID } from 'node:crypto';
import { readFileSync, rmSync, statSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('claimShare');

/** How often a host looks whether another one asks for its stores. */
const LOOK_INTERVAL_MS = 2000;
/** How long a host may take to answer: it may be busy, and so may the drive. */
const ANSWER_LIMIT_MS = 15_000;
const ANSWER_LOOK_MS = 250;

/**
 * Makes this process the only host of a directory where locks may tell nothing of other machines. Whoever has the stores
 * says so in a file, and whoever wants them asks in it: a host that lives answers by its own word. So no machine's clock
 * counts, and a host that was killed holds up other machines alone.
 */
export async function claimShare(directory: string, answerLimitMs = ANSWER_LIMIT_MS): Promise<boolean> {
  const path = join(directory, 'server.host');
  const way = wayTo(directory);
  const held = `held ${randomUUID()} ${way}`;
  // Names no way: who was broken off while it asked had no stores.
  const asked = `asked ${randomUUID()}`;
  const read = () => readFile(path, 'utf8').catch(() => '');

  const isFree = await writeFile(path, held, { flag: 'wx' }).then(
    () => true,
    () => false,
  );
  if (!isFree) {
    // The lock speaks for all who come by the same way.
    const mayLive = !(await read()).endsWith(way);
    if (mayLive) {
      log.info(`Asking whether another machine uses ${directory} …`);
      await writeFile(path, asked);
      for (const end = performance.now() + answerLimitMs; performance.now() < end; ) {
        await delay(ANSWER_LOOK_MS);
        if ((await read()) !== asked) return false;
      }
    }
    await writeFile(path, held);
  }
  void answerOthers(directory, path, held);
  process.once('exit', () => log.attempt(`Removing ${path}`, undefined, () => rmSync(path, { force: true })));
  return true;
}

/** The same for all who know of each other's locks: those on one running system that use one mount. */
function wayTo(directory: string): string {
  const system = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8');
  return createHash('sha256')
    .update(`${system}${statSync(directory).dev}`)
    .digest('hex');
}

async function answerOthers(directory: string, path: string, held: string): Promise<never> {
  for (;;) {
    await delay(LOOK_INTERVAL_MS, undefined, { ref: false });
    // The drive may be away for a while.
    const word = await readFile(path, 'utf8').catch(() => held);
    if (word === held) continue;
    if (word.startsWith('held')) leaveStores(directory);
    await writeFile(path, held).catch(() => {});
  }
}

/** Happens to a host that has given no answer for long, as on a machine that slept. */
function leaveStores(directory: string): void {
  log.error(
    `Another Tovrel has taken over ${directory} while this one gave no answer. This one ends, and writes nothing more there.`,
  );
  process.kill(process.pid, 'SIGKILL');
  // Linux spares the first process of a container its own signals. Whatever listens to its end would write there.
  process.removeAllListeners('exit');
  process.exit(1);
}
