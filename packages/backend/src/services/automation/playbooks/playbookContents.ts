import { hash } from 'node:crypto';
import { type Playbook, type PlaybookStep, withoutRunStamps } from '@tovrel/shared/automation/automation.ts';
import { stableStringify } from '../../../util/text/stableStringify.ts';
import type { RunCatalogue } from '../catalogue/RunCatalogue.ts';
import { type AutomationTarget, identifyMachine } from '../targets/resolveTargets.ts';
import { evaluateWhen } from './conditions.ts';
import {
  resolveHealthProbe,
  resolvePlaybookStepCommand,
  resolveRollbackCommand,
  resolveTemplateWrite,
  resolveValidationCommand,
  withSubPlaybooks,
} from './stepCommands.ts';
import { buildEnvPrefix, knownParams, substituteVars, type Variables } from './variables.ts';

/** Every command that a run of the playbook may type, with the values that its parameters would have. */
export function listPlaybookCommands(
  playbook: Playbook,
  catalogue: RunCatalogue,
  supplied?: Variables,
): string[] {
  return withSubPlaybooks(playbook, catalogue).flatMap((reached) => {
    const params = knownParams(reached.params, reached === playbook ? supplied : {});
    return reached.steps.flatMap((step) => listStepCommands(step, catalogue, params));
  });
}

function listStepCommands(step: PlaybookStep, catalogue: RunCatalogue, values: Variables): string[] {
  const { kind, when, desiredState, validate, rollback } = step;
  const fill = (command: string) => substituteVars(command, values);
  const builders = [
    () => when && evaluateWhen(when, values).mode === 'command' && fill(when),
    () => desiredState && fill(desiredState.command),
    () => kind === 'template' && resolveTemplateWrite(step, catalogue).command,
    () => kind === 'healthCheck' && resolveHealthProbe(step),
    () => {
      const command = resolvePlaybookStepCommand(step, catalogue);
      return command && buildEnvPrefix(step.env, values) + fill(command);
    },
    () => validate && fill(resolveValidationCommand(validate, catalogue)),
    () => rollback && resolveRollbackCommand(rollback, catalogue),
  ];
  return builders.flatMap(commandIfAny);
}

/** What cannot be resolved is never typed; the run reports it when it gets there. */
export function commandIfAny(build: () => string | false | undefined): string[] {
  try {
    const command = build() || '';
    return command.trim() ? [command] : [];
  } catch {
    return [];
  }
}

/**
 * Changes whenever the playbook does, a sub-playbook, script or template that it uses, or a machine that it runs on; runs
 * leave it as it is.
 */
export function hashPlaybookDefinition(
  playbook: Playbook,
  catalogue: RunCatalogue,
  targets: readonly AutomationTarget[],
): string {
  const playbooks = withSubPlaybooks(playbook, catalogue);
  const definitions = playbooks.map(({ createdAt: _created, updatedAt: _updated, ...rest }) =>
    withoutRunStamps(rest),
  );
  const commands = listPlaybookCommands(playbook, catalogue);
  const machines = targets.map(identifyMachine);
  return hash('sha256', stableStringify({ definitions, commands, machines }));
}
