import type { AutomationScript } from '@tovrel/shared/automation/automation.ts';
import { z } from 'zod';
import { catalogueTool, listing } from './toolFrame.ts';

const PREVIEW_LENGTH = 60;

export const manageScriptSchema = z.object({
  action: z.enum(['create', 'update', 'delete', 'list']),
  id: z.string().optional(),
  name: z.string().optional(),
  command: z.string().optional(),
  description: z.string().optional(),
  targets: z.array(z.string()).optional(),
  tags: z.array(z.string()).optional(),
});

export const manageScript = catalogueTool<z.output<typeof manageScriptSchema>>(
  'manage_script',
  async ({ action, id, ...fields }, { catalogue, refusalOf }) => {
    const { name, command } = fields;
    switch (action) {
      case 'list':
        return listing('Saved scripts', catalogue.listScripts().map(summarize), 'No saved scripts.');
      case 'create': {
        if (!name || !command) return 'create requires name + command.';
        const refusal = await refusalOf([command], []);
        if (refusal) return refusal;
        const script = catalogue.createScript({ ...fields, name, command });
        return `Created script "${name}" (id=${script.id}). Run it on open tabs with run_fleet_command or exec_command using its command body.`;
      }
      case 'update': {
        if (!id) return 'update requires id.';
        if (!catalogue.listScripts().some((script) => script.id === id)) return `No script with id="${id}".`;
        const refusal = await refusalOf(command ? [command] : [], []);
        return refusal ?? `Updated script "${catalogue.updateScript({ ...fields, id }).name}".`;
      }
      case 'delete':
        if (!id) return 'delete requires id.';
        return `${catalogue.deleteScript(id) ? 'Deleted' : 'No'} script ${id}.`;
    }
  },
);

function summarize({ name, id, command }: AutomationScript): string {
  const preview = command.split('\n', 1)[0]!.slice(0, PREVIEW_LENGTH);
  return `- ${name} (id=${id}): ${preview}${command.length > PREVIEW_LENGTH ? '…' : ''}`;
}
