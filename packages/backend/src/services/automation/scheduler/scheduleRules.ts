import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { expectedIntervalMinutes } from '@tovrel/shared/automation/cron.ts';
import { MINUTE_MS } from '@tovrel/shared/util/durations.ts';

/** A task has drifted after this many of its intervals without a run, but never within the hour. */
const DRIFT_INTERVALS = 3;
const MIN_DRIFT_MINUTES = 60;

export type SkipReason = 'disabled' | 'paused' | 'overlap-skip';
export type FireDecision = { fire: true } | { fire: false; reason: SkipReason };

export interface ScheduleDriftEntry {
  taskId: string;
  taskName: string;
  /** Infinite for a task that never ran. */
  minutesSinceLastRun: number;
  expectedIntervalMinutes: number;
  drifted: boolean;
}

/** A time that cannot be read is no pause. */
export function isPaused({ pausedUntil = '' }: ScheduledTask, now: Date): boolean {
  return now.getTime() < Date.parse(pausedUntil);
}

export function shouldFire(task: ScheduledTask, now: Date, isRunning: boolean): FireDecision {
  if (!task.enabled) return { fire: false, reason: 'disabled' };
  if (isPaused(task, now)) return { fire: false, reason: 'paused' };
  if (isRunning && (task.maxConcurrent ?? 1) <= 1) return { fire: false, reason: 'overlap-skip' };
  return { fire: true };
}

/** How long ago each task that should be firing last ran. */
export function detectDrift(tasks: readonly ScheduledTask[], now: Date): ScheduleDriftEntry[] {
  return tasks.flatMap((task) => {
    const interval = task.enabled && !isPaused(task, now) ? intervalOf(task) : undefined;
    if (interval === undefined) return [];
    const lastRun = Date.parse(task.lastRunAt ?? '');
    const minutes = Number.isNaN(lastRun) ? Number.POSITIVE_INFINITY : (now.getTime() - lastRun) / MINUTE_MS;
    return {
      taskId: task.id,
      taskName: task.name,
      minutesSinceLastRun: minutes,
      expectedIntervalMinutes: interval,
      drifted: minutes > Math.max(MIN_DRIFT_MINUTES, DRIFT_INTERVALS * interval),
    };
  });
}

function intervalOf({ cron }: ScheduledTask): number | undefined {
  try {
    return expectedIntervalMinutes(cron);
  } catch {
    // One task with a malformed expression must not hide the drift of the others.
    return undefined;
  }
}
