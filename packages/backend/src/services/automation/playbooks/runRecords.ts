import type { StepKind } from '@tovrel/shared/automation/automation.ts';
import { present } from '../../../util/present.ts';
import type { RunFailure } from '../targets/RunFailure.ts';

/** One step on one target. */
export interface PlaybookStepOutcome {
  stepId: string;
  stepIndex: number;
  name?: string;
  kind: StepKind;
  ok: boolean;
  /** Why it has not run, which is no failure. */
  skipped?: string;
  exitCode?: number;
  output?: string;
  error?: string;
  /** With the output of a check that has not shown what it should. */
  validation?: { ok: boolean; error?: string; output?: string };
  /** Its rollback was tried; `rollbackError` says when that failed. */
  rolledBack?: boolean;
  rollbackError?: string;
  rollbackOutput?: string;
  continuedAfterFailure?: boolean;
}

export interface PlaybookTargetOutcome {
  /** The saved connection's name, or "local". */
  target: string;
  ok: boolean;
  /** In the order in which they started; steps that were not reached have none. */
  steps: PlaybookStepOutcome[];
  /** A failure outside the steps. */
  error?: string;
  /** At least one rollback was tried; `rollbackOk` says whether all succeeded. */
  rolledBack?: boolean;
  rollbackOk?: boolean;
}

export interface PlaybookRunRecord {
  runId: string;
  playbookId: string;
  playbookName: string;
  startedAt: string;
  endedAt?: string;
  ok: boolean;
  targets: PlaybookTargetOutcome[];
  /** The machines that were left out once another had failed. */
  notReached?: string[];
  /** The values of the declared parameters, secret ones masked. */
  params?: Record<string, string>;
}

/**
 * All that has failed in a run: on each machine first what went wrong, then what could not be undone; last the machines
 * that were left out for it.
 */
export function failuresOf({
  targets,
  notReached = [],
}: Pick<PlaybookRunRecord, 'targets' | 'notReached'>): RunFailure[] {
  const failures = targets.flatMap(({ target: host, error, steps }) => {
    const failed = steps.filter(({ ok }) => !ok);
    const notUndone = steps.filter(({ rollbackError }) => rollbackError);
    return [
      ...failed.map((step) => failure(host, step.error, telling(step), step)),
      ...(error ? [failure(host, error)] : []),
      ...notUndone.map((step) => failure(host, step.rollbackError, step.rollbackOutput, step)),
    ];
  });
  return notReached.length > 0 ? [...failures, failure(notReached.join(', '), 'not reached')] : failures;
}

function failure(
  host: string,
  reason = 'unknown',
  output?: string,
  step?: Pick<PlaybookStepOutcome, 'stepIndex' | 'name'>,
): RunFailure {
  const label = step && `step ${step.stepIndex + 1}${step.name ? ` (${step.name})` : ''}`;
  return present({ host, step: label, reason, output });
}

/** The output that tells how the step has gone: that of its check, where the check has failed it. */
export function telling({ output, validation }: PlaybookStepOutcome): string | undefined {
  return validation?.ok === false ? validation.output : output;
}
