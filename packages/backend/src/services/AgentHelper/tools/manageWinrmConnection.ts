import type { SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import { WINRM_AUTH_SCHEMES, WINRM_TRANSPORTS } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { z } from 'zod';
import { createRecordId } from '../../../util/createRecordId.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  type ConnectionTool,
  connectionToolSchema,
  manageSavedConnections,
  TERSE_REFUSALS,
} from './connections/manageSavedConnections.ts';

const port = z.int().min(1).max(65_535);
const transport = z
  .enum(WINRM_TRANSPORTS)
  .describe(
    'What runs the commands: psrp is PowerShell (Remoting, over either port, with no command-length limit); http (5985) and https (5986) are cmd.exe',
  );
const auth = z
  .enum(WINRM_AUTH_SCHEMES)
  .describe(
    'Authentication scheme: ntlm (NTLMv2, which every Windows host takes; encrypted also over http), negotiate (the same), kerberos (over https with a ticket and an optional Kerberos client, else NTLM), basic (only where an administrator of the host has allowed it)',
  );

export const winrmConnectionFieldsSchema = z.object({
  name: z.string().min(1).describe('Display name; must be unique among the saved WinRM connections'),
  host: z.string().min(1).describe('Host name or IP address of the Windows host'),
  port: port.default(5985),
  username: z.string().min(1).describe('Windows administrator user name'),
  password: z.string().min(1).describe('Windows password'),
  transport: transport.default('psrp'),
  auth: auth.default('ntlm'),
  domain: z.string().optional().describe('Active Directory domain, sent as DOMAIN\\user'),
  rejectUnauthorized: z
    .boolean()
    .optional()
    .describe('For https with self-signed certificates: false skips certificate verification'),
  groupId: z.string().optional().describe('Id of a saved group or folder (made with manage_group)'),
  notes: z.string().optional().describe('Free-form operator notes'),
});

export const manageWinrmConnectionSchema = connectionToolSchema(
  winrmConnectionFieldsSchema,
  winrmConnectionFieldsSchema.extend({ port, transport, auth }).partial(),
  {
    action: 'create / update (by id) / delete (by id) / list saved WinRM connections',
    id: 'Id of the connection to update or delete',
  },
);

const WINRM_TOOL: ConnectionTool<SavedWinrmConnection, z.output<typeof winrmConnectionFieldsSchema>> = {
  name: 'manage_winrm_connection',
  kind: 'WinRM',
  list: (manager) => manager.listWinrm(),
  create: (manager, fields) => manager.createWinrm({ id: createRecordId('winrm'), ...fields }),
  update: (manager, { id }, fields) => manager.updateWinrm({ id, ...fields }),
  delete: (manager, id) => manager.deleteWinrm(id),
  summarize,
  texts: {
    ...TERSE_REFUSALS,
    requiredFields: 'name, host, username, and password',
    duplicate: 'A saved WinRM connection named',
    nextStep: [
      'Open a tab with open_terminal_tab using Name',
      ', then run commands with exec_command (command/response mode).',
    ],
  },
};

/** Keeps the saved WinRM connections; it connects to nothing. */
export function manageWinrmConnection(
  args: z.output<typeof manageWinrmConnectionSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  return manageSavedConnections(WINRM_TOOL, args, context);
}

function summarize(entry: SavedWinrmConnection): string {
  const { name, id, domain, username, host, port, transport, groupId } = entry;
  const user = domain ? `${domain}\\${username}` : username;
  const protocol = transport ?? (port === 5986 ? 'https' : 'http');
  const group = groupId ? `, group=${groupId}` : '';
  return `${name} (id=${id}, ${user}@${host}:${port} ${protocol}${group})`;
}
