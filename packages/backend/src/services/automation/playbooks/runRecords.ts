import type { StepKind } from '@tovrel/shared/automation/automation.ts';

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
  validation?: { ok: boolean; error?: string };
  /** Its rollback was tried; `rollbackError` says when that failed. */
  rolledBack?: boolean;
  rollbackError?: string;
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
