import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { z } from 'zod';
import {
  CHANGE_STATUSES,
  type ChangeLedger,
  type ChangeRecord,
  type ChangeStatus,
  MAX_LIST_LIMIT,
} from '../../../automation/playbooks/changeLedger.ts';
import { planChange } from '../../../automation/playbooks/planChange.ts';
import {
  hashPlaybookDefinition,
  listPlaybookCommands,
} from '../../../automation/playbooks/playbookContents.ts';
import { runAndLog } from '../../../automation/playbooks/runAndLog.ts';
import { failuresOf, type PlaybookRunRecord } from '../../../automation/playbooks/runRecords.ts';
import { storedSecrets } from '../../../automation/playbooks/variables.ts';
import { describeFailure } from '../../../automation/targets/RunFailure.ts';
import {
  addressOf,
  findLostTargets,
  resolveScheduledTaskTargets,
} from '../../../automation/targets/resolveTargets.ts';
import { createSecretMasker } from '../../../redaction/secretValues.ts';
import { describeChange, describeOutcomes, describePlan, summarizeChange } from './changeReports.ts';
import { runnerDeps } from './runPlaybook.ts';
import {
  askOperator,
  type CatalogueCall,
  catalogueTool,
  listing,
  settingsFromContext,
  showLastingWork,
} from './toolFrame.ts';

const TOOL_NAME = 'manage_change';
const DEFAULT_LIST_LIMIT = 20;
const CHANGE_ID_RANDOM_LENGTH = 6;

const FAILURE_NOTES = {
  rolled_back: 'all affected targets were automatically rolled back in reverse step order',
  failed: 'check change_steps for rollback failures',
  aborted: 'the application was shut down during the run; nothing was undone after that',
};

const NEEDS_NEW_PLAN =
  'it runs only once; plan a new change to run its playbook again (manage_change action=plan)';
/** What a change needs that cannot be run. */
const WAYS_TO_RUN: Record<Exclude<ChangeStatus, 'approved'>, string> = {
  planned: 'it must be approved before execution (manage_change action=approve)',
  executing: 'wait for its end (manage_change action=status)',
  committed: NEEDS_NEW_PLAN,
  rolled_back: NEEDS_NEW_PLAN,
  failed: NEEDS_NEW_PLAN,
  aborted: NEEDS_NEW_PLAN,
};

export const manageChangeSchema = z.object({
  action: z.enum(['plan', 'approve', 'run', 'status', 'list']),
  playbookId: z.string().optional().describe('Playbook id (plan).'),
  name: z.string().optional().describe('Playbook name (plan, when playbookId is not given).'),
  changeId: z.string().optional().describe('Change id (approve/run/status).'),
  approvedBy: z.string().optional().describe('Approver name/handle recorded at approve time.'),
  status: z.enum(CHANGE_STATUSES).optional().describe('Filter (list).'),
  limit: z.int().min(1).max(MAX_LIST_LIMIT).optional().describe('Max rows (list, default 20).'),
});

type ChangeCall = CatalogueCall & { ledger: ChangeLedger };

export const manageChange = catalogueTool<z.output<typeof manageChangeSchema>>(
  TOOL_NAME,
  ({ action, playbookId, name, changeId, approvedBy, status, limit = DEFAULT_LIST_LIMIT }, catalogueCall) => {
    const ledger = catalogueCall.context.changeLedger;
    if (!ledger) return 'Change ledger is not available in this runtime.';
    const call = { ...catalogueCall, ledger };
    if (action === 'plan') return plan(playbookId || name, call);
    if (action === 'list') {
      const lines = ledger.listChanges({ status, limit }).map(summarizeChange);
      return listing('Changes', lines, 'No changes recorded yet. Plan one with manage_change action=plan.');
    }
    if (!changeId) return `${action} requires changeId.`;
    const found = ledger.getChange(changeId);
    if (!found) {
      return `No change "${changeId}".${action === 'run' ? ' Plan one first with manage_change action=plan.' : ''}`;
    }
    if (action === 'status') return describeChange(found.change, found.steps);
    return action === 'approve' ? approve(found.change, approvedBy, call) : run(found.change, call);
  },
  { unavailable: 'Automation store is not available in this runtime.' },
);

function plan(key: string | undefined, call: ChangeCall): string {
  if (!key) return 'plan requires playbookId or name.';
  const playbook = call.catalogue.getPlaybook(key);
  if (!playbook) return `No playbook "${key}".`;
  const { targets, fault } = resolveScope(playbook, call);
  if (fault) return `No change was planned for playbook "${playbook.name}": ${fault}.`;
  const snapshot = targets.length > 0 ? targets.map(addressOf) : ['local'];
  const changeId = planChange(call.ledger, playbook, snapshot, CHANGE_ID_RANDOM_LENGTH);
  if (!changeId) return `The change for playbook "${playbook.name}" could not be recorded.`;
  return [
    `Planned change ${changeId} for playbook "${playbook.name}" (status=planned).`,
    ...describePlan(playbook, targets),
    `Next: manage_change action=approve changeId=${changeId}, then action=run.`,
  ].join('\n');
}

/** No targets and no fault means this machine. */
function resolveScope(playbook: Playbook, { context }: ChangeCall) {
  const settings = settingsFromContext(context);
  const [lost] = findLostTargets(playbook, settings);
  return { targets: resolveScheduledTaskTargets(playbook, settings), fault: lost?.error };
}

/** By its id alone: another playbook may have been given that id as its name. */
function playbookOf({ playbookId }: ChangeRecord, { catalogue }: ChangeCall): Playbook | undefined {
  return catalogue.listPlaybooks().find(({ id }) => id === playbookId);
}

/** The operator decides, not the model, and about the definition and the machines that the question shows. */
async function approve(
  change: ChangeRecord,
  approvedBy: string | undefined,
  call: ChangeCall,
): Promise<string> {
  const { changeId, status } = change;
  const { ledger, catalogue } = call;
  if (status !== 'planned') return `Change ${changeId} is ${status} — only planned changes can be approved.`;
  const playbook = playbookOf(change, call);
  if (!playbook)
    return `Playbook ${change.playbookId} no longer exists; change ${changeId} cannot be approved.`;
  const { targets, fault } = resolveScope(playbook, call);
  if (fault) return `Change ${changeId} cannot be approved: ${fault}.`;

  const definitionHash = hashPlaybookDefinition(playbook, catalogue, targets);
  const hide = createSecretMasker(storedSecrets(catalogue.listPlaybooks()));
  const question = [
    `Approve change ${changeId} for playbook "${playbook.name}"`,
    ...describePlan(playbook, targets),
    'Commands:',
    ...listPlaybookCommands(playbook, catalogue).map(hide),
  ];
  if (!(await askOperator(question.join('\n'), playbook, TOOL_NAME, call))) {
    return `The operator did not approve change ${changeId}; it stays planned.`;
  }
  if (!ledger.pinDefinition(changeId, definitionHash) || !ledger.approveChange(changeId, approvedBy)) {
    return `The approval of change ${changeId} could not be recorded (status=${currentStatus(change, ledger)}).`;
  }
  return `Change ${changeId} approved${approvedBy ? ` by ${approvedBy}` : ''}. Execute with manage_change action=run changeId=${changeId}.`;
}

async function run(change: ChangeRecord, call: ChangeCall): Promise<string> {
  const { changeId, status } = change;
  const { ledger } = call;
  if (status !== 'approved') return `Change ${changeId} is ${status} — ${WAYS_TO_RUN[status]}.`;
  const playbook = playbookOf(change, call);
  if (!playbook) {
    ledger.markExecuting(changeId);
    ledger.finishChange(changeId, 'failed', 'playbook no longer exists');
    return `Playbook ${change.playbookId} no longer exists; change marked failed.`;
  }
  const deps = { ...runnerDeps(call), changeLedger: ledger, changeId };
  const definitionHash = hashPlaybookDefinition(
    playbook,
    deps.automationManager,
    resolveScope(playbook, call).targets,
  );
  if (ledger.getPinnedDefinition(changeId) !== definitionHash) {
    return `Change ${changeId} was not run: playbook "${playbook.name}", something that it uses or a machine in its scope has changed since the approval. Plan and approve a new change.`;
  }
  const commands = listPlaybookCommands(playbook, deps.automationManager);
  const refusal = await call.refusalOf(commands, [playbook]);
  if (refusal) return refusal;
  if (!ledger.markExecuting(changeId)) {
    return `Change ${changeId} could not transition to executing (status=${currentStatus(change, ledger)}).`;
  }
  showLastingWork(`Change ${changeId}: ${playbook.name}`, call);
  try {
    return close(changeId, await runAndLog(deps, playbook), call);
  } catch (error) {
    ledger.finishChange(changeId, 'failed', messageOf(error));
    return `Change ${changeId} failed to execute: ${messageOf(error)}`;
  }
}

function close(changeId: string, record: PlaybookRunRecord, { ledger, context }: ChangeCall): string {
  const status = !record.ok && context.runsInFlight?.signal.aborted ? 'aborted' : deriveFinalStatus(record);
  const failed = record.targets.filter(({ ok }) => !ok);
  const keptCount = record.targets.length - failed.length;
  // Only the targets that failed are undone, so what is called rolled back may still stand on the others.
  const kept = status !== 'committed' && keptCount > 0 ? `; ${keptCount} kept the change` : '';
  const reasons = failuresOf(record).map((failure) => describeFailure({ ...failure, output: undefined }));
  const error =
    status === 'committed'
      ? undefined
      : `${failed.length} target(s) failed — ${FAILURE_NOTES[status]}${kept}; ${reasons.join('; ')}`;
  ledger.finishChange(changeId, status, error, record.runId);
  return [
    `Change ${changeId} finished with status=${status} (runId=${record.runId})${kept}.`,
    ...describeOutcomes(record),
  ].join('\n');
}

/** "rolled_back" only when every target that failed was undone without a failure. */
export function deriveFinalStatus({
  ok,
  targets,
}: PlaybookRunRecord): 'committed' | 'rolled_back' | 'failed' {
  if (ok) return 'committed';
  const failed = targets.filter((target) => !target.ok);
  const isUndone =
    failed.length > 0 && failed.every(({ rolledBack, rollbackOk }) => rolledBack && rollbackOk !== false);
  return isUndone ? 'rolled_back' : 'failed';
}

function currentStatus({ changeId, status }: ChangeRecord, ledger: ChangeLedger): string {
  return ledger.getChange(changeId)?.change.status ?? status;
}
