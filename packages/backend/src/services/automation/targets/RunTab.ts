import { logger } from '@tovrel/shared/util/logger.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { waitWithSignal } from '../../../util/async/abort.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { quotePowerShellString } from '../../../util/text/quotePowerShellString.ts';
import { readFailures } from '../../terminal/statusLines.ts';
import { waitForTabState } from '../../terminal/waitForTabState.ts';
import type { Destination } from './destinations.ts';
import { readReport, withReport } from './reportedCommand.ts';
import { type ShellKind, shellKindOf } from './shellKind.ts';
import {
  runCommandWithTimeout,
  type TimedCommandDeps,
  type TimedCommandResult,
  timerMs,
} from './timedCommand.ts';

const log = logger('automation');

const READY_TIMEOUT_MS = 60_000;
/** For what prepares a new session. A device that knows no such command may never tell that it is done with it. */
const SETUP_SECONDS = 10;
/**
 * At "exit" a login shell still reads a file, which on Debian ends in a command that fails for all but root: after "set -e"
 * that would take the place of the script's own code. So would a failure of "history", which many prompts run. Other shells
 * than bash know no functions of these names.
 */
const END_AS_SAID = `[ ! "\${BASH_VERSION-}" ] || eval 'exit() { set -- "\${1-$?}"; set +e; builtin exit "$1"; }; history() { builtin history "$@" || :; }'`;
/**
 * The history is for what people type, and a task that runs often would leave room for nothing else. In bash its file has
 * its usual name: prompts write to it, and scripts remove it. Where an administrator has locked that, this ends the line.
 */
const NO_HISTORY = `if [ "\${BASH_VERSION-}" ]; then HISTFILE=\${HISTFILE:-~/.bash_history}; history -a /dev/null; HISTIGNORE='*'; else unset HISTFILE; fi`;
/** PowerShell itself leaves out what names a secret. Over WinRM it keeps no history, and lacks the command. */
const POWERSHELL_NO_HISTORY = `$null='secret'; try { Set-PSReadLineOption -HistorySaveStyle SaveNothing } catch {}`;
/**
 * Nothing waits for an answer in a script. Here "rm" would where start files make it "rm -i", and so would all that shows
 * a long output page by page. Other functions are wanted: `conda` and its like change the shell. The blank
 * keeps this line out of the history, too.
 */
const AS_IN_SCRIPT = ` \\unalias -a; unset -f cp ln mv rm 2>/dev/null; ${END_AS_SAID}; export PAGER=cat GIT_PAGER=cat SYSTEMD_PAGER=cat; ${NO_HISTORY}`;
/**
 * What runs the steps where the user's own shell reports nothing. They are written for bash, which small machines lack. Without
 * that size it would cut a long history.
 */
const SHELLS = ['env HISTSIZE=999999999 bash --norc', 'env HISTFILE= sh'];
const FIND_SHELL = `sh -c 'case $SHELL in *csh) echo csh;; *pwsh) echo pwsh;; esac; if command -v bash >/dev/null; then echo ${SHELLS[0]}; else echo ${SHELLS[1]}; fi'`;
/**
 * What keeps the start of that shell out of the user's history: a csh writes its own also when another takes its place, and
 * PowerShell leaves out what names a secret.
 */
const UNWRITTEN: Partial<Record<string, string>> = { csh: 'unset savehist; ', pwsh: "$null='secret'; " };
/** What bash prints after a script that ends it. Under a failure it would stand for the reason. */
const FAREWELL = /(?:^|\n)(?:logout|exit)$/;
const TAB_CLOSED = 'its tab was closed';

export interface RunTabDeps extends TimedCommandDeps {
  /** Takes the place of the timer in every pause of a run. */
  sleepMs?: (ms: number) => Promise<void>;
  readyTimeoutMs?: number;
  readyPollMs?: number;
  /** Told of each tab before it opens. */
  onTab?: (tabId: string) => void;
}

/**
 * The tab of one run on one machine. Commands that come at the same time take turns. A script may end its shell by "exit"
 * or "set -e": what follows, and be it an undo, gets a new session in the same directory.
 */
export class RunTab {
  readonly #deps: RunTabDeps;
  readonly #destination: Destination;
  readonly #secrets: readonly string[];
  readonly #turns = new TurnQueue();
  #id = '';
  /** Where the shell stood last, but before a command that has ended it. A retry, and each undo, count on that. */
  #directory: string | undefined;
  /** Whether a new session has yet to enter that directory. */
  #isAstray = false;
  /** Whether the shell reports nothing by itself. */
  #asksForEnds = false;
  /** Where such a shell stands. */
  #reportedDirectory: string | undefined;
  /** Since when the tab has been held by a command that was given up on. */
  #interruptedAt: number | undefined;

  constructor(deps: RunTabDeps, destination: Destination, secrets: readonly string[]) {
    this.#deps = deps;
    this.#destination = destination;
    this.#secrets = secrets;
  }

  /** A Unix machine runs the steps in a shell of their language, also where its user logs in with PowerShell. */
  get shell(): ShellKind {
    return shellKindOf(this.#deps.terminalService, this.#id);
  }

  /** Resolves when a session is ready; it takes the place of one that has ended. */
  async open(): Promise<void> {
    this.#deps.runsInFlight?.signal.throwIfAborted();
    const config = this.#destination.newTab();
    this.#deps.onTab?.(config.id);
    const { id } = await this.#deps.terminalService.createRunTerminal(config, this.#secrets);
    const endedId = this.#id;
    this.#id = id;
    this.#interruptedAt = undefined;
    this.#closeTab(endedId);
    await untilReady(this.#deps, id);
    this.#asksForEnds = false;
    this.#reportedDirectory = undefined;
    if (this.shell === 'posix') await this.#prepareShell();
    if (this.shell === 'powershell') await this.#prepare(POWERSHELL_NO_HISTORY);
  }

  /** Makes the shell behave as in a script and tell how commands have ended, whatever the user logs in with. */
  async #prepareShell(): Promise<void> {
    const { terminalService } = this.#deps;
    const isPosixShell = terminalService.isPosixShell(this.#id);
    const hasSecrets = this.#secrets.length > 0;
    const isSetUp = isPosixShell ?? (hasSecrets || this.#destination.kind === 'local');
    if (isSetUp && (await this.#prepare(AS_IN_SCRIPT)).exitCode >= 0) return;
    // Only a machine that has such a shell is told to start it: "exec sh" may mean something else to a switch.
    const answer = await terminalService.execOnTerminal(this.#id, FIND_SHELL);
    const [shell = '', userShell = ''] = answer?.stdout.trim().split('\n').reverse() ?? [];
    if (SHELLS.includes(shell)) await this.#prepare(` ${UNWRITTEN[userShell] ?? ''}exec ${shell}`);
    else if (!isPosixShell) return;
    this.#asksForEnds = true;
    // Only the next prompt tells that a command has ended, so it has to look like one. And in the form in which commands
    // are typed from now on, logs would not know a secret again.
    await this.#prepare(`${AS_IN_SCRIPT}; PS1='$ '${hasSecrets ? '; stty -echo' : ''}`);
  }

  close(): void {
    this.#closeTab(this.#id);
  }

  #closeTab(id: string): void {
    if (!id) return;
    const { terminalService } = this.#deps;
    log.attempt(`Closing the tab on ${this.#destination.name}`, undefined, () => terminalService.kill(id));
  }

  /** The time-out counts from the command's turn on. */
  run(command: string, timeoutSeconds?: number): Promise<TimedCommandResult> {
    return this.#turns.run(async () => {
      this.#assertOpen();
      await this.#untilInSession();
      await this.#untilFree();
      this.#noteDirectory();
      const result = await this.#execute(command, timeoutSeconds).finally(() => this.#assertOpen());
      this.#interruptedAt = result.exitCode < 0 ? Date.now() : undefined;
      if (this.#hasEnded) return { ...result, stdoutDelta: result.stdoutDelta.replace(FAREWELL, '') };
      // Some machines log out whoever is idle.
      this.#noteDirectory();
      return result;
    });
  }

  #noteDirectory(): void {
    const { terminalService } = this.#deps;
    this.#directory = this.#reportedDirectory ?? terminalService.getCwd(this.#id) ?? this.#directory;
  }

  get #hasEnded(): boolean {
    return this.#deps.terminalService.getTerminalRuntimeSnapshot(this.#id)?.runtimeState === 'exited';
  }

  async #untilInSession(): Promise<void> {
    // Nobody would tell that an interrupted command has ended after all, or its late report from that of the next.
    const isUncertain = this.#asksForEnds && this.#interruptedAt !== undefined;
    if (this.#hasEnded || isUncertain) {
      this.#isAstray = this.#directory !== undefined;
      await this.open();
    }
    if (!this.#isAstray) return;
    // Elsewhere, the relative paths of an undo would mean other files.
    const { exitCode } = await this.#prepare(changeDirectory(this.#directory!, this.shell));
    if (exitCode !== 0) throw new Error(`its new session could not enter ${this.#directory}`);
    this.#isAstray = false;
  }

  #prepare(command: string): Promise<TimedCommandResult> {
    return this.#execute(command, SETUP_SECONDS);
  }

  async #execute(command: string, timeoutSeconds?: number): Promise<TimedCommandResult> {
    const run = (text: string) =>
      runCommandWithTimeout(this.#deps, this.#id, text, timeoutSeconds, this.#asksForEnds);
    if (!this.#asksForEnds) return run(command);
    const result = await run(withReport(command));
    const { stdoutDelta, end } = readReport(result.stdoutDelta);
    if (!end) return { ...result, stdoutDelta };
    this.#reportedDirectory = end.directory;
    return { exitCode: end.exitCode, stdoutDelta, timedOut: false };
  }

  /** Time between two commands; it is over when the tab is closed. */
  async pause(seconds?: number): Promise<void> {
    const closed = new AbortController();
    const stopListening = this.#deps.terminalService.onTerminalClosed((id) => {
      if (id === this.#id) closed.abort();
    });
    try {
      await pause(this.#deps, seconds, closed.signal);
    } finally {
      stopListening();
      this.#assertOpen();
    }
  }

  /** Closing the tab is how a user stops a run on one machine. */
  #assertOpen(): void {
    if (!this.#deps.terminalService.getTerminalConfig(this.#id)) throw new Error(TAB_CLOSED);
  }

  /**
   * An interrupted command gets time to tidy up. One that stays (an editor, a database client, a login to another machine)
   * would take the next command as its own input.
   */
  async #untilFree(): Promise<void> {
    if (this.#interruptedAt === undefined) return;
    const { terminalService, runsInFlight, readyTimeoutMs = READY_TIMEOUT_MS } = this.#deps;
    const leftMs = Math.max(0, this.#interruptedAt + readyTimeoutMs - Date.now());
    if (await terminalService.untilOwnPrompt(this.#id, leftMs, runsInFlight?.signal)) return;
    runsInFlight?.signal.throwIfAborted();
    throw new Error('an earlier command ignored its interrupt and still holds the tab');
  }
}

/** The old interpreter of Windows, which has no quoting that holds for every path, knows neither and fails. */
function changeDirectory(path: string, shell: ShellKind): string {
  return shell === 'posix'
    ? `cd ${quotePosixWord(path)}`
    : `Set-Location -LiteralPath ${quotePowerShellString(path)}`;
}

/** Opens a tab on the machine, does the work once it is ready, and closes it whatever happens. */
export function withRunTab<Result>(
  deps: RunTabDeps,
  destination: Destination,
  secrets: readonly string[],
  work: (tab: RunTab) => Promise<Result>,
): Promise<Result> {
  const { runsInFlight } = deps;
  const visit = async () => {
    const tab = new RunTab(deps, destination, secrets);
    try {
      await tab.open();
      return await work(tab);
    } finally {
      tab.close();
    }
  };
  return runsInFlight?.track(visit()) ?? visit();
}

async function untilReady(deps: RunTabDeps, id: string): Promise<void> {
  const { terminalService } = deps;
  const tab = await withStopReason(deps, (signal) =>
    waitForTabState(terminalService, id, {
      limitMs: deps.readyTimeoutMs ?? READY_TIMEOUT_MS,
      pollMs: deps.readyPollMs,
      signal,
      isSettled: ({ runtimeState }) => runtimeState !== 'initializing',
    }),
  );
  if (!tab) throw new Error(TAB_CLOSED);
  if (tab.runtimeState === 'ready') return;
  const what =
    tab.runtimeState === 'initializing' ? 'session ready timeout' : 'session exited before becoming ready';
  const why =
    readFailures(terminalService.getBufferDelta(id, 0)).join('; ') ||
    terminalService.getRecentOutput(id).trimEnd().split('\n').at(-1);
  throw new Error(why ? `${what}: ${why}` : what);
}

export function pause(deps: RunTabDeps, seconds = 0, signal?: AbortSignal): Promise<void> {
  const ms = timerMs(seconds);
  return (
    deps.sleepMs?.(ms) ??
    withStopReason(deps, (stop) =>
      waitWithSignal(ms, AbortSignal.any([stop, signal].filter((given) => given !== undefined))),
    )
  );
}

/** A wait that the end of the process cuts short fails with words that a record can show. */
async function withStopReason<Result>(
  { runsInFlight }: RunTabDeps,
  wait: (signal?: AbortSignal) => Promise<Result>,
): Promise<Result> {
  try {
    return await wait(runsInFlight?.signal);
  } catch (error) {
    throw runsInFlight?.signal.reason ?? error;
  }
}
