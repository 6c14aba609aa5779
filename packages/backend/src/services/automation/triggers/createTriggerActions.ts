import { logger } from '@tovrel/shared/util/logger.ts';
import type { AutomationManager } from '../AutomationManager.ts';
import type { ChangeLedger } from '../playbooks/changeLedger.ts';
import type { PlaybookRunnerDeps } from '../playbooks/PlaybookRun.ts';
import { planChange } from '../playbooks/planChange.ts';
import { runAndLog } from '../playbooks/runAndLog.ts';
import { failuresOf } from '../playbooks/runRecords.ts';
import { describeFailure } from '../targets/RunFailure.ts';
import type { TriggerActions } from './TriggerEngine.ts';

const log = logger('trigger');

const CHANGE_ID_RANDOM_LENGTH = 4;
const SNAPSHOT_REASON_LENGTH = 80;
const OUTCOME_REASON_LENGTH = 60;

/** What a trigger does when it fires. A playbook runs on its own scope: the machine of the event is not passed on. */
export function createTriggerActions(
  deps: PlaybookRunnerDeps & { automationManager: AutomationManager },
  changeLedger: ChangeLedger,
): TriggerActions {
  /** Nobody waits for a fire, so the log tells of one that comes to nothing. */
  const refuse = (reason: string, why: string) => {
    log.warn(`fired (${reason}) in vain: ${why}`);
    return why;
  };
  const notFound = (playbookId: string) => `playbook "${playbookId}" not found`;
  return {
    async runPlaybook(playbookId, reason, onTab) {
      const playbook = deps.automationManager.getPlaybook(playbookId);
      if (!playbook) return refuse(reason, notFound(playbookId));
      if (playbook.requireApproval)
        return refuse(reason, `playbook "${playbook.name}" runs only under an approved change`);
      deps.runsInFlight?.signal.throwIfAborted();
      const record = await runAndLog({ ...deps, onTab }, playbook);
      const outcome = `${record.ok ? 'ok' : 'failed'} (runId=${record.runId})`;
      return [outcome, ...failuresOf(record).map(describeFailure)].join('\n');
    },

    async proposeChange(playbookId, reason) {
      const playbook = deps.automationManager.getPlaybook(playbookId);
      if (!playbook) return refuse(reason, notFound(playbookId));
      const origin = `trigger:${reason.slice(0, SNAPSHOT_REASON_LENGTH)}`;
      const changeId = planChange(changeLedger, playbook, [origin], CHANGE_ID_RANDOM_LENGTH);
      if (!changeId) throw new Error('the change could not be recorded');
      return `proposed change ${changeId} (${reason.slice(0, OUTCOME_REASON_LENGTH)})`;
    },
  };
}
