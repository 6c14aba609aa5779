/*
 * Lets the assistant manage scheduled tasks: store them, run one at once, and report on their
 * history, drift and cron syntax. Creating, running now and updates that change what runs pass
 * through `judge`, which gathers the commands and scopes of the task and of the tasks chained to
 * it, and hands them to `refusalOf`. Only when no refusal comes back is the catalogue written or
 * the runner called. The reporting helpers combine the run records, which begin with the process,
 * with the stamps stored on the tasks.
 */
import type { AutomationScope, ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { datePartsInTz, validateCron } from '@tovrel/shared/automation/cron.ts';
import { z } from 'zod';
import { present } from '../../../../util/present.ts';
import { commandIfAny, listPlaybookCommands } from '../../../automation/playbooks/playbookContents.ts';
import { resolveScheduledTaskCommand } from '../../../automation/scheduler/executeScheduledTask.ts';
import type { ScheduledRunRecord } from '../../../automation/scheduler/RunHistoryStore.ts';
import { detectDrift, type ScheduleDriftEntry } from '../../../automation/scheduler/scheduleRules.ts';
import { findLostTargets } from '../../../automation/targets/resolveTargets.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import {
  type CatalogueCall,
  catalogueTool,
  changesWhatRuns,
  listing,
  parenthesized,
  quoteRecord,
  settingsFromContext,
  showLastingWork,
} from './toolFrame.ts';

const text = z.string().optional();
const number = z.number().optional();
const texts = z.array(z.string()).optional();

export const manageScheduledTaskSchema = z.object({
  action: z.enum(['create', 'update', 'delete', 'list', 'runNow', 'history', 'drift', 'validate']),
  id: text,
  name: text,
  cron: text,
  scriptId: text,
  command: text,
  groupId: text,
  tags: texts,
  targets: texts,
  enabled: z.boolean().optional(),
  retryAttempts: number,
  retryDelaySeconds: number,
  timezone: text,
  catchUp: z.boolean().optional(),
  maxConcurrent: number,
  pausedUntil: text,
  playbookId: text,
  onSuccess: text,
  onFailure: text,
  alertAfterFailures: number,
});

type Args = z.output<typeof manageScheduledTaskSchema>;
type Fields = Omit<Args, 'action' | 'id'>;

export const manageScheduledTask = catalogueTool<Args>(
  'manage_scheduled_task',
  ({ action, id, ...fields }, call) => {
    const { catalogue, context } = call;
    // Read once per call, so that the lookup by id and the reports work on the same list.
    const tasks = catalogue.listScheduledTasks();
    switch (action) {
      case 'list':
        return listing('Scheduled tasks', tasks.map(summarize), 'No scheduled tasks.');
      case 'create':
        return create(fields, call);
      case 'validate':
        if (!fields.cron) return 'validate requires cron.';
        return findCronFault(fields.cron) ?? `Cron "${fields.cron}" is valid.`;
      case 'drift':
        return describeDrift(detectDrift(tasks, new Date()), context);
      case 'history':
        return describeHistory(tasks, id, context);
    }
    // Only update, delete and runNow get this far; the actions above either need no id or, like
    // history, treat it as a filter.
    if (!id) return `${action} requires id.`;
    if (action === 'delete') return `${catalogue.deleteScheduledTask(id) ? 'Deleted' : 'No'} task ${id}.`;
    const task = tasks.find((stored) => stored.id === id);
    if (!task) return `No task ${id}.`;
    return action === 'update' ? update(task, fields, call) : runNow(task, call);
  },
);

/** Without it the model would promise a run that never comes. */
const ONLY_WHEN_ASKED = 'But the desktop runs its tasks only when asked: this one will not run by itself.';

async function create(fields: Fields, call: CatalogueCall): Promise<string> {
  const { name, cron, scriptId, command, playbookId, timezone, pausedUntil, enabled = true } = fields;
  if (!name || !cron) return 'create requires name + cron.';
  if (!scriptId && !command && !playbookId) return 'create requires scriptId, command, or playbookId.';
  const task = { ...fields, name, cron, enabled };
  // `??` stops at the first fault, so `judge` is reached only by a task whose cron, zone and pause
  // can be read. The order also decides which fault is reported when there are several.
  const refusal =
    findCronFault(cron) ??
    findZoneFault(timezone) ??
    findPauseFault(pausedUntil) ??
    (await judge(task, call));
  if (refusal) return refusal;
  const { id } = call.catalogue.createScheduledTask(task);
  const created = `Created scheduled task "${name}" (id=${id}, cron="${cron}"${timezone ? ` @ ${timezone}` : ''}). It will be evaluated by the local scheduler.`;
  return [
    created,
    ...findScopeFaults(task, call),
    ...(call.context.keepsNoSchedule ? [ONLY_WHEN_ASKED] : []),
  ].join(' ');
}

/** What will fail at every run, and would else be known only then. */
function findScopeFaults(task: Omit<ScheduledTask, 'id'>, { catalogue, context }: CatalogueCall): string[] {
  const { playbookId } = task;
  const playbook = playbookId ? catalogue.getPlaybook(playbookId) : undefined;
  if (playbookId && !playbook) return [`But there is no playbook "${playbookId}".`];
  // With a playbook, its scope is checked instead of the task's own, the same choice that `judge`
  // makes.
  return findLostTargets(playbook ?? task, settingsFromContext(context)).map(({ error }) => `But ${error}.`);
}

async function update(task: ScheduledTask, fields: Fields, call: CatalogueCall): Promise<string> {
  // The named fields can be changed; whatever remains in `fixed`, such as `timezone` or
  // `pausedUntil`, is never passed on. An update with a new cron and a `pausedUntil` therefore
  // saves the cron and names `pausedUntil` as left alone.
  const { name, cron, scriptId, command, enabled, groupId, tags, targets, ...fixed } = fields;
  const given = present({ name, cron, scriptId, command, enabled, groupId, tags, targets });
  // Switching a task off is always allowed, whatever it holds.
  const isJudged = changesWhatRuns(present({ ...given, enabled: enabled || undefined }));
  // A cron left out is not checked, but an empty one is, since it would replace the stored value.
  // `judge` sees the stored task with the new values laid over it.
  const refusal =
    (cron === undefined ? undefined : findCronFault(cron)) ??
    (isJudged ? await judge({ ...task, ...given }, call) : undefined);
  if (refusal) return refusal;
  const updated = `Updated task "${call.catalogue.updateScheduledTask({ ...given, id: task.id }).name}".`;
  // A model that believes the task to be paused now would tell the user so.
  const ignored = Object.keys(present(fixed)).join(', ');
  return ignored ? `${updated} Left as stored, since only create takes them: ${ignored}.` : updated;
}

async function runNow(task: ScheduledTask, call: CatalogueCall): Promise<string> {
  const { context } = call;
  if (!context.scheduledTaskRunner) return 'Run-now is not available in this runtime.';
  // A stored task is judged again, because its scripts, playbook and follow-up tasks are looked up
  // at this moment and may have changed since it was saved.
  const refusal = await judge(task, call);
  if (refusal) return refusal;
  showLastingWork(`Scheduled task: ${task.name}`, call);
  const result = await context.scheduledTaskRunner(task);
  // `ran` being false means the task did not start, which is told apart from a run that started
  // and failed.
  if (!result.ran) return `Task "${task.name}" not run: ${result.reason}.`;
  const { output = '' } = result;
  // Compared with undefined, so that an empty error text still counts as a failure.
  if (result.error === undefined)
    return [`Task "${task.name}" executed now.`, ...(output ? [quoteRecord(output)] : [])].join('\n');
  return `Task "${task.name}" executed now and FAILED: ${quoteRecord(result.error)}`;
}

/** Why the task must not run; what follows from it counts like its own work. */
function judge(
  first: Omit<ScheduledTask, 'id'>,
  { catalogue, refusalOf }: CatalogueCall,
): Promise<string | undefined> {
  // A Set also visits members added while it is being looped over, so A → B → C is followed to the
  // end and both the success and the failure branch are included. Members are compared by
  // identity: a loop such as B → C → B ends because the catalogue's object for B is already in the
  // Set, which requires the catalogue to hand out the same objects each time.
  const chain = new Set([first]);
  for (const { onSuccess, onFailure } of chain) {
    for (const next of catalogue.listScheduledTasks())
      if (next.id === onSuccess || next.id === onFailure) chain.add(next);
  }
  const commands: string[] = [];
  const scopes: AutomationScope[] = [];
  for (const task of chain) {
    const playbook = task.playbookId ? catalogue.getPlaybook(task.playbookId) : undefined;
    // A playbook that cannot be found adds neither commands nor scope; `create` reports it
    // separately through `findScopeFaults`.
    if (task.playbookId && !playbook) continue;
    // A playbook brings its own scope and commands, and those of the task that names it are then
    // left out.
    scopes.push(playbook ?? task);
    if (playbook) commands.push(...listPlaybookCommands(playbook, catalogue));
    else commands.push(...commandIfAny(() => resolveScheduledTaskCommand(task, catalogue)));
  }
  return refusalOf(commands, scopes);
}

function findCronFault(cron: string): string | undefined {
  const result = validateCron(cron);
  return result.ok ? undefined : `Invalid cron "${cron}": ${result.reason}`;
}

/** A task in a zone that nobody knows would never fire. */
function findZoneFault(timezone: string | undefined): string | undefined {
  try {
    // The result is discarded; the call serves only to see whether the zone makes it throw.
    datePartsInTz(new Date(), timezone);
    return undefined;
  } catch {
    return `Invalid timezone "${timezone}": expected an IANA name such as "Europe/Berlin".`;
  }
}

/** A pause until a time that nobody can read would be none. */
function findPauseFault(pausedUntil = ''): string | undefined {
  // An absent or empty value means no pause and passes. Otherwise the sole test is whether
  // `Date.parse` can read it, so a time in the past is accepted too.
  if (!pausedUntil || !Number.isNaN(Date.parse(pausedUntil))) return undefined;
  return `Invalid pausedUntil "${pausedUntil}": expected an ISO-8601 time such as "2031-04-05T06:00:00Z".`;
}

function summarize({ name, id, cron, enabled, lastRunAt }: ScheduledTask): string {
  return `- ${name} (id=${id}, cron="${cron}", enabled=${enabled}${lastRunAt ? `, lastRun=${lastRunAt}` : ''})`;
}

function describeDrift(
  entries: ScheduleDriftEntry[],
  { scheduledTaskHistory }: ToolExecutionContext,
): string {
  const lines = entries
    .filter(({ drifted }) => drifted)
    .map(({ taskName, taskId, minutesSinceLastRun: minutes, expectedIntervalMinutes }) => {
      // A run still under way replaces the elapsed time, as a long run would otherwise look like a
      // missed one. Without one, 125.4 minutes against an expected 60 reads "125 min since last
      // run vs expected ≤60 min", and a value that is not finite reads "never ran".
      const [run] = scheduledTaskHistory?.underWay(taskId) ?? [];
      const ended = Number.isFinite(minutes) ? `${Math.round(minutes)} min since last run` : 'never ran';
      const since = run ? `under way since ${run.at}` : ended;
      return `- ${taskName} (id=${taskId}): ${since} vs expected ≤${expectedIntervalMinutes} min`;
    });
  return listing('Drifted task(s)', lines, `No drift detected across ${entries.length} enabled task(s).`);
}

function describeHistory(
  all: readonly ScheduledTask[],
  wantedId: string | undefined,
  { scheduledTaskHistory: store }: ToolExecutionContext,
): string {
  if (!store)
    return 'Run history is not available in this runtime (headless daemon exposes it via the gateway).';
  const tasks = wantedId ? all.filter(({ id }) => id === wantedId) : all;
  // An unknown id and an empty catalogue both leave no tasks, but get different answers.
  if (tasks.length === 0) return wantedId ? `No task ${wantedId}.` : 'No scheduled tasks.';
  const lines = tasks.map((task) => {
    const { id, name } = task;
    const records = store.history(id);
    const underWay = store.underWay(id);
    const last = records.at(-1);
    const streak = store.consecutiveFailures(id);
    // The success rate is a fraction, so 0.667 is shown as 67%. The closing fact about the last
    // run is left out while a first recorded run is still under way, since "never ran" beside it
    // would contradict it.
    const facts = [
      `${records.length} run(s) recorded`,
      `${Math.round(store.successRate(id) * 100)}% success`,
      `avg ${store.avgDurationMs(id)}ms`,
      ...(streak > 0 ? [`${streak} consecutive failure(s)`] : []),
      ...underWay.map(
        ({ at, skipped }) =>
          `under way since ${at}${parenthesized(skipped > 0 && `${skipped} firing(s) skipped because of it`)}`,
      ),
      ...(last || underWay.length === 0 ? [describeLast(last, task)] : []),
    ];
    return `- ${name} (id=${id}): ${facts.join(', ')}`;
  });
  return ['Scheduled task history:', ...lines].join('\n');
}

/** The records begin with the process; the task's own stamps outlive it. */
function describeLast(last: ScheduledRunRecord | undefined, task: ScheduledTask): string {
  const { lastRunAt, lastRunOk, lastFailure } = task;
  // A recorded failure carries its own error, so it is reported without the task's stored stamps.
  if (last?.ok === false)
    return `last FAILED at ${last.at}${last.error ? `: ${quoteRecord(last.error)}` : ''}`;
  const at = last?.at ?? lastRunAt;
  if (!at) return 'never ran';
  // The record is preferred and the stored stamp fills in. If neither knows the outcome, the text
  // says "run" instead of claiming success or failure.
  const isOk = last?.ok ?? lastRunOk;
  const run = `last ${isOk === undefined ? 'run' : isOk ? 'ok' : 'FAILED'} at ${at}`;
  if (!lastFailure) return run;
  const reason = quoteRecord(lastFailure.reason);
  // After a failed last run the stored reason belongs to that run and follows it directly.
  // Otherwise it concerns another run and gets its own time, as in "last ok at T2, latest failure
  // at T1: …".
  return isOk === false ? `${run}: ${reason}` : `${run}, latest failure at ${lastFailure.at}: ${reason}`;
}
