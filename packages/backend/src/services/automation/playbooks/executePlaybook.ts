import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { MINUTE_MS } from '@tovrel/shared/automation/cron.ts';
import type { Destination } from '../targets/destinations.ts';
import { outputTail, shownExit } from '../targets/RunTab.ts';
import { executeOrchestratedPlaybook, playbookNeedsOrchestration } from './executeOrchestratedPlaybook.ts';
import { PlaybookRun, type PlaybookRunnerDeps, type TargetRun } from './PlaybookRun.ts';
import { chunk } from './planDag.ts';
import { rememberPlaybookRun } from './runHistory.ts';
import type { PlaybookRunRecord } from './runRecords.ts';
import { StepRun, type Wording } from './StepRun.ts';
import { runSequentialStep } from './sequentialSteps.ts';

const MISMATCH_TAIL = 500;

const WORDING: Wording = {
  expectation: ({ expect, expectMode }) => `${expectMode || 'substring'} "${expect}"`,
  mismatch: (output) => ` — got: ${output.slice(-MISMATCH_TAIL)}`,
  rollbackDetail: (result) =>
    result.exitCode === 0 ? outputTail(result.stdoutDelta) : `rollback exit code ${shownExit(result)}`,
};

/** Runs the steps in their order on every target of the playbook. What fails on a target stands in the record. */
export async function executePlaybook(
  deps: PlaybookRunnerDeps,
  playbook: Playbook,
): Promise<PlaybookRunRecord> {
  const run = new PlaybookRun(deps, playbook);
  return runOn(run, run.resolveScope(), []);
}

/** `callers` are the ids of the playbooks whose steps have led to this one. */
async function runOn(
  run: PlaybookRun,
  destinations: Destination[],
  callers: string[],
): Promise<PlaybookRunRecord> {
  const { maxParallelTargets = 1, maxRuntimeMinutes, onTargetError } = run.playbook;
  const { targets } = run.record;
  const batchSize = Math.max(1, maxParallelTargets);
  const stopsAtFailure = onTargetError !== 'continue';
  const deadline = maxRuntimeMinutes ? Date.now() + maxRuntimeMinutes * MINUTE_MS : Number.POSITIVE_INFINITY;
  for (const destination of destinations) run.announce(destination);

  for (const batch of chunk(destinations, batchSize)) {
    if (batch[0]!.kind !== 'local' && Date.now() > deadline) {
      run.log(': maxRuntimeMinutes exceeded — aborting remaining targets');
      for (const { name } of stopsAtFailure ? batch.slice(0, 1) : batch) {
        targets.push({ target: name, ok: false, steps: [], error: 'playbook runtime limit exceeded' });
      }
      if (stopsAtFailure) break;
      continue;
    }
    const outcomes = await Promise.all(
      batch.map((destination) => run.visit(destination, (target) => runSteps(target, callers))),
    );
    targets.push(...outcomes);
    if (!stopsAtFailure || batch[0]!.kind === 'local' || outcomes.every(({ ok }) => ok)) continue;
    const failed = batchSize > 1 ? 'a target in this batch' : `target ${batch[0]!.name}`;
    run.log(`: ${failed} failed — stopping remaining targets (onTargetError=stop)`);
    break;
  }
  const notReached = destinations
    .map(({ name }) => name)
    .filter((name) => !targets.some(({ target }) => target === name));
  if (notReached.length > 0) run.record.notReached = notReached;
  rememberPlaybookRun(run.record, run.deps.historyLimit);
  return run.finish();
}

async function runSteps(target: TargetRun, callers: string[]): Promise<void> {
  const { deps, playbook } = target.run;
  const chain = [...callers, playbook.id];
  const runSub = async (sub: Playbook) => {
    if (chain.includes(sub.id)) throw new Error(`sub-playbook "${sub.name}" leads back to itself`);
    return playbookNeedsOrchestration(sub)
      ? executeOrchestratedPlaybook(deps, sub, [target.destination])
      : runOn(new PlaybookRun(deps, sub), [target.destination], chain);
  };

  const undo: StepRun[] = [];
  for (const index of playbook.steps.keys()) {
    const current = new StepRun(target, index, WORDING);
    await current.perform((step) => runSequentialStep(step, runSub));
    const { outcome } = current;
    const isCommand =
      outcome.kind !== 'template' && outcome.kind !== 'healthCheck' && outcome.kind !== 'playbook';
    if (current.canRollBack && (isCommand || !outcome.ok)) undo.push(current);
    if (outcome.ok) continue;

    const stops = current.policy === 'stop';
    target.log(`${current.label} failed (${outcome.error}) — ${stops ? 'stopping target' : 'continuing'}`);
    if (stops) return unwind(target, undo);
    outcome.continuedAfterFailure = true;
  }
}

async function unwind(target: TargetRun, undo: StepRun[]): Promise<void> {
  if (undo.length === 0) return;
  for (const step of undo.toReversed()) {
    target.log(`rollback ${step.label}${step.nameNote}`);
    await step.rollBack();
  }
  target.log(`rollback sequence completed${target.outcome.rollbackOk ? '' : ' WITH FAILURES'}`);
}
