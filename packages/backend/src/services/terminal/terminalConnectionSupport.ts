import type { SshConnectionConfig, TerminalConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { getTerminalConnectionTypeDefinition } from '@tovrel/shared/terminals/terminalConnections.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

const NEW_TAB_SIZE = { cols: 120, rows: 32 };
const STORED_TAB_SIZE = { cols: 80, rows: 24 };
export const SSH_PORT = 22;

/** The whole part of a number above 0, at least 1; the fallback for anything else. */
export function asPositiveInt(value: unknown, fallback: number): number {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return fallback;
  return Math.max(1, Math.floor(value));
}

/** The connection type that a request names; a missing or blank one means a local tab. */
export function resolveRequestedTerminalType(value: unknown): string {
  return optionalText(value) ?? 'local';
}

/**
 * Completes the configuration of a new tab with an id, a title and a size that fit the open tabs. The number in its id is
 * higher than `lastNumber`.
 */
export function createAutoTerminalConfig(
  terminals: readonly { id: string; type: string }[],
  partial: Readonly<Record<string, unknown>> | Partial<TerminalConfig> = {},
  lastNumber = 0,
): TerminalConfig {
  const given: Readonly<Record<string, unknown>> = { ...partial };
  const type = resolveRequestedTerminalType(given.type);
  const { idPrefix, defaultTitle } = getTerminalConnectionTypeDefinition(type);
  const count = terminals.filter((tab) => tab.type === type || tab.id.startsWith(`${idPrefix}-`)).length;
  return {
    ...given,
    type,
    id:
      optionalText(given.id) ??
      nextFreeId(terminals, idPrefix, Math.max(type === 'local' ? 1 : 0, count, lastNumber) + 1),
    title: optionalText(given.title) ?? `${defaultTitle} (${count + 1})`,
    cols: asWholeSize(given.cols, NEW_TAB_SIZE.cols),
    rows: asWholeSize(given.rows, NEW_TAB_SIZE.rows),
    // The fields of a variant are judged by its backend when the tab starts.
  } as unknown as TerminalConfig;
}

function nextFreeId(terminals: readonly { id: string }[], prefix: string, first: number): string {
  const taken = new Set(terminals.map((tab) => tab.id));
  let number = first;
  while (taken.has(`${prefix}-${number}`)) number++;
  return `${prefix}-${number}`;
}

function asWholeSize(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0 ? value : fallback;
}

/** Names the authentication method of an SSH tab that leaves it to the credentials, so that it can be stored. */
export function completeSshAuthMethod(config: TerminalConfig): TerminalConfig {
  if (config.type !== 'ssh' || config.authMethod === 'password' || config.authMethod === 'privateKey')
    return config;
  return { ...config, authMethod: config.privateKey || config.privateKeyPath ? 'privateKey' : 'password' };
}

/** The configuration in a stored tab record, or null when a tab cannot be made of it. */
export function normalizePersistedTerminalConfig(raw: unknown): TerminalConfig | null {
  if (!isPlainObject(raw)) return null;
  const type = optionalText(raw.type);
  const id = optionalText(raw.id);
  const title = optionalText(raw.title);
  if (!type || !id || !title) return null;
  const common = {
    id,
    title,
    cols: asPositiveInt(raw.cols, STORED_TAB_SIZE.cols),
    rows: asPositiveInt(raw.rows, STORED_TAB_SIZE.rows),
  };
  if (type === 'local') {
    return {
      type,
      ...common,
      ...(isFilledText(raw.cwd) && { cwd: raw.cwd }),
      ...(isFilledText(raw.shell) && { shell: raw.shell }),
    };
  }
  if (type === 'ssh') return normalizePersistedSshConfig(raw, common);
  // The other variants are judged by their backends when the tab starts.
  return { ...raw, type, ...common } as unknown as TerminalConfig;
}

function normalizePersistedSshConfig(
  raw: Readonly<Record<string, unknown>>,
  common: Pick<SshConnectionConfig, 'id' | 'title' | 'cols' | 'rows'>,
): SshConnectionConfig | null {
  const { host, username, authMethod, algorithmsPreset, readyTimeout } = raw;
  if (!isFilledText(host) || !isFilledText(username)) return null;
  if (authMethod !== 'privateKey' && authMethod !== 'password') return null;
  const config: SshConnectionConfig = {
    type: 'ssh',
    ...common,
    host,
    port: asPositiveInt(raw.port, SSH_PORT),
    username,
    authMethod,
  };
  for (const field of ['entryId', 'password', 'privateKey', 'privateKeyPath', 'passphrase'] as const) {
    const value = raw[field];
    if (typeof value === 'string') config[field] = value;
  }
  if (algorithmsPreset === 'legacy' || algorithmsPreset === 'cisco' || algorithmsPreset === 'modern') {
    config.algorithmsPreset = algorithmsPreset;
  }
  if (typeof readyTimeout === 'number' && Number.isFinite(readyTimeout) && readyTimeout > 0) {
    config.readyTimeout = readyTimeout;
  }
  // Hops, proxies and tunnels are taken over as they are; the connection set-up judges them.
  if (isPlainObject(raw.proxy)) config.proxy = raw.proxy as unknown as SshConnectionConfig['proxy'];
  if (isPlainObject(raw.jumpHost))
    config.jumpHost = raw.jumpHost as unknown as SshConnectionConfig['jumpHost'];
  if (Array.isArray(raw.tunnels)) config.tunnels = raw.tunnels;
  return config;
}

function isFilledText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
