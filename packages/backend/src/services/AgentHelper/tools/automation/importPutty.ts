import { importPuttyReg, withUniqueId } from '@tovrel/shared/terminals/puttyExport.ts';
import { z } from 'zod';
import { hidePuttyPasswords } from '../../../redaction/automationArguments.ts';
import type { ConnectionManager } from '../../../settings/ConnectionManager.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';
import { changeConnections } from '../connections/changeConnections.ts';
import { reportToolCall } from '../toolEvents.ts';

export const importPuttySchema = z.object({
  regContent: z.string().describe('Contents of a PuTTY .reg export (Windows Registry Editor format).'),
});

export async function importPutty(
  { regContent }: z.output<typeof importPuttySchema>,
  context: ToolExecutionContext,
): Promise<string> {
  const { connectionManager } = context;
  const answer = connectionManager
    ? await changeConnections(
        connectionManager,
        (manager) => importSessions(regContent, manager),
        'import_putty',
        context,
      )
    : 'Connection management is not available in this runtime.';
  reportToolCall(context, 'import_putty', { regContent: hidePuttyPasswords(regContent) }, answer);
  return answer;
}

function importSessions(regContent: string, manager: ConnectionManager): string {
  const entries = importPuttyReg(regContent);
  if (entries.length === 0) {
    return 'No SSH sessions found in the provided PuTTY export (only ssh-protocol sessions with a HostName are imported).';
  }
  const taken = new Set(manager.listSsh().map(({ name }) => name));
  const fresh = entries.filter(({ name }) => !taken.has(name));
  for (const entry of fresh) manager.createSsh(withUniqueId(entry, manager.listSsh()));
  const skipped = entries.length - fresh.length;
  const note = skipped > 0 ? ` (${skipped} skipped as duplicates or non-ssh)` : '';
  const names = entries.map(({ name }) => name).join(', ');
  return `Imported ${fresh.length} SSH connection(s) from PuTTY${note}. Imported: ${names}. Open them with open_terminal_tab by Name.`;
}
