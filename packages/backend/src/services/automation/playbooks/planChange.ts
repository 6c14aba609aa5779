import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { createRecordId } from '../../../util/createRecordId.ts';
import type { ChangeLedger } from './changeLedger.ts';

/** Records a planned change and answers its id; nothing when the ledger has not taken it. */
export function planChange(
  ledger: ChangeLedger,
  playbook: Playbook,
  targets: readonly string[],
  randomLength: number,
): string | undefined {
  const changeId = createRecordId('chg', randomLength);
  ledger.createChange({
    changeId,
    playbookId: playbook.id,
    playbookName: playbook.name,
    targetsSnapshot: JSON.stringify(targets),
  });
  return ledger.getChange(changeId)?.change.changeId;
}
