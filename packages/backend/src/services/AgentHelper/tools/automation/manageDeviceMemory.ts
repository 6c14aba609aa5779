/*
 * Lets the assistant read and change the notes kept for a device, keyed by host. The handler
 * answers `list` first, then requires a host, and passes the other actions to the catalogue, which
 * does the storing. The helpers below turn entries and incidents into the text that goes back as
 * the result.
 */
import type { DeviceIncident, DeviceMemoryEntry } from '@tovrel/shared/automation/automation.ts';
import { z } from 'zod';
import { catalogueTool, listing } from './toolFrame.ts';

export const manageDeviceMemorySchema = z.object({
  action: z.enum(['get', 'upsert', 'add_incident', 'delete', 'list']),
  host: z.string().optional().describe('Host (host or host:port) for get/upsert/add_incident/delete.'),
  role: z.string().optional(),
  standingInstructions: z.string().optional(),
  incident: z
    .object({ summary: z.string(), resolution: z.string().optional(), ticketId: z.string().optional() })
    .optional(),
});

export const manageDeviceMemory = catalogueTool<z.output<typeof manageDeviceMemorySchema>>(
  'manage_device_memory',
  ({ action, host, role, standingInstructions, incident }, { catalogue }) => {
    // Handled before the host check, since listing is the one action that needs no host.
    if (action === 'list') {
      const lines = catalogue
        .listDeviceMemory()
        .map((entry) => `${entry.host} (role=${roleOf(entry)}, ${entry.incidents?.length ?? 0} incident(s))`);
      return listing('Device memory', lines, 'No device memory entries.');
    }
    if (!host) return `action="${action}" requires a host.`;
    switch (action) {
      case 'get': {
        const entry = catalogue.getDeviceMemory(host);
        return entry ? describe(entry) : `No device memory for host "${host}".`;
      }
      case 'add_incident': {
        if (!incident) return 'add_incident requires an `incident` object.';
        // The schema takes no time from the model; `at` comes from what the catalogue recorded.
        const { at, summary } = catalogue.addIncident(host, incident);
        return `Recorded incident for ${host} at ${at}: ${summary}.`;
      }
      case 'upsert': {
        // The reply shows the role of the returned entry, not the argument, which may have been
        // left out.
        const entry = catalogue.upsertDeviceMemory({ host, role, standingInstructions });
        return `Saved device memory for ${host} (role=${roleOf(entry)}).`;
      }
      case 'delete':
        return `${catalogue.deleteDeviceMemory(host) ? 'Deleted' : 'No'} device memory for ${host}.`;
    }
  },
);

function roleOf({ role }: DeviceMemoryEntry): string {
  // `||` rather than `??`, so that an empty role also reads as unspecified.
  return role || 'unspecified';
}

function describe(entry: DeviceMemoryEntry): string {
  const { host, standingInstructions, incidents = [] } = entry;
  return [
    `Device memory for ${host}:`,
    `role: ${roleOf(entry)}`,
    `standing instructions: ${standingInstructions || '(none)'}`,
    `incidents (${incidents.length}):`,
    incidents.map(describeIncident).join('\n'),
  ].join('\n');
}

function describeIncident({ at, summary, ticketId, resolution }: DeviceIncident): string {
  // Optional parts vanish with their punctuation: summary "link down", ticket "T1" and no
  // resolution give `link down (ticket: T1)` after the time.
  return `- [${at}] ${summary}${ticketId ? ` (ticket: ${ticketId})` : ''}${resolution ? ` — ${resolution}` : ''}`;
}
