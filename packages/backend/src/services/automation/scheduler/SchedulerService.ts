import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { isDue } from '@tovrel/shared/automation/cron.ts';
import { DAY_MS, MINUTE_MS } from '@tovrel/shared/util/durations.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { present } from '../../../util/present.ts';
import { RunHistoryStore, type ScheduledRunRecord } from './RunHistoryStore.ts';
import { type SkipReason, shouldFire } from './scheduleRules.ts';
import { untilTurnIsOver } from './untilTurnIsOver.ts';

const log = logger('scheduler');

/** How far back a tick looks after the machine has slept. */
const MAX_CATCH_UP_MS = DAY_MS;
/** The tasks of a minute run one after another, but one that takes hours, or hangs, holds up the others no longer. */
const LONGEST_TURN_MS = 2 * MINUTE_MS;
/** A clock that goes back by more was wrong before, and is followed; by less, no minute is walked twice. */
const LARGEST_STEP_BACK_MS = 10 * MINUTE_MS;

export interface SchedulerOptions {
  getTasks(): readonly ScheduledTask[];
  /** Resolves when the run is over, with what it has to show; a rejection marks it failed. */
  run(task: ScheduledTask, fireTime: Date): Promise<string | undefined>;
  /** When given, it is told of a due task in place of a run; only `runNow` runs tasks then. */
  onDue?(task: ScheduledTask): void;
  /** Told of every minute that a tick walks, after the tasks of that minute. */
  onMinute?(minute: Date): void;
  onSkip?(task: ScheduledTask, reason: SkipReason, time: Date): void;
  /** Whether a task that is due finds work although a run of it is under way. */
  canJoin?(task: ScheduledTask): boolean;
  now?(): Date | number;
  intervalMs?: number;
  history?: RunHistoryStore;
}

/** `error` says why a run that took place has failed, `output` what one that has not has to show. */
export type RunNowResult =
  { ran: true; error?: string; output?: string } | { ran: false; reason: SkipReason };

/** Fires the tasks that are due, each at most once a tick. */
export class SchedulerService {
  readonly history: RunHistoryStore;
  readonly #options: SchedulerOptions;
  #timer: NodeJS.Timeout | undefined;
  #lastTickMs = 0;

  constructor(options: SchedulerOptions) {
    this.#options = options;
    this.history = options.history ?? new RunHistoryStore();
  }

  /** The minutes before a start are never walked. */
  start(): void {
    if (this.#timer) return;
    this.#lastTickMs = this.#now().getTime();
    this.#awaitNextTick();
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** Ticks fall on the clock's minutes: a timer that drifts would come late by up to one, and now and then miss one. */
  #awaitNextTick(): void {
    const { intervalMs = MINUTE_MS } = this.#options;
    const delayMs = intervalMs - (this.#now().getTime() % intervalMs);
    this.#timer = setTimeout(() => {
      this.#awaitNextTick();
      log.inBackground('A tick', this.tick());
    }, delayMs).unref();
  }

  /** Walks the minutes since the last tick and waits for the runs that it starts in turn, so ticks may overlap. */
  async tick(): Promise<void> {
    const now = this.#now();
    const fired = new Set<string>();
    for (const minute of this.#claimMinutes(now.getTime())) {
      const isCurrent = now.getTime() - minute.getTime() < MINUTE_MS;
      for (const task of this.#options.getTasks()) {
        if (!task.enabled || fired.has(task.id) || !(isCurrent || task.catchUp) || !isDue(task, minute))
          continue;
        fired.add(task.id);
        await untilTurnIsOver(this.#fire(task.id, minute, now), LONGEST_TURN_MS);
      }
      log.attempt('The minute hook', undefined, () => this.#options.onMinute?.(minute));
    }
  }

  /** Taken before the first run starts, so that each minute belongs to one tick. */
  #claimMinutes(nowMs: number): Date[] {
    const lastTickMs = this.#lastTickMs || nowMs - (nowMs % MINUTE_MS) - 1;
    const wasWrong = lastTickMs - nowMs > LARGEST_STEP_BACK_MS;
    this.#lastTickMs = wasWrong ? nowMs : Math.max(lastTickMs, nowMs);
    const from = Math.max(lastTickMs, nowMs - MAX_CATCH_UP_MS);
    const minutes: Date[] = [];
    for (let at = from - (from % MINUTE_MS) + MINUTE_MS; at <= nowMs; at += MINUTE_MS)
      minutes.push(new Date(at));
    return minutes;
  }

  async #fire(taskId: string, minute: Date, now: Date): Promise<void> {
    const { getTasks, onDue, onSkip } = this.#options;
    // It may have been changed or deleted while the tasks before it ran.
    const task = getTasks().find(({ id }) => id === taskId);
    if (!task) return;
    const decision = shouldFire(task, now, this.#isRunning(taskId) && !this.#options.canJoin?.(task));
    if (!decision.fire) {
      if (decision.reason === 'overlap-skip') this.history.skip(taskId);
      log.attempt('The skip hook', undefined, () => onSkip?.(task, decision.reason, minute));
    } else if (onDue) onDue(task);
    else await this.execute(task, minute);
  }

  /** Runs a task whether it is due or not, unless it is disabled, paused or still running. */
  async runNow(task: ScheduledTask): Promise<RunNowResult> {
    const now = this.#now();
    const decision = shouldFire(task, now, this.#isRunning(task.id));
    if (!decision.fire) {
      this.#options.onSkip?.(task, decision.reason, now);
      return { ran: false, reason: decision.reason };
    }
    const { error, output } = await this.execute(task, now);
    return present({ ran: true as const, error, output });
  }

  /** One run under the overlap guard, with its entry in the history, which keeps no output. */
  async execute(task: ScheduledTask, fireTime: Date): Promise<ScheduledRunRecord & { output?: string }> {
    const at = fireTime.toISOString();
    const end = this.history.begin(task.id, at);
    const startedAt = Date.now();
    const { output, error } = await Promise.try(() => this.#options.run(task, fireTime)).then(
      (shown) => ({ output: shown || undefined, error: undefined }),
      (failure: unknown) => ({ output: undefined, error: messageOf(failure) }),
    );
    const durationMs = Date.now() - startedAt;
    const record = present({ at, ok: error === undefined, durationMs, error });
    end(record);
    return present({ ...record, output });
  }

  #isRunning(taskId: string): boolean {
    return this.history.underWay(taskId).length > 0;
  }

  #now(): Date {
    return new Date(this.#options.now?.() ?? Date.now());
  }
}
