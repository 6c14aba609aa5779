/*
 * Builds a preview of a playbook run: its targets, its steps with their work as text, and notes on
 * what stands out. Planning and the resolving of parameters are really tried, but their errors
 * become notes, so a playbook that a run would refuse still gets a plan. The resolved values are
 * dropped, which is why commands appear with their placeholders unfilled.
 */
import type { Playbook, PlaybookStep, StepKind } from '@tovrel/shared/automation/automation.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { present } from '../../../util/present.ts';
import type { RunCatalogue } from '../catalogue/RunCatalogue.ts';
import { findLostTargets, isLocalScope, resolveScheduledTaskTargets } from '../targets/resolveTargets.ts';
import type { PlaybookRunnerDeps } from './PlaybookRun.ts';
import { planGroups } from './planDag.ts';
import { resolvePlaybookStepCommand } from './stepCommands.ts';
import { DEFAULT_HEALTH_STATUS } from './stepWork.ts';
import { resolveParams } from './variables.ts';

/**
 * The index counts from zero, while the notes count steps from one.
 */
export interface PlaybookDryRunStep {
  index: number;
  name?: string;
  kind: StepKind;
  timeoutSeconds?: number;
  retryAttempts?: number;
  when?: string;
  command: string;
}

export interface PlaybookDryRunPlan {
  playbookId: string;
  playbookName: string;
  targets: { name: string; kind: string }[];
  steps: PlaybookDryRunStep[];
  notes: string[];
}

/**
 * The kinds without an entry get no note from this table. A missing templateTargetPath is first
 * reported here, as normalizing the steps asks a template just for its templateId.
 */
const REQUIRED_MEMBERS: Partial<Record<StepKind, (keyof PlaybookStep)[]>> = {
  template: ['templateId', 'templateTargetPath'],
  playbook: ['playbookId'],
  healthCheck: ['healthUrl'],
};

/** What everybody has to know who writes an undo, judges it or approves it. */
export const UNDO_NOTE =
  'After a failure the undo of the failed step itself runs too, then those of the steps before it. Each must be safe when its step has changed nothing: where "mkdir app" fails because app exists, "rm -r app" would remove what was there.';

/** What a run would do, and where; it runs nothing. */
export function buildPlaybookDryRunPlan(
  {
    automationManager,
    getSettings,
    paramValues,
  }: Pick<PlaybookRunnerDeps, 'automationManager' | 'getSettings' | 'paramValues'>,
  playbook: Playbook,
): PlaybookDryRunPlan {
  const settings = getSettings();
  const targets = isLocalScope(playbook)
    ? [{ name: 'local', kind: 'local' }]
    : resolveScheduledTaskTargets(playbook, settings).map(({ name, kind }) => ({ name, kind }));
  // The faults are gathered side by side, so one that stops the planning does not hide a missing
  // parameter or a lost target.
  const faults = [
    faultOf(() => planGroups(playbook)),
    faultOf(() => resolveParams(playbook.params, paramValues)),
    ...findLostTargets(playbook, settings).map(({ error }) => error),
  ];
  // One closing full stop is taken off before another is added, so "no value" and "no value." both
  // end in a single one.
  const notes = faults.flatMap((fault) => (fault ? [`A run would fail: ${fault.replace(/\.$/, '')}.`] : []));
  const steps = playbook.steps.map((step, index) => {
    const { name, kind, when } = step;
    const note = (text: string) => notes.push(`Step ${index + 1}: ${text}`);
    for (const member of REQUIRED_MEMBERS[kind] ?? [])
      if (!step[member]) note(`${kind} step missing ${member}`);
    return present({
      index,
      name,
      kind,
      ...limitsOf(step, playbook),
      when,
      command: describeWork(step, automationManager, note),
    });
  });
  const { maxParallelTargets = 1, maxRuntimeMinutes } = playbook;
  // Three targets with a limit of 2 give "max 2"; a single target gets neither this note nor the
  // next, whatever the limits say.
  if (targets.length > 1 && maxParallelTargets > 1)
    notes.push(`Targets run in parallel (max ${maxParallelTargets}).`);
  if (targets.length > 1 && maxRuntimeMinutes)
    notes.push(`Circuit breaker: no further target starts after ${maxRuntimeMinutes} minutes.`);
  if (playbook.steps.some(({ rollback }) => rollback)) notes.push(UNDO_NOTE);
  return { playbookId: playbook.id, playbookName: playbook.name, targets, steps, notes };
}

/**
 * These four kinds are described from the step alone. The catalogue is not asked, so a template or
 * sub-playbook that does not exist goes unnoticed here.
 */
function describeWork(step: PlaybookStep, catalogue: RunCatalogue, note: (text: string) => void): string {
  switch (step.kind) {
    case 'wait':
      return `# wait ${step.waitSeconds ?? 0}s`;
    case 'template':
      return `# render template ${step.templateId ?? ''} → ${step.templateTargetPath || '(no path)'}`;
    case 'playbook':
      return `# sub-playbook ${step.playbookId ?? ''}`;
    case 'healthCheck':
      return `# healthCheck ${step.healthUrl ?? ''} expect ${step.healthExpectStatus ?? DEFAULT_HEALTH_STATUS}`;
  }
  try {
    return resolvePlaybookStepCommand(step, catalogue) ?? '';
  } catch (error) {
    // The error goes into the notes and also stands in place of the command, so the step keeps its
    // position in the plan.
    note(messageOf(error));
    return `# ERROR: ${messageOf(error)}`;
  }
}

/** The limits that hold for a step of this kind. */
function limitsOf({ kind, timeoutSeconds, retryAttempts }: PlaybookStep, playbook: Playbook) {
  // A template step shows a time limit but no retries; a healthCheck, wait or playbook step shows
  // neither, even where the playbook has defaults.
  const runsCommand = kind === 'command' || kind === 'script';
  return {
    timeoutSeconds:
      runsCommand || kind === 'template' ? (timeoutSeconds ?? playbook.defaultStepTimeoutSeconds) : undefined,
    retryAttempts: runsCommand ? (retryAttempts ?? playbook.defaultStepRetryAttempts) : undefined,
  };
}

/**
 * Calls the function just to see whether it throws; its result is dropped.
 */
function faultOf(build: () => unknown): string | undefined {
  try {
    build();
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}
