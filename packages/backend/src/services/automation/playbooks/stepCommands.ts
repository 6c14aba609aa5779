import type {
  Playbook,
  PlaybookStep,
  StepRollback,
  StepValidation,
} from '@tovrel/shared/automation/automation.ts';
import { renderTemplate } from '@tovrel/shared/automation/templates/renderTemplate.ts';
import { quoteExpandingWord } from '../../../util/text/quoteExpandingWord.ts';
import { quotePosixWord } from '../../../util/text/quotePosixWord.ts';
import { type RunCatalogue, resolveScriptCommand } from '../catalogue/RunCatalogue.ts';

const KINDS_WITHOUT_COMMAND: readonly string[] = ['wait', 'template', 'playbook', 'healthCheck'];

/** The command of a step; nothing for the kinds that have none of their own. */
export function resolvePlaybookStepCommand(step: PlaybookStep, catalogue: RunCatalogue): string | undefined {
  if (KINDS_WITHOUT_COMMAND.includes(step.kind)) return undefined;
  const label = `Step "${step.name || step.id}"`;
  if (step.kind !== 'command') return resolveScriptCommand(step.scriptId, catalogue, label);
  return step.command?.trim() || fail(`${label}: empty command`);
}

export function resolveValidationCommand(
  { command, scriptId }: StepValidation,
  catalogue: RunCatalogue,
): string {
  return command?.trim() || resolveScriptCommand(scriptId, catalogue, 'validation');
}

export function resolveRollbackCommand(
  { kind, command, scriptId }: StepRollback,
  catalogue: RunCatalogue,
): string {
  if (kind !== 'command') return resolveScriptCommand(scriptId, catalogue, 'rollback');
  return command?.trim() || fail('rollback has an empty command');
}

/** The command that writes the rendered template of a template step to its file. */
export function resolveTemplateWrite(step: PlaybookStep, catalogue: RunCatalogue) {
  const template =
    catalogue.listTemplates().find(({ id }) => id === step.templateId) ??
    fail(`template step references missing template "${step.templateId ?? ''}"`);
  const path = step.templateTargetPath || fail('template step missing templateTargetPath');
  const content = Buffer.from(renderTemplate(template.body, step.templateValues));
  const command = `echo '${content.toString('base64')}' | base64 -d > ${quoteTargetPath(path)}`;
  return { command, path, bytes: content.length };
}

/** A leading "~/" still leads to the home directory. */
function quoteTargetPath(path: string): string {
  return path.startsWith('~/') ? `~/${quoteExpandingWord(path.slice(2))}` : quoteExpandingWord(path);
}

/** The command that prints the HTTP status of a health check's address. */
export function resolveHealthProbe({ healthUrl }: PlaybookStep): string {
  const url = healthUrl || fail('healthCheck step missing healthUrl');
  return `curl -s -o /dev/null -w '%{http_code}' ${quotePosixWord(url)}`;
}

/** The playbook with exactly the id or name that a playbook step gives. */
export function findSubPlaybook({ playbookId }: PlaybookStep, catalogue: RunCatalogue): Playbook | undefined {
  if (!playbookId) return undefined;
  return catalogue.listPlaybooks().find(({ id, name }) => id === playbookId || name === playbookId);
}

/** The playbook, then every playbook that its steps lead to, each once. */
export function withSubPlaybooks(playbook: Playbook, catalogue: RunCatalogue): Playbook[] {
  const reached = new Set([playbook]);
  for (const { steps } of reached) {
    for (const step of steps) {
      const sub = step.kind === 'playbook' && findSubPlaybook(step, catalogue);
      if (sub) reached.add(sub);
    }
  }
  return [...reached];
}

function fail(message: string): never {
  throw new Error(message);
}
