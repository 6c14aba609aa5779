/*
 * Lets the assistant list, create, update and delete connection groups, which can be nested
 * through a parent id. Missing arguments are answered with a sentence instead of reaching the
 * catalogue, so the model can correct its call.
 */
import type { AutomationGroup } from '@tovrel/shared/automation/automation.ts';
import { z } from 'zod';
import { catalogueTool, listing } from './toolFrame.ts';

export const manageGroupSchema = z.object({
  action: z.enum(['create', 'update', 'delete', 'list']),
  id: z.string().optional(),
  name: z.string().optional(),
  parentId: z.string().nullable().optional().describe('The group above it; an empty text for none.'),
});

export const manageGroup = catalogueTool<z.output<typeof manageGroupSchema>>(
  'manage_group',
  ({ action, id, name, ...args }, { catalogue }) => {
    // Keeps three cases apart: an empty text becomes null (no parent), an id stays as it is, and
    // undefined means that the call said nothing about the parent. Merging null and undefined
    // would lose the difference between "move to the root" and "not mentioned".
    const parentId = args.parentId === '' ? null : args.parentId;
    switch (action) {
      case 'list':
        return listing('Groups', catalogue.listGroups().map(summarize), 'No groups.');
      case 'create':
        if (!name) return 'create requires name.';
        return `Created group "${name}" (id=${catalogue.createGroup(name, parentId).id}). Assign a connection by setting its groupId via manage_ssh_connection.update or the Connections panel.`;
      case 'update':
        if (!id) return 'update requires id.';
        return `Updated group "${catalogue.updateGroup({ id, name, parentId }).name}".`;
      case 'delete':
        if (!id) return 'delete requires id.';
        return catalogue.deleteGroup(id)
          ? `Deleted group ${id} (children reparented to root).`
          : `No group ${id}.`;
    }
  },
);

function summarize({ name, id, parentId }: AutomationGroup): string {
  return `- ${name} (id=${id}${parentId ? `, parent=${parentId}` : ''})`;
}
