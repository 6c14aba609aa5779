import type { Playbook, PlaybookStep, StepKind } from '@tovrel/shared/automation/automation.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { present } from '../../../util/present.ts';
import type { RunCatalogue } from '../catalogue/RunCatalogue.ts';
import { findLostTargets, isLocalScope, resolveScheduledTaskTargets } from '../targets/resolveTargets.ts';
import type { PlaybookRunnerDeps } from './PlaybookRun.ts';
import { DEFAULT_HEALTH_STATUS } from './sequentialSteps.ts';
import { resolvePlaybookStepCommand } from './stepCommands.ts';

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

const REQUIRED_MEMBERS: Partial<Record<StepKind, (keyof PlaybookStep)[]>> = {
  template: ['templateId', 'templateTargetPath'],
  playbook: ['playbookId'],
  healthCheck: ['healthUrl'],
};

/** What a run would do, and where; it runs nothing. */
export function buildPlaybookDryRunPlan(
  { automationManager, getSettings }: Pick<PlaybookRunnerDeps, 'automationManager' | 'getSettings'>,
  playbook: Playbook,
): PlaybookDryRunPlan {
  const settings = getSettings();
  const targets = isLocalScope(playbook)
    ? [{ name: 'local', kind: 'local' }]
    : resolveScheduledTaskTargets(playbook, settings).map(({ name, kind }) => ({ name, kind }));
  const notes = findLostTargets(playbook, settings).map(({ error }) => `A run would fail: ${error}.`);
  const steps = playbook.steps.map((step, index) => {
    const { name, kind, when } = step;
    const note = (text: string) => notes.push(`Step ${index + 1}: ${text}`);
    for (const member of REQUIRED_MEMBERS[kind] ?? [])
      if (!step[member]) note(`${kind} step missing ${member}`);
    return present({
      index,
      name,
      kind,
      timeoutSeconds: step.timeoutSeconds ?? playbook.defaultStepTimeoutSeconds,
      retryAttempts: step.retryAttempts ?? playbook.defaultStepRetryAttempts,
      when,
      command: describeWork(step, automationManager, note),
    });
  });
  const { maxParallelTargets = 1, maxRuntimeMinutes } = playbook;
  if (maxParallelTargets > 1) notes.push(`Targets run in parallel (max ${maxParallelTargets}).`);
  if (maxRuntimeMinutes) notes.push(`Circuit breaker: aborts after ${maxRuntimeMinutes} minutes.`);
  return { playbookId: playbook.id, playbookName: playbook.name, targets, steps, notes };
}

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
    note(messageOf(error));
    return `# ERROR: ${messageOf(error)}`;
  }
}
