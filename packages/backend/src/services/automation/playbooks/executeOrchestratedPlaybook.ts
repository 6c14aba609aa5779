import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import type { Destination } from '../targets/destinations.ts';
import { shownExit } from '../targets/RunTab.ts';
import { checkDesiredState } from './conditions.ts';
import { PlaybookRun, type PlaybookRunnerDeps, type TargetRun } from './PlaybookRun.ts';
import { chunk, planDag } from './planDag.ts';
import type { PlaybookRunRecord } from './runRecords.ts';
import { StepRun, type Wording } from './StepRun.ts';
import { captureVar, resolveParams, type Variables } from './variables.ts';

export interface OrchestratedRunnerDeps extends PlaybookRunnerDeps {
  paramValues?: Variables;
}

const WORDING: Wording = {
  expectation: ({ expect }) => `"${expect}"`,
  mismatch: () => '',
  rollbackDetail: (result) => (result.exitCode === 0 ? undefined : `exit ${shownExit(result)}`),
};

/** Whether the playbook has fields that only this runner knows. */
export function playbookNeedsOrchestration({ maxParallelSteps = 1, params = [], steps }: Playbook): boolean {
  return (
    maxParallelSteps > 1 ||
    params.length > 0 ||
    steps.some(({ dependsOn, desiredState, captureVar }) => dependsOn || desiredState || captureVar)
  );
}

/**
 * Runs the steps as their dependencies allow, on one target after the other: those of its scope, unless others are given.
 * Fails, before any tab opens, for a parameter without a value and for steps that cannot be planned; what fails on a
 * target stands in the record.
 */
export async function executeOrchestratedPlaybook(
  deps: OrchestratedRunnerDeps,
  playbook: Playbook,
  destinations?: readonly Destination[],
): Promise<PlaybookRunRecord> {
  const params = resolveParams(playbook.params, deps.paramValues);
  const groupSize = Math.max(1, playbook.maxParallelSteps ?? 1);
  const groups = planDag(playbook.steps).batches.flatMap((wave) => chunk(wave, groupSize));
  const run = new PlaybookRun(deps, playbook, params);
  for (const destination of destinations ?? run.resolveScope()) {
    run.announce(destination);
    run.record.targets.push(await run.visit(destination, (target) => runTarget(target, groups)));
  }
  return run.finish();
}

async function runTarget(target: TargetRun, groups: number[][]): Promise<void> {
  const started: StepRun[] = [];
  for (const group of groups) {
    const steps = group.map((index) => new StepRun(target, index, WORDING));
    started.push(...steps);
    await Promise.all(steps.map((step) => step.perform(runStep)));
    const stopping = steps.filter(({ outcome, policy }) => !outcome.ok && policy === 'stop');
    for (const { label, outcome } of stopping)
      target.log(`${label} failed (${outcome.error}) — stopping target`);
    if (stopping.length > 0) return unwind(target, started);
  }
}

async function runStep(current: StepRun): Promise<void> {
  const { step, target, label } = current;
  if (step.kind !== 'wait' && (await current.isSkipped())) return;
  const isDone = await checkDesiredState(step, async (command) => {
    const { stdoutDelta, exitCode } = await target.tab.run(target.variables.fill(command));
    return { stdout: stdoutDelta, exitCode };
  });
  if (isDone) {
    current.outcome.skipped = 'already in desired state';
    current.outcome.output = '[skipped: already in desired state]';
    target.log(`${label} (${step.name || step.id}) skipped — desired state already met`);
    return;
  }
  if (step.kind === 'wait') return target.tab.pause(step.waitSeconds);

  const command = current.buildCommand();
  target.log(`${label}${current.nameNote}`);
  const result = await current.act(command);
  current.settle(result);
  if (current.outcome.ok) capture(current, result.stdoutDelta);
  await current.validate();
}

function capture({ step, target }: StepRun, output: string): void {
  if (!step.captureVar) return;
  const { name, pattern, regex } = step.captureVar;
  const value = captureVar(output, pattern, regex);
  if (value === undefined) return;
  target.variables.capture(name, value);
  target.log(`captured ${name}=${value}`);
}

/** Undoes the steps that ran and succeeded, from the last that ran to the first. */
async function unwind(target: TargetRun, started: StepRun[]): Promise<void> {
  const completed = started.filter((step) => step.outcome.ok && step.canRollBack).reverse();
  if (completed.length === 0) return;
  for (const step of completed) await step.rollBack();
  target.log(`rollback completed${target.outcome.rollbackOk ? '' : ' WITH FAILURES'}`);
}
