import type { SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { SSH_ALGORITHMS_PRESETS } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { z } from 'zod';
import { createRecordId } from '../../../util/createRecordId.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  type ConnectionTool,
  connectionToolSchema,
  manageSavedConnections,
} from './connections/manageSavedConnections.ts';

const port = z.int().min(1).max(65_535);
const authMethod = z.enum(['password', 'privateKey']);

export const sshConnectionFieldsSchema = z.object({
  name: z
    .string()
    .min(1)
    .describe('Display name, shown in the Connections panel and used by open_terminal_tab; must be unique'),
  host: z.string().min(1).describe('Host name or IP address of the SSH target'),
  port: port.default(22),
  username: z.string().min(1).describe('SSH login user'),
  authMethod: authMethod.default('password'),
  password: z
    .string()
    .optional()
    .describe('Password for authMethod "password"; leave it out for key authentication'),
  privateKey: z.string().optional().describe('PEM private key contents for key authentication'),
  privateKeyPath: z.string().optional().describe('Path to a PEM private key file for key authentication'),
  passphrase: z.string().optional().describe('Passphrase of an encrypted private key'),
  proxyId: z.string().optional().describe('Id of a saved SOCKS or HTTP proxy to tunnel through'),
  tunnelIds: z.array(z.string()).optional().describe('Ids of saved SSH tunnels to chain through'),
  algorithmsPreset: z
    .enum(SSH_ALGORITHMS_PRESETS)
    .optional()
    .describe(
      '"cisco" for IOS and IOS-XE network gear, "legacy" for other old devices; none or "modern" for normal Linux and Windows servers',
    ),
  termType: z
    .string()
    .optional()
    .describe('TERM value of the remote terminal, such as "vt100" for some network equipment'),
  groupId: z.string().optional().describe('Id of a saved group or folder (made with manage_group)'),
  notes: z.string().optional().describe('Free-form operator notes (knowledge about the device)'),
});

export const manageSshConnectionSchema = connectionToolSchema(
  sshConnectionFieldsSchema,
  sshConnectionFieldsSchema.extend({ port, authMethod }).partial(),
  {
    action:
      '"create" adds a saved connection, "update" edits one by id, "delete" removes one by id, "list" returns all',
    id: 'Id of the connection to update or delete; required for those two actions',
  },
);

const SSH_TOOL: ConnectionTool<SavedSshConnection, z.output<typeof sshConnectionFieldsSchema>> = {
  name: 'manage_ssh_connection',
  kind: 'SSH',
  list: (manager) => manager.listSsh(),
  create: (manager, fields) => manager.createSsh({ id: createRecordId('ssh'), ...fields }),
  update: (manager, { id }, fields) => manager.updateSsh({ id, ...fields }),
  delete: (manager, id) => manager.deleteSsh(id),
  summarize,
  texts: {
    requiredFields: 'name, host, and username',
    duplicate: 'A saved connection named',
    nextStep: ['You can now open a terminal tab for it with open_terminal_tab using Name', '.'],
    updateWithoutId: 'update requires an `id` of the connection to modify.',
    updateWithoutFields: 'update requires a `connection` object with the fields to change.',
    deleteWithoutId: 'delete requires an `id` of the connection to remove.',
  },
};

/** Keeps the saved SSH connections; it connects to nothing. */
export function manageSshConnection(
  args: z.output<typeof manageSshConnectionSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  return manageSavedConnections(SSH_TOOL, args, context);
}

function summarize(entry: SavedSshConnection): string {
  const { name, id, username, host, port, authMethod, algorithmsPreset, termType, groupId } = entry;
  const details = [`id=${id}`, `${username}@${host}:${port}`, `auth=${authMethod}`];
  if (algorithmsPreset) details.push(`preset=${algorithmsPreset}`);
  if (termType) details.push(`TERM=${termType}`);
  if (groupId) details.push(`group=${groupId}`);
  return `${name} (${details.join(', ')})`;
}
