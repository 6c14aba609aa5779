/*
 * Answers what a tab of a given connection type is called, which icon kind it has and whether it
 * offers files or a monitor. The capability lookups all end in
 * getTerminalConnectionTypeDefinition, which takes the table's entry or else the fallback. So a
 * value of any kind gets an answer, and an unknown type has neither files nor a monitor.
 */
import type { TerminalConfig } from './connectionConfigs.ts';

/** The connection types that have a backend. */
export type KnownTerminalConnectionType = TerminalConfig['type'];

export interface TerminalConnectionCapabilities {
  supportsFilesystem: boolean;
  supportsMonitor: boolean;
}

export interface TerminalConnectionTypeDefinition {
  type: string;
  idPrefix: string;
  defaultTitle: string;
  iconKind: 'local' | 'remote' | 'generic';
  capabilities: TerminalConnectionCapabilities;
}

/** WinRM tabs are command and answer, serial tabs a live byte stream: neither has files or a monitor. */
export const KNOWN_TERMINAL_CONNECTION_TYPE_DEFINITIONS: Readonly<
  Record<KnownTerminalConnectionType, TerminalConnectionTypeDefinition>
> = {
  local: {
    type: 'local',
    idPrefix: 'local',
    defaultTitle: 'Local',
    iconKind: 'local',
    capabilities: { supportsFilesystem: true, supportsMonitor: true },
  },
  ssh: {
    type: 'ssh',
    idPrefix: 'ssh',
    defaultTitle: 'SSH',
    iconKind: 'remote',
    capabilities: { supportsFilesystem: true, supportsMonitor: true },
  },
  winrm: {
    type: 'winrm',
    idPrefix: 'winrm',
    defaultTitle: 'WinRM',
    iconKind: 'remote',
    capabilities: { supportsFilesystem: false, supportsMonitor: false },
  },
  serial: {
    type: 'serial',
    idPrefix: 'serial',
    defaultTitle: 'Serial',
    iconKind: 'remote',
    capabilities: { supportsFilesystem: false, supportsMonitor: false },
  },
};

export const FALLBACK_TERMINAL_CONNECTION_TYPE_DEFINITION: Readonly<TerminalConnectionTypeDefinition> = {
  type: 'terminal',
  idPrefix: 'terminal',
  defaultTitle: 'Terminal',
  iconKind: 'generic',
  capabilities: { supportsFilesystem: false, supportsMonitor: false },
};

/**
 * Looks at the table's own keys only, so an inherited name such as "toString" does not pass as a
 * connection type. Anything but a string fails first.
 */
export function isKnownTerminalConnectionType(value: unknown): value is KnownTerminalConnectionType {
  return typeof value === 'string' && Object.hasOwn(KNOWN_TERMINAL_CONNECTION_TYPE_DEFINITIONS, value);
}

/** The definition of a connection type; a type that is not in the table gets the fallback. */
export function getTerminalConnectionTypeDefinition(
  type: unknown,
): TerminalConnectionTypeDefinition & { isKnown: boolean } {
  const isKnown = isKnownTerminalConnectionType(type);
  const definition = isKnown
    ? KNOWN_TERMINAL_CONNECTION_TYPE_DEFINITIONS[type]
    : FALLBACK_TERMINAL_CONNECTION_TYPE_DEFINITION;
  // Copies the nested capabilities as well. The outer spread alone would hand out the table's own
  // object, and a caller that changed it would change the answer of later lookups.
  return { ...definition, capabilities: { ...definition.capabilities }, isKnown };
}

export function getTerminalConnectionCapabilities(type: unknown): TerminalConnectionCapabilities {
  return getTerminalConnectionTypeDefinition(type).capabilities;
}

/**
 * A config without a type passes undefined on, which ends at the fallback with both capabilities
 * false.
 */
export function resolveTerminalConnectionCapabilities(config: {
  type?: unknown;
}): TerminalConnectionCapabilities {
  return getTerminalConnectionCapabilities(config.type);
}
