import { randomUUID } from 'node:crypto';
import type { AutomationScope } from '@tovrel/shared/automation/automation.ts';
import type {
  SavedSerialConnection,
  SavedSshConnection,
  SavedWinrmConnection,
} from '@tovrel/shared/settings/settings.ts';
import type {
  SerialConnectionConfig,
  SshConnectionConfig,
  TerminalConfig,
  WinrmConnectionConfig,
} from '@tovrel/shared/terminals/connectionConfigs.ts';
import {
  serialEntryToTerminalConfig,
  sshEntryToTerminalConfig,
  winrmEntryToTerminalConfig,
} from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import {
  type AutomationTarget,
  addressOf,
  type ConnectionSettings,
  isLocalScope,
  resolveScheduledTaskTargets,
} from './resolveTargets.ts';

/** A machine of a run, with the tab through which the run reaches it. */
export interface Destination {
  name: string;
  kind: TerminalConfig['type'];
  /** The configuration of a new tab each time. */
  newTab(): TerminalConfig;
}

/** How a run names its tab on this machine. */
export interface LocalTabName {
  idPrefix: string;
  title: string;
}

/** This machine for an empty scope, else the saved connections in it, which may be none. */
export function resolveDestinations(
  scope: AutomationScope,
  settings: ConnectionSettings,
  { idPrefix, title }: LocalTabName,
): Destination[] {
  if (isLocalScope(scope)) {
    return [{ name: 'local', kind: 'local', newTab: () => ({ type: 'local', title, ...runTab(idPrefix) }) }];
  }
  return resolveScheduledTaskTargets(scope, settings).map((target) => ({
    name: target.name,
    kind: target.kind,
    newTab: () => targetToConfig(target, settings),
  }));
}

/** What follows the name of a playbook or task in the log line that announces the destination. */
export function announcement(destination: Destination): string {
  return destination.kind === 'local'
    ? ': no target scope — running on the local shell'
    : ` → ${addressOf(destination)}`;
}

function targetToConfig(target: AutomationTarget, settings: ConnectionSettings): TerminalConfig {
  switch (target.kind) {
    case 'ssh':
      return sshEntryToConfig(target.ssh, settings);
    case 'winrm':
      return winrmEntryToConfig(target.winrm);
    case 'serial':
      return serialEntryToConfig(target.serial);
  }
}

/** A run opens none of the connection's port forwards, and nobody can correct the entry and reconnect its tab. */
export function sshEntryToConfig(
  entry: SavedSshConnection,
  { connections }: ConnectionSettings,
): SshConnectionConfig {
  const options = { proxies: connections?.proxies ?? [], tunnels: [], ...titleOf(entry) };
  const { tunnels: _none, entryId: _entry, ...config } = sshEntryToTerminalConfig(entry, options);
  return { ...config, ...runTab() };
}

export function winrmEntryToConfig(entry: SavedWinrmConnection): WinrmConnectionConfig {
  return { ...winrmEntryToTerminalConfig(entry, titleOf(entry)), ...runTab() };
}

export function serialEntryToConfig(entry: SavedSerialConnection): SerialConnectionConfig {
  return { ...serialEntryToTerminalConfig(entry, titleOf(entry)), ...runTab() };
}

function titleOf({ name }: { name: string }) {
  return { title: `[sched] ${name}` };
}

function runTab(idPrefix = 'sch') {
  return { id: `${idPrefix}-${randomUUID()}`, cols: 120, rows: 32 };
}
