import type { ConfigTemplate } from '@tovrel/shared/automation/automation.ts';
import { diffStrings } from '@tovrel/shared/automation/templates/diffStrings.ts';
import { findTemplateFault, renderTemplate } from '@tovrel/shared/automation/templates/renderTemplate.ts';
import { z } from 'zod';
import type { AutomationManager } from '../../../automation/AutomationManager.ts';
import { pinCatalogue } from '../../../automation/catalogue/RunCatalogue.ts';
import { commandIfAny } from '../../../automation/playbooks/playbookContents.ts';
import { resolveTemplateWrite } from '../../../automation/playbooks/stepCommands.ts';
import { type CatalogueCall, catalogueTool, listing } from './toolFrame.ts';

export const manageTemplateSchema = z.object({
  action: z.enum(['create', 'update', 'delete', 'list', 'render', 'version']),
  id: z.string().optional(),
  name: z.string().optional(),
  body: z.string().optional(),
  variables: z
    .array(
      z.object({ name: z.string(), defaultValue: z.string().optional(), description: z.string().optional() }),
    )
    .optional(),
  values: z.record(z.string(), z.unknown()).optional(),
});

export const manageTemplate = catalogueTool<z.output<typeof manageTemplateSchema>>(
  'manage_template',
  async ({ action, id, name, body, variables, values }, call) => {
    const { catalogue } = call;
    if (action === 'list')
      return listing('Templates', catalogue.listTemplates().map(summarize), 'No templates.');
    const fault = body && findTemplateFault(body);
    if (action === 'create') {
      if (!name || !body) return 'create requires name + body.';
      if (fault) return `Could not create template: ${fault}`;
      const created = catalogue.createTemplate({ name, body, variables: variables ?? [] });
      return `Created template "${name}" (id=${created.id}). Use action="render" to preview, action="version" to save a rendered version.`;
    }
    if (!id) return `${action} requires id.`;
    if (action === 'update') {
      if (fault) return `Could not update template: ${fault}`;
      const refusal = body === undefined ? undefined : await judgeInstalled(id, body, call);
      return refusal ?? `Updated template "${catalogue.updateTemplate({ id, name, body, variables }).name}".`;
    }
    if (action === 'delete') return `${catalogue.deleteTemplate(id) ? 'Deleted' : 'No'} template ${id}.`;

    const template = catalogue.listTemplates().find((stored) => stored.id === id);
    if (!template) return `No template ${id}.`;
    const used = { ...defaultsOf(template), ...values };
    const rendered = renderTemplate(template.body, used);
    return action === 'render'
      ? `Rendered preview of "${template.name}":\n<rendered>\n${rendered}\n</rendered>`
      : saveVersion(catalogue, template, rendered, used);
  },
);

/** Why the body must not take the place of the stored one: playbooks install it at their next run, before which nobody is asked. */
async function judgeInstalled(
  id: string,
  body: string,
  { catalogue, refusalOf }: CatalogueCall,
): Promise<string | undefined> {
  const template = catalogue.listTemplates().find((stored) => stored.id === id);
  if (!template || template.body === body) return undefined;
  const changed = { ...pinCatalogue(catalogue), listTemplates: () => [{ ...template, body }] };
  const uses = catalogue
    .listPlaybooks()
    .flatMap((playbook) => playbook.steps.map((step) => ({ playbook, step })))
    .filter(({ step }) => step.kind === 'template' && step.templateId === id);
  const commands = uses.flatMap(({ step }) =>
    commandIfAny(() => resolveTemplateWrite(step, changed).command),
  );
  const places = uses.map(
    ({ playbook, step }) => `Let playbook "${playbook.name}" write to ${step.templateTargetPath}`,
  );
  return refusalOf(
    commands,
    uses.map(({ playbook }) => playbook),
    [],
    `${places.join('\n')}:\n\n${body}`,
  );
}

function summarize({ name, id, versions = [] }: ConfigTemplate): string {
  return `- ${name} (id=${id}, ${versions.length} version(s))`;
}

function defaultsOf({ variables = [] }: ConfigTemplate): Record<string, unknown> {
  return Object.fromEntries(
    variables.flatMap(({ name, defaultValue }) => (defaultValue === undefined ? [] : [[name, defaultValue]])),
  );
}

function saveVersion(
  catalogue: AutomationManager,
  { id, name, versions = [] }: ConfigTemplate,
  rendered: string,
  values: Record<string, unknown>,
): string {
  const previous = versions.at(-1);
  const { at } = catalogue.saveTemplateVersion(id, rendered, values);
  const change = previous
    ? `Diff vs previous version:\n${diffStrings(previous.rendered, rendered)}`
    : '(first version)';
  return `Saved version ${versions.length + 1} of "${name}" at ${at}.\n\n${change}`;
}
