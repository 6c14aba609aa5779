import type { SavedSshConnection, SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import type { TerminalRecord, TerminalSystemInfo } from '@tovrel/shared/terminals/terminals.ts';
import { SYS_INFO_MARKER } from '../messageTags.ts';

export interface SystemInfoOptions {
  isTerminalReconnectable?: (terminalId: string) => boolean;
  savedSshConnections?: readonly SavedSshConnection[];
  savedWinrmConnections?: readonly SavedWinrmConnection[];
}

type Tab = Pick<TerminalRecord, 'id' | 'title' | 'type' | 'lastExitCode' | 'systemInfo'> &
  Partial<Pick<TerminalRecord, 'runtimeState' | 'isInitializing'>>;

/** Tells the model its workspace: the session, the open tabs with their machines, and what it can open. */
export function createSystemInfoPromptText(
  tabs: readonly Tab[],
  sessionId: string,
  options: SystemInfoOptions = {},
): string {
  const ssh = options.savedSshConnections ?? [];
  const winrm = options.savedWinrmConnections ?? [];
  const lines = [
    SYS_INFO_MARKER,
    `Your sessionId for this conversation is ${sessionId}`,
    'Available Terminal Tabs:',
    ...tabs.map((tab) => describeTab(tab, options.isTerminalReconnectable?.(tab.id) ?? false)),
  ];
  if (tabs.length === 0) lines.push('');
  if (ssh.length > 0) {
    lines.push(
      'Saved SSH Connections (open with the open_terminal_tab tool by Name or ID):',
      ...ssh.map(describeSshConnection),
    );
  }
  if (winrm.length > 0) {
    lines.push(
      'Saved WinRM Connections (open with the open_terminal_tab tool by Name or ID; command/response mode):',
      ...winrm.map(describeWinrmConnection),
    );
  }
  return lines.join('\n');
}

export function prependSystemInfoToUserInput(
  userInputContent: string,
  tabs: readonly Tab[],
  sessionId: string,
  options?: SystemInfoOptions,
): string {
  return `${createSystemInfoPromptText(tabs, sessionId, options)}\n\n${userInputContent}`;
}

function describeTab(tab: Tab, reconnectable: boolean): string {
  const state = tab.runtimeState ?? (tab.isInitializing ? 'initializing' : 'unknown');
  const exitCode = typeof tab.lastExitCode === 'number' ? `, LastExitCode: ${tab.lastExitCode}` : '';
  const reconnect = reconnectable ? ', Reconnectable: true' : '';
  const machine = tab.systemInfo ? ` ${describeMachine(tab.systemInfo)}` : '';
  return `- ID: ${tab.id}, Name: ${tab.title}, Type: ${tab.type}, State: ${state}${exitCode}${reconnect}${machine}`;
}

function describeMachine({ os, release, arch, hostname, isRemote }: TerminalSystemInfo): string {
  const place = isRemote ? 'Remote' : 'Local';
  return `(OS: ${os}, Release: ${release}, Arch: ${arch}, Hostname: ${hostname}, ${place})`;
}

function describeSshConnection(connection: SavedSshConnection): string {
  const { algorithmsPreset: preset } = connection;
  const algorithms = preset && preset !== 'modern' ? `, Algorithms: ${preset}` : '';
  return describeSavedConnection(connection) + algorithms;
}

function describeWinrmConnection(connection: SavedWinrmConnection): string {
  return describeSavedConnection(connection) + (connection.transport ? `, ${connection.transport}` : '');
}

function describeSavedConnection(connection: SavedSshConnection | SavedWinrmConnection): string {
  const { name, id, host, port, username } = connection;
  return `- Name: ${name || id}, ID: ${id}, Host: ${host}:${port}, User: ${username}`;
}
