import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { MINUTE_MS } from '@tovrel/shared/util/durations.ts';
import type { Destination } from '../targets/destinations.ts';
import { PlaybookRun, type PlaybookRunnerDeps, type TargetRun } from './PlaybookRun.ts';
import { rememberPlaybookRun } from './runHistory.ts';
import type { PlaybookRunRecord, PlaybookTargetOutcome } from './runRecords.ts';
import { StepRun } from './StepRun.ts';
import { runStep } from './stepWork.ts';

/**
 * Runs the playbook on every machine of its scope, whoever has started it and whichever of its options are set. Fails,
 * before any tab opens, for a parameter without a value and for steps that cannot be planned; what fails on a machine
 * stands in the record.
 */
export async function executePlaybook(
  deps: PlaybookRunnerDeps,
  playbook: Playbook,
): Promise<PlaybookRunRecord> {
  const run = new PlaybookRun(deps, playbook);
  const destinations = run.resolveScope();
  const end = deps.runsInFlight?.journal?.begin('playbook', playbook.id);
  return runOn(run, destinations, []).finally(end);
}

/** `callers` are the ids of the playbooks whose steps have led to this one. */
async function runOn(
  run: PlaybookRun,
  destinations: Destination[],
  callers: string[],
): Promise<PlaybookRunRecord> {
  const { maxParallelTargets = 1, maxRuntimeMinutes, onTargetError } = run.playbook;
  const { targets } = run.record;
  const batchSize = Math.max(1, Math.floor(maxParallelTargets));
  const stopsAtFailure = onTargetError !== 'continue';
  const deadline = maxRuntimeMinutes ? Date.now() + maxRuntimeMinutes * MINUTE_MS : Number.POSITIVE_INFINITY;
  for (const destination of destinations) run.announce(destination);

  let remaining = destinations;
  while (remaining.length > 0) {
    const isLate = Date.now() > deadline;
    const batch = remaining.slice(0, isLate && stopsAtFailure ? 1 : batchSize);
    remaining = remaining.slice(batch.length);
    if (isLate) run.log(': maxRuntimeMinutes exceeded — aborting remaining targets');
    const outcomes = await Promise.all(
      batch.map((destination) =>
        isLate ? tooLate(destination) : run.visit(destination, (target) => runSteps(target, callers)),
      ),
    );
    targets.push(...outcomes);
    if (!stopsAtFailure || outcomes.every(({ ok }) => ok)) continue;
    if (remaining.length > 0) {
      const failed = batchSize > 1 ? 'a target in this batch' : `target ${batch[0]!.name}`;
      run.log(`: ${failed} failed — stopping remaining targets (onTargetError=stop)`);
      run.record.notReached = remaining.map(({ name }) => name);
    }
    break;
  }
  rememberPlaybookRun(run.record, run.deps.historyLimit);
  return run.finish();
}

function tooLate({ name }: Destination): PlaybookTargetOutcome {
  return { target: name, ok: false, steps: [], error: 'playbook runtime limit exceeded' };
}

async function runSteps(target: TargetRun, callers: string[]): Promise<void> {
  const { deps, playbook, groups } = target.run;
  const chain = [...callers, playbook.id];
  const runSub = async (sub: Playbook) => {
    if (chain.includes(sub.id)) throw new Error(`sub-playbook "${sub.name}" leads back to itself`);
    const run = new PlaybookRun({ ...deps, paramValues: undefined }, sub);
    return runOn(run, [target.destination], chain);
  };

  const started: StepRun[] = [];
  for (const group of groups) {
    const steps = group.map((index) => new StepRun(target, index));
    started.push(...steps);
    await Promise.all(steps.map((current) => current.perform((step) => runStep(step, runSub))));
    const failed = steps.filter(({ outcome }) => !outcome.ok);
    for (const { label, outcome, policy } of failed) {
      target.log(
        `${label} failed (${outcome.error}) — ${policy === 'stop' ? 'stopping target' : 'continuing'}`,
      );
      if (policy === 'continue') outcome.continuedAfterFailure = true;
    }
    if (failed.some(({ policy }) => policy === 'stop')) return unwind(target, started);
  }
}

/**
 * Undoes the steps from the last that started to the first. A failed one may have done half of its work, so it is undone
 * as well.
 */
async function unwind(target: TargetRun, started: StepRun[]): Promise<void> {
  const undone = started.filter(({ canRollBack }) => canRollBack).reverse();
  if (undone.length === 0) return;
  for (const step of undone) {
    target.log(`rollback ${step.label}${step.nameNote}`);
    await step.rollBack();
  }
  target.log(`rollback sequence completed${target.outcome.rollbackOk ? '' : ' WITH FAILURES'}`);
}
