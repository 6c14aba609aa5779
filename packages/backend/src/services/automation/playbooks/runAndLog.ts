import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { describeFailure } from '../targets/RunFailure.ts';
import { executePlaybook } from './executePlaybook.ts';
import type { PlaybookRunnerDeps } from './PlaybookRun.ts';
import { failuresOf, type PlaybookRunRecord } from './runRecords.ts';

const log = logger('playbook');

/** Whoever has started the run hears by its record why it has failed, the operator by the log. */
export async function runAndLog(deps: PlaybookRunnerDeps, playbook: Playbook): Promise<PlaybookRunRecord> {
  const record = await executePlaybook(deps, playbook);
  for (const failure of failuresOf(record))
    log.warn(`"${playbook.name}" failed on ${describeFailure(failure)}`);
  return record;
}
