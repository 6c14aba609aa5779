/*
 * Checks the steps of a playbook by their shape and gives an id to those without one. Steps are
 * taken in order and the first fault throws with the step's number counted from one, so a caller
 * gets the whole list or nothing. A rollback goes through the same test for its required member as
 * a step does, while a validation has rules of its own.
 */
import {
  FAILURE_POLICIES,
  MATCH_MODES,
  type PlaybookStep,
  STEP_KINDS,
  type StepRollback,
  type StepValidation,
} from '@tovrel/shared/automation/automation.ts';
import { createRecordId } from '../../../util/createRecordId.ts';

/** A step that may still lack its id. */
export type NewPlaybookStep = Omit<PlaybookStep, 'id'> & { id?: string };

/** The steps, each with an id; fails at the first that is incomplete. What they refer to is not looked up. */
export function normalizePlaybookSteps(steps: readonly NewPlaybookStep[] | undefined): PlaybookStep[] {
  if (!steps?.length) throw new Error('A playbook needs at least one step');
  return steps.map((step, index) => {
    const fault = findStepFault(step);
    if (fault) throw new Error(`Step ${index + 1}: ${fault}`);
    // An empty id is replaced too, not just an absent one.
    return { ...step, id: step.id || createRecordId('st') };
  });
}

/**
 * The kind has to be tested first: findMissingMember has no default case, so an unknown kind would
 * come back from it as undefined, which reads as "nothing missing".
 */
function findStepFault(step: NewPlaybookStep): string | undefined {
  const { kind, onError, validate, rollback } = step;
  if (!STEP_KINDS.includes(kind)) return `kind must be ${STEP_KINDS.join('|')}`;
  const missing = findMissingMember(step);
  if (missing) return `${kind} steps need ${missing}`;
  if (onError && !FAILURE_POLICIES.includes(onError)) return 'onError must be stop|continue';
  if (kind === 'wait' && validate) return 'wait steps cannot have validation';
  if (kind === 'wait' && rollback) return 'wait steps cannot have a rollback action';
  // A sound validation gives undefined, as does an absent one, and so lets the rollback be looked
  // at.
  return (validate && findValidationFault(validate)) ?? (rollback && findRollbackFault(rollback));
}

function findMissingMember(step: NewPlaybookStep): string | false {
  switch (step.kind) {
    case 'command':
      return isBlank(step.command) && 'a non-empty command';
    case 'script':
      return isBlank(step.scriptId) && 'a scriptId';
    case 'wait':
      // The type test refuses numeric text such as "5", which the comparison alone would accept.
      return !(typeof step.waitSeconds === 'number' && step.waitSeconds > 0) && 'waitSeconds > 0';
    case 'template':
      return isBlank(step.templateId) && 'a templateId';
    case 'playbook':
      return isBlank(step.playbookId) && 'a playbookId';
    case 'healthCheck':
      return isBlank(step.healthUrl) && 'a healthUrl';
  }
}

function findValidationFault({ command, scriptId, expect, expectMode }: StepValidation): string | undefined {
  // Equal answers mean that both are blank or both are filled, and either is a fault.
  if (isBlank(command) === isBlank(scriptId)) return 'validation needs exactly one of command|scriptId';
  if (typeof expect !== 'string' || !expect) return 'validation needs a non-empty expect pattern';
  if (expectMode && !MATCH_MODES.includes(expectMode)) return 'validation expectMode must be substring|regex';
  return undefined;
}

function findRollbackFault(rollback: StepRollback): string | undefined {
  if (rollback.kind !== 'command' && rollback.kind !== 'script')
    return 'rollback kind must be command|script';
  const missing = findMissingMember(rollback);
  return missing ? `rollback ${rollback.kind} steps need ${missing}` : undefined;
}

function isBlank(text: string | undefined): boolean {
  return !text?.trim();
}
