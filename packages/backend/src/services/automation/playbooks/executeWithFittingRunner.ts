import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { executeOrchestratedPlaybook, type OrchestratedRunnerDeps } from './executeOrchestratedPlaybook.ts';
import { executePlaybook } from './executePlaybook.ts';
import type { PlaybookRunRecord } from './runRecords.ts';

export function playbookNeedsOrchestration({ maxParallelSteps = 1, params = [], steps }: Playbook): boolean {
  return (
    maxParallelSteps > 1 ||
    params.length > 0 ||
    steps.some(({ dependsOn, desiredState, captureVar }) => dependsOn || desiredState || captureVar)
  );
}

/** Runs the playbook with the runner that its fields call for. */
export function executeWithFittingRunner(
  deps: OrchestratedRunnerDeps,
  playbook: Playbook,
): Promise<PlaybookRunRecord> {
  return (playbookNeedsOrchestration(playbook) ? executeOrchestratedPlaybook : executePlaybook)(
    deps,
    playbook,
  );
}
