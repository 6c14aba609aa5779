import type { TerminalService } from '../../terminal/TerminalService.ts';

export type ShellKind = 'posix' | 'powershell' | 'cmd';

/** What reads the commands of a tab. A Unix machine is taken for one whose shell knows the language of POSIX. */
export function shellKindOf(
  terminals: Pick<TerminalService, 'getTerminalConfig' | 'getRemoteOs'>,
  terminalId: string,
): ShellKind {
  const config = terminals.getTerminalConfig(terminalId);
  if (config?.type === 'winrm') return config.transport === 'psrp' ? 'powershell' : 'cmd';
  return terminals.getRemoteOs(terminalId) === 'windows' ? 'powershell' : 'posix';
}
