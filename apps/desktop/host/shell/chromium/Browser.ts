import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, lstatSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { TimeLimitError, withTimeLimit } from '@tovrel/backend/util/async/withTimeLimit.ts';
import { childEnvironment } from '@tovrel/backend/util/processes/childEnvironment.ts';
import { areLocalesInstalled, utf8Locale } from '@tovrel/backend/util/processes/utf8Locale.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { Rect } from '../DesktopShell.ts';
import { DevToolsPipe } from './DevToolsPipe.ts';
import { FORBIDS_DEBUGGING, PolicyError } from './PolicyError.ts';

const log = logger('Main');

/** The browser of a host that was killed a moment ago may still hold the profile, and then a new one ends at once. */
const LAUNCH_ATTEMPTS = 8;
const LAUNCH_RETRY_MS = 500;
/** How it ends when it cannot start at all: without a display with code 1, without a sandbox by a signal. */
const NO_START_CODES: readonly (number | null)[] = [1, null];
/** Far beyond what a browser takes to start on a busy machine. */
const ANSWER_LIMIT_S = 60;
/** From then on the user may well wonder why no window opens. */
const SLOW_ANSWER_MS = 10_000;
/** How long the browser may take to write its profile and end. */
const EXIT_LIMIT_MS = 3000;
const KEPT_COMPLAINT_CHARS = 2000;
/** It says so and goes on, with an empty window and deaf to the pipe. */
const FORBIDDEN = /remote debugging is disallowed/i;

/** By which an X desktop knows the windows. */
export const WINDOW_CLASS = 'Tovrel';

const FLAGS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  `--class=${WINDOW_CLASS}`,
  // Else a bar across the window warns of the rule that gives the pages' port its name.
  '--test-type',
  // A terminal behind another window goes on working.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  // Nothing leaves the machine unasked, and nothing but the page asks the user anything.
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-sync',
  '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,BackForwardCache,OverscrollHistoryNavigation',
  '--password-store=basic',
  '--use-mock-keychain',
];

/** The settings views are full of password fields, and none of them is the browser's business. */
const PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

type DisplayPlatform = 'wayland' | 'x11';

export interface BrowserOptions {
  program: string;
  profileDir: string;
  /** The name under which the browser knows the pages' port, and that port. */
  hostName: string;
  port: number;
  /** A new window is empty until its page has drawn something, which takes seconds on a busy machine. */
  opensDark: boolean;
  /** Those of the first window, which would else open in a size of the browser's choice. */
  lastBounds?: Partial<Rect>;
}

/** The one browser process of a host. It ends when its pipe closes, so a host that is killed leaves none behind. */
export class Browser {
  readonly pipe: DevToolsPipe;
  /** The exit code, or null when there is none. */
  readonly exited: Promise<number | null>;
  readonly platform: DisplayPlatform | undefined;
  readonly #options: BrowserOptions;
  readonly #environment: Record<string, string>;
  readonly #child: ChildProcess;
  #complaints = '';
  #isHeadless = false;

  /** Starts the browser with one window on `url`. */
  static async launch(options: BrowserOptions, url: string): Promise<Browser> {
    prepareProfile(options.profileDir);
    dropForeignLock(options.profileDir);
    let environment = childEnvironment();
    // Waits only where it must: behind a wait the host starts its services first, which costs a quarter of a second.
    if (mayLackLetters(environment, options.profileDir)) environment = await knowLetters(environment);
    for (let attempt = 1; ; attempt++) {
      const browser = new Browser(options, environment, url);
      if (await browser.#answers()) return browser;
      if (FORBIDDEN.test(browser.#complaints)) throw new PolicyError(options.program, FORBIDS_DEBUGGING);
      const cannotStart = NO_START_CODES.includes(await browser.exited);
      // A session that has crashed leaves a Wayland socket that nobody answers.
      if (cannotStart && browser.platform === 'wayland' && environment.DISPLAY)
        delete environment.WAYLAND_DISPLAY;
      else if (cannotStart || attempt === LAUNCH_ATTEMPTS)
        throw browser.#failure('ended without opening a window.');
      else await delay(LAUNCH_RETRY_MS);
    }
  }

  private constructor(options: BrowserOptions, environment: Record<string, string>, url: string) {
    this.#options = options;
    this.platform = choosePlatform(environment);
    // The system's own theme colours a window until the browser has drawn something.
    this.#environment = { GTK_THEME: options.opensDark ? 'Adwaita:dark' : 'Adwaita', ...environment };
    this.#child = spawn(
      options.program,
      [...this.#arguments(url), ...boundsFlags(options), '--remote-debugging-pipe'],
      {
        env: this.#environment,
        stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
        // Ctrl-C in the host's terminal is the host's to hear: its windows still have their last state to save.
        detached: process.platform !== 'win32',
      },
    );
    const [, , stderr, commands, answers] = this.#child.stdio;
    this.pipe = new DevToolsPipe(commands as Writable, answers as Readable);
    const complain = (text: string) => {
      this.#complaints = (this.#complaints + text).slice(-KEPT_COMPLAINT_CHARS);
      if (FORBIDDEN.test(text)) this.#child.kill();
    };
    stderr?.setEncoding('utf8').on('data', complain);
    this.#child.on('error', (error) => complain(error.message));
    this.exited = new Promise((resolve) =>
      this.#child.once('exit', resolve).once('error', () => resolve(null)),
    );
    // One that does not listen to the pipe would outlive the host.
    const kill = () => this.#child.kill('SIGKILL');
    process.once('exit', kill);
    void this.exited.then(() => process.off('exit', kill));
  }

  /** Has the running browser open another application window on `url`. */
  async openWindow(url: string): Promise<void> {
    if (this.#isHeadless) {
      await this.pipe.call('Target.createTarget', { url, newWindow: true });
      return;
    }
    // Over the pipe it would be a window with tabs and an address bar. A second start hands its address over and ends.
    const messenger = spawn(this.#options.program, this.#arguments(url), {
      env: this.#environment,
      stdio: 'ignore',
    });
    await new Promise((resolve, reject) => messenger.once('spawn', resolve).once('error', reject));
  }

  async close(): Promise<void> {
    // It often ends before it has answered.
    this.pipe.call('Browser.close').catch(() => {});
    await Promise.race([this.exited, delay(EXIT_LIMIT_MS)]);
    this.#child.kill('SIGKILL');
  }

  /** Whether it does before it ends; one that does neither is killed. */
  async #answers(): Promise<boolean> {
    const { program } = this.#options;
    const notice = setTimeout(
      () => log.warn(`Waiting for ${program}, which has not answered yet.`),
      SLOW_ANSWER_MS,
    );
    try {
      const answer = this.pipe.call<{ userAgent: string }>('Browser.getVersion');
      const { userAgent } = await withTimeLimit(answer, ANSWER_LIMIT_S * 1000, 'It is deaf.');
      this.#isHeadless = userAgent.includes('Headless');
      return true;
    } catch (error) {
      if (!(error instanceof TimeLimitError)) return false;
      this.#child.kill('SIGKILL');
      throw this.#failure(`was started, but has not answered for ${ANSWER_LIMIT_S} seconds.`);
    } finally {
      clearTimeout(notice);
    }
  }

  #failure(what: string): Error {
    return new Error(`${this.#options.program} ${what}\n${this.#complaints}`.trim());
  }

  #arguments(url: string): string[] {
    const { profileDir, hostName, port, opensDark } = this.#options;
    return [
      ...FLAGS,
      ...(this.platform ? [`--ozone-platform=${this.platform}`] : []),
      ...(opensDark ? ['--force-dark-mode'] : []),
      // The sandbox refuses to run as root.
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      `--user-data-dir=${profileDir}`,
      `--host-resolver-rules=MAP ${hostName} 127.0.0.1:${port}, MAP * ~NOTFOUND`,
      `--app=${url}`,
    ];
  }
}

/**
 * Browsers differ in what they prefer. Wayland enlarges what is drawn through X, and at 125 % all text is blurred; the
 * price of doing without X is that no window can be placed.
 */
function choosePlatform(environment: Record<string, string>): DisplayPlatform | undefined {
  if (process.platform !== 'linux') return undefined;
  const { WAYLAND_DISPLAY, XDG_RUNTIME_DIR = '', DISPLAY } = environment;
  if (WAYLAND_DISPLAY && existsSync(resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY))) return 'wayland';
  return DISPLAY ? 'x11' : undefined;
}

function boundsFlags({ lastBounds: { x, y, width, height } = {} }: BrowserOptions): string[] {
  const pair = (name: string, ...values: (number | undefined)[]) =>
    values.every(Number.isFinite) ? [`--window-${name}=${values.join(',')}`] : [];
  return [...pair('position', x, y), ...pair('size', width, height)];
}

function prepareProfile(profileDir: string): void {
  const path = join(profileDir, 'Default', 'Preferences');
  if (existsSync(path)) return;
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(path, JSON.stringify(PREFERENCES));
}

/**
 * A lock that a crash has left behind is the browser's to judge, except under a former name of this machine: then it
 * takes the profile for another computer's and asks the user. No other host is running, so nobody holds it.
 */
function dropForeignLock(profileDir: string): void {
  const path = join(profileDir, 'SingletonLock');
  if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return;
  const [, machine] = /^(.*)-\d+$/.exec(readlinkSync(path)) ?? [];
  if (machine !== hostname()) rmSync(path);
}

/** Its pages hang where the profile's path has letters that its character set lacks. */
function mayLackLetters(environment: Record<string, string>, profileDir: string): boolean {
  const isPlainPath = Buffer.byteLength(profileDir) === profileDir.length;
  return process.platform === 'linux' && !(isPlainPath && namesUtf8(environment));
}

/** A locale that is not installed knows no letters outside ASCII, whatever its name says. */
async function knowLetters(environment: Record<string, string>): Promise<Record<string, string>> {
  const isReady = namesUtf8(environment) && (await areLocalesInstalled(environment));
  return isReady ? environment : { ...environment, LC_ALL: await utf8Locale() };
}

function namesUtf8({ LC_ALL, LC_CTYPE, LANG = '' }: Record<string, string>): boolean {
  return /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG);
}
