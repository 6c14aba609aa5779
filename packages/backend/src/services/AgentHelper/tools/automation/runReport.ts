import {
  type PlaybookRunRecord,
  type PlaybookStepOutcome,
  type PlaybookTargetOutcome,
  telling,
} from '../../../automation/playbooks/runRecords.ts';
import { lastLines } from '../../../automation/targets/RunFailure.ts';
import { frameTerminalContent } from '../toolTabs.ts';
import { parenthesized } from './toolFrame.ts';

/** Of one output, and of all together: where a whole answer is too long, its middle is cut out with whatever failed there. */
const MAX_OUTPUT_LENGTH = 1000;
const MAX_OUTPUTS_LENGTH = 16_000;

/** How many characters of each output an answer has room for. */
export function shareOf(outputCount: number): number {
  return Math.min(MAX_OUTPUT_LENGTH, Math.floor(MAX_OUTPUTS_LENGTH / outputCount));
}

/** The targets with their steps, and under each step what its machine has printed last. */
export function describeTargets(
  { targets, notReached = [] }: PlaybookRunRecord,
  describeTarget: (target: PlaybookTargetOutcome) => string,
  describeStep: (step: PlaybookStepOutcome) => string,
): string[] {
  const length = shareOf(targets.reduce((count, { steps }) => count + steps.length, 0));
  return [
    ...targets.flatMap((target) => [
      describeTarget(target),
      ...target.steps.flatMap((step) => [
        `  ${step.stepIndex + 1}. ${describeStep(step)}`,
        ...quoteOutput(step, length),
      ]),
    ]),
    ...(notReached.length > 0 ? [`Not reached: ${notReached.join(', ')}`] : []),
  ];
}

function quoteOutput(step: PlaybookStepOutcome, length: number): string[] {
  const outputs = [step.skipped ? undefined : telling(step), step.rollbackOutput];
  const shown = outputs.map((output = '') => lastLines(output, length)).filter(Boolean);
  return shown.map(frameTerminalContent);
}

export function describeSuccess({ skipped }: PlaybookStepOutcome): string {
  return `ok${parenthesized(skipped && `skipped, ${skipped}`)}`;
}
