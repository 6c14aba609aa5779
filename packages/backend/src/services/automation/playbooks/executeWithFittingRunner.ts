/*
 * Asks playbookNeedsOrchestration which of two runners suits the playbook, calls that one with the
 * same dependencies, and passes its promise of a run record straight back, so callers need not
 * know which ran.
 */
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import {
  executeOrchestratedPlaybook,
  type OrchestratedRunnerDeps,
  playbookNeedsOrchestration,
} from './executeOrchestratedPlaybook.ts';
import { executePlaybook } from './executePlaybook.ts';
import type { PlaybookRunRecord } from './runRecords.ts';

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
