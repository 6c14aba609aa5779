import type {
  SavedSerialConnection,
  SavedSshConnection,
  SavedWinrmConnection,
} from '@tovrel/shared/settings/settings.ts';
import type { TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import {
  savedConnectionTitle,
  serialEntryToTerminalConfig,
  sshEntryToTerminalConfig,
  winrmEntryToTerminalConfig,
} from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import type { ToolExecutionContext } from '../../ToolExecutionContext.ts';

/** An entry of the settings' connections, told apart by the list it stands in. */
export type SavedConnection =
  | { kind: 'ssh'; entry: SavedSshConnection }
  | { kind: 'winrm'; entry: SavedWinrmConnection }
  | { kind: 'serial'; entry: SavedSerialConnection };

export const CONNECTION_KIND_LABELS = {
  ssh: 'SSH',
  winrm: 'WinRM',
  serial: 'Serial',
} as const satisfies Record<SavedConnection['kind'], string>;

/** Finds an entry by its exact id, else by its name without regard to case; an SSH entry goes before the others. */
export function resolveSavedConnection(
  context: ToolExecutionContext,
  nameOrId: string,
): SavedConnection | undefined {
  const ssh = resolveSavedSshConnection(context, nameOrId);
  if (ssh) return { kind: 'ssh', entry: ssh };
  const winrm = resolveSavedWinrmConnection(context, nameOrId);
  if (winrm) return { kind: 'winrm', entry: winrm };
  const serial = resolveSavedSerialConnection(context, nameOrId);
  return serial && { kind: 'serial', entry: serial };
}

export function resolveSavedSshConnection(
  { savedSshConnections }: Pick<ToolExecutionContext, 'savedSshConnections'>,
  nameOrId: string,
): SavedSshConnection | undefined {
  return findEntry(savedSshConnections, nameOrId);
}

export function resolveSavedWinrmConnection(
  { savedWinrmConnections }: Pick<ToolExecutionContext, 'savedWinrmConnections'>,
  nameOrId: string,
): SavedWinrmConnection | undefined {
  return findEntry(savedWinrmConnections, nameOrId);
}

export function resolveSavedSerialConnection(
  { savedSerialConnections }: Pick<ToolExecutionContext, 'savedSerialConnections'>,
  nameOrId: string,
): SavedSerialConnection | undefined {
  return findEntry(savedSerialConnections, nameOrId);
}

function findEntry<Entry extends { id: string; name: string }>(
  entries: readonly Entry[],
  nameOrId: string,
): Entry | undefined {
  const name = nameOrId.trim().toLowerCase();
  return (
    entries.find((entry) => entry.id === nameOrId) ??
    entries.find((entry) => trimmedText(entry.name).toLowerCase() === name)
  );
}

/** How texts refer to a connection. */
export function referenceName({ entry }: SavedConnection): string {
  return entry.name || entry.id;
}

/** The address that the connection leads to. */
export function describeTarget({ kind, entry }: SavedConnection): string {
  return kind === 'serial'
    ? `${entry.path} @ ${entry.baudRate}`
    : `${entry.username}@${entry.host}:${entry.port}`;
}

/** The open tab of the connection, if there is one. */
export function findConnectionTab(
  connection: SavedConnection,
  { terminalService }: ToolExecutionContext,
): TerminalRecord | undefined {
  const { bestMatch } = terminalService.resolveTerminal(savedConnectionTitle(connection.entry));
  // Connections of different kinds may share a name, and a local tab may have any.
  return bestMatch?.type === connection.kind ? bestMatch : undefined;
}

/** The configuration of a new tab for the connection. */
export function toTerminalConfig(
  connection: SavedConnection,
  { savedProxies: proxies, savedTunnels: tunnels }: ToolExecutionContext,
): TerminalConfig {
  const title = savedConnectionTitle(connection.entry);
  switch (connection.kind) {
    case 'ssh':
      return sshEntryToTerminalConfig(connection.entry, { proxies, tunnels, title });
    case 'winrm':
      return winrmEntryToTerminalConfig(connection.entry, { title });
    case 'serial':
      return serialEntryToTerminalConfig(connection.entry, { title });
  }
}
