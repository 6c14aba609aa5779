import type { Playbook, ScheduledTask } from '@tovrel/shared/automation/automation.ts';
import { MINUTE_MS } from '@tovrel/shared/util/durations.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import type { AutomationManager } from '../AutomationManager.ts';
import { type RunCatalogue, resolveScriptCommand } from '../catalogue/RunCatalogue.ts';
import { executePlaybook } from '../playbooks/executePlaybook.ts';
import { failuresOf } from '../playbooks/runRecords.ts';
import { announcement, type Destination, resolveDestinations } from '../targets/destinations.ts';
import { describeFailure, withLastLines } from '../targets/RunFailure.ts';
import { pause, type RunTabDeps, withRunTab } from '../targets/RunTab.ts';
import { type ConnectionSettings, findLostTargets, isLocalScope } from '../targets/resolveTargets.ts';
import { outputTail, shownExit } from '../targets/timedCommand.ts';
import { BusyMachines } from './BusyMachines.ts';
import { untilTurnIsOver } from './untilTurnIsOver.ts';

const DEFAULT_RETRY_DELAY_SECONDS = 60;
/** The characters at the beginning of a playbook's run record that an outcome keeps. */
const RECORD_HEAD = 2048;
/** The machines of a task get its command one after another, but one on which it hangs holds up the next no longer. */
const LONGEST_TURN_MS = MINUTE_MS;

export interface ScheduledTaskRunnerDeps extends RunTabDeps {
  automationManager: RunCatalogue & Pick<AutomationManager, 'getPlaybook'>;
  getSettings(): ConnectionSettings;
  onLog?: (line: string) => void;
  longestTurnMs?: number;
  busyMachines?: BusyMachines;
}

export interface ScheduledTaskOutcome {
  target: string;
  ok: boolean;
  exitCode?: number;
  output?: string;
  /** Why it has failed, with the last of the output. */
  error?: string;
}

export function resolveScheduledTaskCommand(
  task: Pick<ScheduledTask, 'name' | 'command' | 'scriptId'>,
  catalogue: Pick<RunCatalogue, 'listScripts'>,
): string {
  const label = `Scheduled task "${task.name}"`;
  if (task.command?.trim()) return task.command.trim();
  if (task.scriptId) return resolveScriptCommand(task.scriptId, catalogue, label);
  throw new Error(`${label} has neither an inline command nor a scriptId`);
}

/** Runs a task once on each of its targets. Fails, before any tab opens, only when it has no command. */
export async function executeScheduledTask(
  deps: ScheduledTaskRunnerDeps,
  task: ScheduledTask,
): Promise<ScheduledTaskOutcome[]> {
  if (task.playbookId) {
    const refuse = (error: string) => [{ target: 'playbook', ok: false, error }];
    const playbook = deps.automationManager.getPlaybook(task.playbookId);
    if (!playbook)
      return refuse(`scheduled task "${task.name}" references missing playbook "${task.playbookId}"`);
    if (!playbook.requireApproval) return executePlaybookForTask(deps, task, playbook);
    return refuse(
      `playbook "${playbook.name}" is MOP-gated (requireApproval); schedule it via a change record instead`,
    );
  }

  const command = resolveScheduledTaskCommand(task, deps.automationManager);
  const outcomes: ScheduledTaskOutcome[] = findLostTargets(task, deps.getSettings());
  const runs: Promise<ScheduledTaskOutcome>[] = [];
  const { busyMachines = new BusyMachines() } = deps;
  const machines = machinesOf(deps, task);
  const free = machines.filter((machine) => busyMachines.isFree(task, machine));
  for (const { name } of machines.filter((machine) => !free.includes(machine)))
    outcomes.push({ target: name, ok: false, error: 'an earlier run is still under way there' });
  // All at once: the next run may begin before this one has come to its last machine.
  for (const machine of free) busyMachines.claim(task, machine);
  for (const machine of free) {
    logEvent(deps, task, announcement(machine));
    const run = runOn(deps, machine, command).finally(() => busyMachines.release(task, machine));
    runs.push(run);
    await untilTurnIsOver(run, deps.longestTurnMs ?? LONGEST_TURN_MS);
  }
  outcomes.push(...(await Promise.all(runs)));
  return isLocalScope(task) ? applyRetries(deps, task, outcomes) : outcomes;
}

function machinesOf({ getSettings }: ScheduledTaskRunnerDeps, task: ScheduledTask): Destination[] {
  return resolveDestinations(task, getSettings(), { idPrefix: 'sch', title: `[sched] ${task.name}` });
}

/** Whether the run under way holds some of the task's machines, and leaves others to the next one. */
export function leavesMachinesFree(
  deps: ScheduledTaskRunnerDeps & { busyMachines: BusyMachines },
  task: ScheduledTask,
): boolean {
  const areFree = machinesOf(deps, task).map((machine) => deps.busyMachines.isFree(task, machine));
  return areFree.includes(true) && areFree.includes(false);
}

async function runOn(
  deps: RunTabDeps,
  destination: Destination,
  command: string,
): Promise<ScheduledTaskOutcome> {
  const target = destination.name;
  try {
    // A backup takes as long as it takes.
    const result = await withRunTab(deps, destination, [], (tab) =>
      tab.run(command, Number.POSITIVE_INFINITY),
    );
    const { exitCode, stdoutDelta } = result;
    const ok = exitCode === 0;
    return {
      target,
      ok,
      exitCode,
      output: outputTail(stdoutDelta),
      ...(!ok && { error: withLastLines(`exit code ${shownExit(result)}`, stdoutDelta) }),
    };
  } catch (error) {
    return { target, ok: false, error: messageOf(error) };
  }
}

export function executeScheduledTaskNoRetry(
  deps: ScheduledTaskRunnerDeps,
  task: ScheduledTask,
): Promise<ScheduledTaskOutcome[]> {
  return executeScheduledTask(deps, { ...task, retryAttempts: 0 });
}

/** Runs the task again for each failed outcome, as often as it allows. */
export async function applyRetries(
  deps: ScheduledTaskRunnerDeps,
  task: ScheduledTask,
  outcomes: readonly ScheduledTaskOutcome[],
): Promise<ScheduledTaskOutcome[]> {
  const { retryAttempts = 0, retryDelaySeconds = DEFAULT_RETRY_DELAY_SECONDS } = task;
  const final: ScheduledTaskOutcome[] = [];
  for (let outcome of outcomes) {
    const { target } = outcome;
    for (let retry = 1; !outcome.ok && retry <= retryAttempts; retry++) {
      const next = `retry ${retry}/${retryAttempts} in ${retryDelaySeconds}s`;
      logEvent(deps, task, ` target ${target} failed (${outcome.error?.split('\n', 1)[0]}); ${next}`);
      await pause(deps, retryDelaySeconds);
      // A retry that cannot even start leaves the failure before it standing.
      const again = await executeScheduledTaskNoRetry(deps, task).catch(() => []);
      outcome = again.find((candidate) => candidate.target === target) ?? outcome;
    }
    final.push(outcome);
  }
  return final;
}

/** The playbook runs on its own scope, with the defaults of its parameters. */
export async function executePlaybookForTask(
  deps: ScheduledTaskRunnerDeps,
  task: ScheduledTask,
  playbook: Playbook,
): Promise<ScheduledTaskOutcome[]> {
  const target = `playbook:${playbook.name}`;
  logEvent(deps, task, ` → playbook "${playbook.name}" (${playbook.steps.length} steps)`);
  try {
    const record = await executePlaybook({ ...deps, onLog: undefined }, playbook);
    const output = JSON.stringify(record).slice(0, RECORD_HEAD);
    if (record.ok) return [{ target, ok: true, output }];
    const failures = failuresOf(record).map(describeFailure);
    return [{ target, ok: false, output, error: ['playbook status: failed', ...failures].join('\n') }];
  } catch (error) {
    return [{ target, ok: false, error: messageOf(error) }];
  }
}

function logEvent({ onLog }: ScheduledTaskRunnerDeps, task: ScheduledTask, rest: string): void {
  onLog?.(`[scheduler] task "${task.name}"${rest}`);
}
