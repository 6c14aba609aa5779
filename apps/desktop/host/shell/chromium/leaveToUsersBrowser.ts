import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import { PAGE_ORIGIN } from './PageServer.ts';

const LINK = /^(?:https?|file):/;
/** Each browser has a scheme of its own for it. */
const NEW_TAB = /^\w+:\/\/newtab\//;
/** Of all processes, with their arguments. */
const MAX_LISTING_BYTES = 64 * 1024 * 1024;

/** Opens a link, or the new tab that a click on the browser's icon brings, in the browser with the user's own profile. */
export async function leaveToUsersBrowser(program: string, url: string): Promise<void> {
  // A window of ours that came too late.
  if (URL.parse(url)?.origin === PAGE_ORIGIN) return;
  // The user's own has an icon of its own once it runs: then a click on ours means our windows.
  if (!LINK.test(url) && !(NEW_TAB.test(url) && !(await isRunning(program)))) return;
  // One that runs already takes the address, and this one ends.
  const browser = spawn(program, [url], { env: childEnvironment(), stdio: 'ignore', detached: true });
  browser.unref();
  await once(browser, 'spawn');
}

/** Whether the program runs with the user's own profile, for which nobody has to name a folder. */
async function isRunning(program: string): Promise<boolean> {
  const { stdout } = await promisify(execFile)('ps', ['-Aww', '-o', 'args='], {
    maxBuffer: MAX_LISTING_BYTES,
  });
  return stdout
    .split('\n')
    .some((line) => `${line} `.startsWith(`${program} `) && !line.includes(' --user-data-dir='));
}
