import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import { UNDO_NOTE } from '../../../automation/playbooks/buildPlaybookDryRunPlan.ts';
import type { ChangeRecord, ChangeStepRecord } from '../../../automation/playbooks/changeLedger.ts';
import type { PlaybookRunRecord, PlaybookStepOutcome } from '../../../automation/playbooks/runRecords.ts';
import { lastLines } from '../../../automation/targets/RunFailure.ts';
import type { AutomationTarget } from '../../../automation/targets/resolveTargets.ts';
import { frameTerminalContent } from '../toolTabs.ts';
import { describeSuccess, describeTargets, shareOf } from './runReport.ts';
import { parenthesized, quoteRecord } from './toolFrame.ts';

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
    ...(steps.some(({ rollback }) => rollback) ? [UNDO_NOTE] : []),
  ];
}

export function describeOutcomes(record: PlaybookRunRecord): string[] {
  return describeTargets(
    record,
    ({ target, ok, rolledBack, rollbackOk, error }) => {
      const undone = parenthesized(
        rolledBack && `rolled back${rollbackOk === false ? ' WITH FAILURES' : ''}`,
      );
      return `Target ${target}: ${ok ? 'OK' : 'FAILED'}${undone}${error ? ` — ${error}` : ''}`;
    },
    describeStep,
  );
}

function describeStep(step: PlaybookStepOutcome): string {
  const { name, kind, ok, error, validation, rolledBack, rollbackError } = step;
  const facts = [
    ok ? describeSuccess(step) : `FAILED${error ? `: ${error}` : ''}`,
    validation && `validation=${validation.ok ? 'pass' : 'FAIL'}`,
    rolledBack && `rolled back${parenthesized(rollbackError)}`,
  ];
  return `${name || kind} — ${facts.filter(Boolean).join(', ')}`;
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
  const detailLength = shareOf(events.length);
  return [
    `Change ${changeId} — playbook "${playbookName}" — status=${status}`,
    facts.filter(Boolean).join('; '),
    `Targets: ${change.targetsSnapshot ?? 'n/a'}`,
    'Events:',
    events.map((event) => describeEvent(event, detailLength)).join('\n') || '  (no step events recorded yet)',
  ].join('\n');
}

function describeEvent(event: ChangeStepRecord, detailLength: number): string {
  const { phase, target, stepIndex, stepName, ok, detail = '' } = event;
  const head = `  [${phase}] ${target} step ${stepIndex + 1}${parenthesized(stepName)}: ${ok ? 'ok' : 'FAILED'}`;
  if (!detail) return head;
  // That of a success is an output as a whole.
  return ok
    ? `${head}\n${frameTerminalContent(lastLines(detail, detailLength))}`
    : `${head} — ${quoteRecord(detail.slice(0, detailLength))}`;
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
