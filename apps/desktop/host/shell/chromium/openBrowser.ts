import { luminance } from '@tovrel/shared/themes/colors.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { WindowOptions } from '../DesktopShell.ts';
import { Browser } from './Browser.ts';
import type { DevToolsPipe } from './DevToolsPipe.ts';
import { profileDirOf } from './findBrowsers.ts';
import { keepSocket } from './keepSocket.ts';
import { leaveToUsersBrowser } from './leaveToUsersBrowser.ts';
import { PAGE_HOST, PAGE_ORIGIN, type PageServer } from './PageServer.ts';
import { FORBIDS_DEBUGGING, PolicyError } from './PolicyError.ts';
import type { WindowTargets } from './WindowTargets.ts';

const log = logger('Main');

/** Opens in place of the window that was asked for. */
const SIGN_IN_PAGE = 'chrome://profile-picker';

export interface OpenedBrowser {
  browser: Browser;
  /** The target of its first window. */
  targetId: string;
}

interface Surroundings {
  /** Programs, best first. */
  browsers: readonly string[];
  userDataDir: string;
  server: PageServer;
  targets: WindowTargets;
}

/** Opens the first window, on `url`, with the first browser that can. */
export async function openBrowser(
  { browsers, ...surroundings }: Surroundings,
  url: string,
  options: WindowOptions,
): Promise<OpenedBrowser> {
  for (const program of browsers.slice(0, -1)) {
    try {
      return await open(program, surroundings, url, options);
    } catch (error) {
      log.warn('Trying the next browser:', messageOf(error));
    }
  }
  return open(browsers.at(-1)!, surroundings, url, options);
}

async function open(
  program: string,
  { userDataDir, server, targets }: Omit<Surroundings, 'browsers'>,
  url: string,
  { scheme, lastBounds }: WindowOptions,
): Promise<OpenedBrowser> {
  const profileDir = profileDirOf(program, userDataDir);
  const opensDark = luminance(scheme.background) < 0.5;
  const browser = await Browser.launch(
    { program, profileDir, hostName: PAGE_HOST, port: server.port, opensDark, lastBounds },
    url,
  );
  const { pipe } = browser;
  // Over the pipe, and never in an address or an argument, where the machine's other users could read it.
  const cookie = { ...server.cookie, url: PAGE_ORIGIN, httpOnly: true, sameSite: 'Strict' };
  try {
    const [targetId] = await Promise.all([
      Promise.race([targets.expect(url), refuseSignIn(program, pipe)]),
      pipe.call('Storage.setCookies', { cookies: [cookie] }),
      pipe.call('Browser.grantPermissions', {
        origin: PAGE_ORIGIN,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
      targets.watch(pipe),
    ]);
    await requireAccess(program, pipe, targetId);
    await keepSocket(profileDir);
    // To a Mac our browser and the user's own are one application, and it gives ours what is meant for theirs.
    if (process.platform === 'darwin') {
      targets.handedIn.add((address) =>
        log.inBackground("Opening the user's browser", leaveToUsersBrowser(program, address)),
      );
    }
    return { browser, targetId };
  } catch (error) {
    await browser.close();
    throw error;
  }
}

function refuseSignIn(program: string, pipe: DevToolsPipe): Promise<never> {
  return new Promise((_, reject) => {
    pipe.on<{ targetInfo: { url: string } }>('Target.targetCreated', ({ targetInfo: { url } }) => {
      if (url.startsWith(SIGN_IN_PAGE)) reject(new PolicyError(program, 'wants its user to sign in first'));
    });
  });
}

/** Where developer tools are forbidden, the browser answers, but gives no access to a page. */
async function requireAccess(program: string, pipe: DevToolsPipe, targetId: string): Promise<void> {
  try {
    const { sessionId } = await pipe.call<{ sessionId: string }>('Target.attachToTarget', { targetId });
    await pipe.call('Target.detachFromTarget', { sessionId });
  } catch (error) {
    if (/not allowed/i.test(messageOf(error))) throw new PolicyError(program, FORBIDS_DEBUGGING);
    throw error;
  }
}
