import type { SshEndpointConfig, TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { LOCAL_MACHINE } from '@tovrel/shared/terminals/terminals.ts';
import { asPositiveInt, SSH_PORT } from './terminalConnectionSupport.ts';

/** Whether the host names the machine that opens the connection. */
export function isLoopbackHost(host: string): boolean {
  return ['localhost', '127.0.0.1', '::1'].includes(host.replace(/^\[/, '').replace(/\]$/, ''));
}

/** Where an SSH configuration leads, as a text to compare; null for any other one. */
export function sshConnectionIdentity(
  config: TerminalConfig,
  { includeUsername = false }: { includeUsername?: boolean } = {},
): string | null {
  if (config.type !== 'ssh' || !normalized(config.host)) return null;
  const user = includeUsername ? `${normalized(config.username)}@` : '';
  return `ssh://${user}${address(config)}${route(config)}`;
}

/** The identity under which tabs share a file system view or a resource monitor: the machine and the user. */
export function sessionMachineIdentity(config: TerminalConfig): string | null {
  return config.type === 'local' ? LOCAL_MACHINE : sshConnectionIdentity(config, { includeUsername: true });
}

/** The identity by which the logs of tabs are kept apart. */
export function loggedMachineIdentity(config: TerminalConfig): string {
  if (config.type === 'winrm') return `winrm://${normalized(config.host)}`;
  if (config.type === 'serial') return `serial://${config.path}`;
  return sessionMachineIdentity(config) ?? config.type;
}

/** The identity by which a transfer tells whether two tabs stand on one machine. */
export function transferMachineIdentity(config: TerminalConfig): string {
  if (config.type === 'local') return LOCAL_MACHINE;
  if (config.type !== 'ssh') return `${config.type}:${config.id}`;
  const way = route(config);
  return !way && isLoopbackHost(normalized(config.host)) ? LOCAL_MACHINE : `ssh://${address(config)}${way}`;
}

function address({ host, port }: { host: string; port: number }): string {
  return `${normalized(host)}:${asPositiveInt(port, SSH_PORT)}`;
}

/** One private address means another machine behind another jump host or proxy. */
function route({ jumpHost, proxy }: Pick<SshEndpointConfig, 'jumpHost' | 'proxy'>): string {
  if (jumpHost) return ` via ssh://${address(jumpHost)}${route(jumpHost)}`;
  return proxy ? ` via ${proxy.type}://${address(proxy)}` : '';
}

function normalized(text: string | undefined): string {
  return (text ?? '').trim().toLowerCase();
}
