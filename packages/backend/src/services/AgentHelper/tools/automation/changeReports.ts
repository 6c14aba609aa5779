import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import type { ChangeRecord, ChangeStepRecord } from '../../../automation/playbooks/changeLedger.ts';
import type {
  PlaybookRunRecord,
  PlaybookStepOutcome,
  PlaybookTargetOutcome,
} from '../../../automation/playbooks/runRecords.ts';
import type { AutomationTarget } from '../../../automation/targets/resolveTargets.ts';
import { parenthesized } from './toolFrame.ts';

const DETAIL_LENGTH = 200;
const ERROR_LENGTH = 120;

const iso = (time: number) => new Date(time).toISOString();

/** Where the playbook runs and what its steps are; no targets means this machine. */
export function describePlan({ steps }: Playbook, targets: readonly AutomationTarget[]): string[] {
  return [
    `Targets (${targets.length || 1}): ${targets.map(({ name }) => name).join(', ') || 'local shell'}`,
    'Steps:',
    ...steps.map(
      ({ kind, name, validate, rollback }, index) =>
        `  ${index + 1}. [${kind}] ${name || kind}${parenthesized(validate && 'validated', rollback && 'rollback')}`,
    ),
  ];
}

export function describeTargetOutcome({
  target,
  ok,
  rolledBack,
  rollbackOk,
  error,
  steps,
}: PlaybookTargetOutcome): string[] {
  const undone = parenthesized(rolledBack && `rolled back${rollbackOk === false ? ' WITH FAILURES' : ''}`);
  return [
    `Target ${target}: ${ok ? 'OK' : 'FAILED'}${undone}${error ? ` — ${error}` : ''}`,
    ...steps.map(describeStepOutcome),
  ];
}

function describeStepOutcome(step: PlaybookStepOutcome): string {
  const { stepIndex, name, kind, ok, error, validation, rolledBack, rollbackError } = step;
  const facts = [
    ok ? describeSuccess(step) : `FAILED${error ? `: ${error}` : ''}`,
    validation && `validation=${validation.ok ? 'pass' : 'FAIL'}`,
    rolledBack && `rolled back${parenthesized(rollbackError)}`,
  ];
  return `  ${stepIndex + 1}. ${name || kind} — ${facts.filter(Boolean).join(', ')}`;
}

export function describeSuccess({ skipped }: PlaybookStepOutcome): string {
  return `ok${parenthesized(skipped && `skipped, ${skipped}`)}`;
}

export function describeNotReached({ notReached = [] }: PlaybookRunRecord): string[] {
  return notReached.length > 0 ? [`Not reached: ${notReached.join(', ')}`] : [];
}

export function describeChange(change: ChangeRecord, events: readonly ChangeStepRecord[]): string {
  const {
    changeId,
    playbookName,
    status,
    createdAt,
    approvedAt,
    approvedBy,
    startedAt,
    endedAt,
    error,
    runId,
  } = change;
  const facts = [
    `created ${iso(createdAt)}`,
    approvedAt === undefined
      ? 'not approved'
      : `approved ${iso(approvedAt)}${approvedBy ? ` by ${approvedBy}` : ''}`,
    startedAt !== undefined && `started ${iso(startedAt)}`,
    endedAt !== undefined && `ended ${iso(endedAt)}`,
    error && `error: ${error}`,
    runId && `runId: ${runId}`,
  ];
  return [
    `Change ${changeId} — playbook "${playbookName}" — status=${status}`,
    facts.filter(Boolean).join('; '),
    `Targets: ${change.targetsSnapshot ?? 'n/a'}`,
    'Events:',
    events.map(describeEvent).join('\n') || '  (no step events recorded yet)',
  ].join('\n');
}

function describeEvent({ phase, target, stepIndex, stepName, ok, detail }: ChangeStepRecord): string {
  const note = detail ? ` — ${detail.slice(0, DETAIL_LENGTH)}` : '';
  return `  [${phase}] ${target} step ${stepIndex + 1}${parenthesized(stepName)}: ${ok ? 'ok' : 'FAILED'}${note}`;
}

export function summarizeChange({
  changeId,
  status,
  playbookName,
  createdAt,
  approvedBy,
  error,
}: ChangeRecord): string {
  const facts = [
    `created ${iso(createdAt)}`,
    approvedBy && `approved by ${approvedBy}`,
    error?.slice(0, ERROR_LENGTH),
  ];
  return `- ${changeId} [${status}] "${playbookName}" ${facts.filter(Boolean).join(', ')}`;
}
