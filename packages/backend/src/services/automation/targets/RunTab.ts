import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { TurnQueue } from '@tovrel/shared/util/TurnQueue.ts';
import { waitWithSignal } from '../../../util/async/abort.ts';
import type { TerminalCommandResult, TerminalCommandTask } from '../../terminal/commands/commandTasks.ts';
import { WAIT_LIMIT_MS } from '../../terminal/commands/commandWait.ts';
import type { TerminalService } from '../../terminal/TerminalService.ts';
import { waitForTabState } from '../../terminal/waitForTabState.ts';
import type { Destination } from './destinations.ts';
import type { RunsInFlight } from './RunsInFlight.ts';

const log = logger('automation');

const READY_TIMEOUT_MS = 60_000;
/** A longer timer would fire at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;
/** Timers and the clock differ by a moment. */
const CLOCK_SLACK_MS = 1000;
/** A device that knows no such command may never tell that it is done with it. */
const HISTORY_OFF_SECONDS = 10;
/** What bash and zsh ask with while a quote or a here-document is open. */
const ASKS_FOR_REST = /(?:^|\n)(?:\w*quote|heredoc)?> ?$/;
/** The characters at the end of an output that records keep. */
const OUTPUT_TAIL = 4096;

export interface RunTabDeps {
  terminalService: TerminalService;
  runsInFlight?: RunsInFlight;
  /** Takes the place of the timer in every pause of a run. */
  sleepMs?: (ms: number) => Promise<void>;
  readyTimeoutMs?: number;
  readyPollMs?: number;
}

export interface TimedCommandResult {
  /** Negative when the command's end was not seen. */
  exitCode: number;
  stdoutDelta: string;
  timedOut: boolean;
  /** Why its end was not seen, where that is known. */
  unseen?: string;
}

export type ShellKind = 'posix' | 'powershell' | 'cmd';

/** The tab of one run on one machine. Commands that come at the same time take turns. */
export class RunTab {
  readonly #deps: RunTabDeps;
  readonly #id: string;
  readonly #turns = new TurnQueue();
  /** Since when the tab has been held by a command that was given up on. */
  #interruptedAt: number | undefined;

  constructor(deps: RunTabDeps, id: string) {
    this.#deps = deps;
    this.#id = id;
  }

  get shell(): ShellKind {
    const { terminalService } = this.#deps;
    const config = terminalService.getTerminalConfig(this.#id);
    if (config?.type === 'winrm') return config.transport === 'psrp' ? 'powershell' : 'cmd';
    return terminalService.getRemoteOs(this.#id) === 'windows' ? 'powershell' : 'posix';
  }

  /** The time-out counts from the command's turn on. */
  run(command: string, timeoutSeconds?: number): Promise<TimedCommandResult> {
    return this.#turns.run(async () => {
      this.#assertOpen();
      await this.#untilFree();
      const result = await runCommandWithTimeout(this.#deps, this.#id, command, timeoutSeconds).finally(() =>
        this.#assertOpen(),
      );
      this.#interruptedAt = result.exitCode < 0 ? Date.now() : undefined;
      return result;
    });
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
    if (!this.#deps.terminalService.getTerminalConfig(this.#id)) throw new Error('its tab was closed');
  }

  /**
   * An interrupted command gets time to tidy up. One that stays (a pager, a database client, a login to another machine)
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

/** Opens a tab on the machine, does the work once it is ready, and closes it whatever happens. */
export function withRunTab<Result>(
  deps: RunTabDeps,
  destination: Destination,
  secrets: readonly string[],
  work: (tab: RunTab) => Promise<Result>,
): Promise<Result> {
  const { terminalService, runsInFlight } = deps;
  const visit = async () => {
    runsInFlight?.signal.throwIfAborted();
    const { id } = await terminalService.createRunTerminal(destination.newTab(), secrets);
    try {
      await untilReady(deps, id);
      const tab = new RunTab(deps, id);
      // A shell that ends writes all that was typed into its history file.
      if (secrets.length > 0 && tab.shell === 'posix') await tab.run('unset HISTFILE', HISTORY_OFF_SECONDS);
      return await work(tab);
    } finally {
      log.attempt(`Closing the tab on ${destination.name}`, undefined, () => terminalService.kill(id));
    }
  };
  return runsInFlight?.track(visit()) ?? visit();
}

async function untilReady(deps: RunTabDeps, id: string): Promise<void> {
  const tab = await withStopReason(deps, (signal) =>
    waitForTabState(deps.terminalService, id, {
      limitMs: deps.readyTimeoutMs ?? READY_TIMEOUT_MS,
      pollMs: deps.readyPollMs,
      signal,
      isSettled: ({ runtimeState }) => runtimeState !== 'initializing',
    }),
  );
  if (tab?.runtimeState === 'ready') return;
  throw new Error(
    tab?.runtimeState === 'initializing' ? 'session ready timeout' : 'session exited before becoming ready',
  );
}

/**
 * Runs a command until it ends or its time is up; without a time-out that is after two minutes. A command that is given
 * up on is interrupted, so that retries, checks and rollbacks find the tab free.
 */
export async function runCommandWithTimeout(
  deps: RunTabDeps,
  tabId: string,
  command: string,
  timeoutSeconds = 0,
): Promise<TimedCommandResult> {
  const stop = deps.runsInFlight?.signal;
  stop?.throwIfAborted();
  const hasLimit = timeoutSeconds > 0;
  const limit = new AbortController();
  const timer = hasLimit ? setTimeout(() => limit.abort(), timerMs(timeoutSeconds)) : undefined;
  try {
    const signal = AbortSignal.any(stop ? [limit.signal, stop] : [limit.signal]);
    const { exitCode, stdoutDelta, unseen } = await awaitCommand(
      deps.terminalService,
      tabId,
      command,
      signal,
      hasLimit,
    );
    if (exitCode < 0) stop?.throwIfAborted();
    if (exitCode < 0 && limit.signal.aborted) return { exitCode: -1, stdoutDelta: '', timedOut: true };
    return { exitCode, stdoutDelta, timedOut: false, ...(unseen && { unseen }) };
  } catch (error) {
    // Under a time-out, a tab that refuses the command counts as an attempt that failed.
    if (!hasLimit || stop?.aborted || timeoutSeconds === Number.POSITIVE_INFINITY) throw error;
    return { exitCode: -1, stdoutDelta: '', timedOut: false, unseen: messageOf(error) };
  } finally {
    clearTimeout(timer);
  }
}

async function awaitCommand(
  terminals: TerminalService,
  tabId: string,
  command: string,
  signal: AbortSignal,
  outlastsWaitLimit: boolean,
): Promise<TerminalCommandResult & { unseen?: string }> {
  const startedAt = Date.now();
  // A host that gives up by itself would leave the command running beside the rollback.
  const options = { signal, hostLimitMs: Number.POSITIVE_INFINITY };
  let result = await terminals.runCommandAndWait(tabId, command, options);
  const taskId = result.history_command_match_id;
  const isRunning = () => terminals.getActiveTaskId(tabId) === taskId;
  while (outlastsWaitLimit && isRunning()) result = await terminals.waitForTask(tabId, taskId, { signal });

  if (isRunning()) {
    await terminals.waitForTask(tabId, taskId, { signal: AbortSignal.abort() });
    return {
      ...result,
      stdoutDelta: `Command timed out (${WAIT_LIMIT_MS / 1000}s) and was interrupted.`,
      unseen: `still running after ${WAIT_LIMIT_MS / 1000}s`,
    };
  }
  if (result.exitCode !== -1) return result;
  // A tab without completion markers has been given up on by the service, but its command may still run.
  if (Date.now() - startedAt > WAIT_LIMIT_MS - CLOCK_SLACK_MS) terminals.interrupt(tabId);
  return { ...result, unseen: whyUnseen(result, terminals.getCommandTask(tabId, taskId)) };
}

function whyUnseen({ stdoutDelta }: TerminalCommandResult, task?: TerminalCommandTask): string | undefined {
  if (task?.status === 'aborted' && task.exitCode === -1) return 'the session ended';
  if (task?.status !== 'finished' || task.exitCode !== undefined) return undefined;
  return ASKS_FOR_REST.test(stdoutDelta)
    ? 'the shell waited for the rest of the command: is a quote left open?'
    : 'the shell did not report one';
}

/** The exit code as records show it, with what is known of an end that was not seen. */
export function shownExit({ exitCode, unseen }: TimedCommandResult): string {
  return unseen ? `${exitCode}, ${unseen}` : `${exitCode}`;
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

function timerMs(seconds: number): number {
  return Math.min(Math.max(0, seconds) * 1000, LONGEST_TIMER_MS);
}

export function outputTail(output: string): string {
  return output.slice(-OUTPUT_TAIL);
}
