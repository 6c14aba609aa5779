import type { ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { AutomationManager } from '../AutomationManager.ts';
import { withLastLines } from '../targets/RunFailure.ts';
import { executeScheduledTask, type ScheduledTaskRunnerDeps } from './executeScheduledTask.ts';
import type { SchedulerService } from './SchedulerService.ts';
import type { SkipReason } from './scheduleRules.ts';

const log = logger('scheduler');

type Deps = ScheduledTaskRunnerDeps & { automationManager: AutomationManager };

export function logDueTask({ name, cron, timezone }: ScheduledTask): void {
  log.info(`due task: ${name} (${cron}${timezone ? ` @ ${timezone}` : ''})`);
}

export function reportSkippedTask(
  { history }: SchedulerService,
  task: ScheduledTask,
  reason: SkipReason,
): void {
  const { id, name, pausedUntil } = task;
  if (reason === 'paused') log.info(`task "${name}" paused until ${pausedUntil}`);
  if (reason !== 'overlap-skip') return;
  log.warn(`task "${name}" still running — skipping this firing (overlap guard)`);
  alertOfFailures(task, history.consecutiveFailures(id));
}

/**
 * One run with all that follows from it: stamp, alert and the next task. Answers what its commands have printed last. A
 * failed run rejects only after all that.
 */
export async function runScheduledTask(
  deps: Deps,
  scheduler: SchedulerService,
  task: ScheduledTask,
): Promise<string> {
  deps.runsInFlight?.signal.throwIfAborted();
  logDueTask(task);
  const end = deps.runsInFlight?.journal?.begin('task', task.id);
  const { failure, output } = await runAndLog(deps, task);
  log.attempt('Stamping the task', undefined, () =>
    deps.automationManager.markScheduledTaskRun(task.id, failure),
  );
  end?.();
  // The history learns of this run only when it is over.
  if (failure !== undefined) alertOfFailures(task, scheduler.history.consecutiveFailures(task.id) + 1);
  await runNextTask(deps, scheduler, task, failure === undefined ? 'onSuccess' : 'onFailure');
  if (failure !== undefined) throw new Error(failure);
  return output;
}

async function runAndLog(deps: Deps, task: ScheduledTask): Promise<{ failure?: string; output: string }> {
  const label = `task "${task.name}"`;
  try {
    const outcomes = await executeScheduledTask(deps, task);
    const failures = outcomes
      .filter(({ ok }) => !ok)
      .map(({ target, error }) => `target ${target} failed: ${error ?? 'unknown'}`);
    for (const failure of failures) log.warn(`${label} ${failure}`);
    log.info(`${label} finished: ${outcomes.length - failures.length}/${outcomes.length} target(s) ok`);
    const printed = outcomes.filter(({ exitCode, output }) => exitCode === 0 && output?.trim());
    const output = printed.map((outcome) => withLastLines(`${outcome.target}:`, outcome.output)).join('\n');
    return { output, ...(failures.length > 0 && { failure: failures.join('\n') }) };
  } catch (error) {
    log.warn(`${label} could not run:`, messageOf(error));
    return { output: '', failure: messageOf(error) };
  }
}

function alertOfFailures({ name, alertAfterFailures = 0 }: ScheduledTask, failures: number): void {
  if (alertAfterFailures <= 0 || failures < alertAfterFailures) return;
  log.warn(
    `task "${name}" has failed ${failures} consecutive run(s) — alert threshold ${alertAfterFailures} reached`,
  );
}

async function runNextTask(
  { automationManager }: Deps,
  scheduler: SchedulerService,
  task: ScheduledTask,
  link: 'onSuccess' | 'onFailure',
): Promise<void> {
  const nextId = task[link];
  if (!nextId) return;
  const next = automationManager.listScheduledTasks().find(({ id }) => id === nextId);
  if (!next) return log.warn(`chain target "${nextId}" not found`);
  log.info(`chaining "${task.name}" → "${next.name}" (${link})`);
  const { maxConcurrent = 1 } = next;
  // Tasks that may overlap themselves and lead back to each other would go on for ever.
  const isFull = maxConcurrent > 1 && scheduler.history.underWay(nextId).length >= maxConcurrent;
  const result = isFull ? { ran: false, reason: 'overlap-skip' } : await scheduler.runNow(next);
  if (!result.ran) log.warn(`chained task "${next.name}" was not run: ${result.reason}`);
}
