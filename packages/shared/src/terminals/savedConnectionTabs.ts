import type {
  SavedConnections,
  SavedJumpHost,
  SavedProxy,
  SavedSerialConnection,
  SavedSshConnection,
  SavedTunnel,
  SavedWinrmConnection,
} from '../settings/settings.ts';
import { trimmedText } from '../util/looseJson.ts';
import type {
  SerialConnectionConfig,
  SshConnectionConfig,
  SshEndpointConfig,
  TerminalConfig,
  WinrmConnectionConfig,
} from './connectionConfigs.ts';
import type { KnownTerminalConnectionType } from './terminalConnections.ts';

/** The size of a tab until a view has measured it. */
export const INITIAL_TERMINAL_SIZE = { cols: 80, rows: 24 } as const;

/** What a tab of the saved entry is called: its name, else where it leads. */
export function savedConnectionTitle(
  entry: SavedSshConnection | SavedWinrmConnection | SavedSerialConnection,
): string {
  // Entries are stored as they come, so one from a client or an edited file may lack its name.
  return trimmedText(entry.name) || ('path' in entry ? entry.path : `${entry.username}@${entry.host}`);
}

/** A proxy or tunnel that the entry names but that is no longer saved is left out. */
export function sshEntryToTerminalConfig(
  entry: SavedSshConnection,
  options: { proxies: readonly SavedProxy[]; tunnels: readonly SavedTunnel[]; title: string },
): SshConnectionConfig {
  const { host, port, username, authMethod, password, privateKey, privateKeyPath, passphrase } = entry;
  const { jumpHost, algorithmsPreset, termType, proxyId, tunnelIds = [] } = entry;
  return withValues({
    ...newTabConfig('ssh', options.title),
    entryId: entry.id,
    host,
    port,
    username,
    authMethod,
    password,
    privateKey,
    privateKeyPath,
    passphrase,
    jumpHost: jumpHost && hopWithProxy(jumpHost, options.proxies),
    algorithmsPreset,
    termType,
    proxy: findProxy(options.proxies, proxyId),
    tunnels: tunnelIds.flatMap((tunnelId) => options.tunnels.find(({ id }) => id === tunnelId) ?? []),
  });
}

/** The configuration as its saved connection stands now, or as it is where there is none any more. */
export function renewTerminalConfig(
  config: TerminalConfig,
  saved: Pick<SavedConnections, 'ssh' | 'proxies' | 'tunnels'>,
): TerminalConfig {
  if (config.type !== 'ssh' || !config.entryId) return config;
  const { id, title, cols, rows, entryId } = config;
  const entry = saved.ssh.find((entry) => entry.id === entryId);
  return entry ? { ...sshEntryToTerminalConfig(entry, { ...saved, title }), id, cols, rows } : config;
}

/** A hop that is reached through a proxy must not be called directly: its address may be another machine's here. */
function hopWithProxy(hop: SavedJumpHost, proxies: readonly SavedProxy[]): SshEndpointConfig {
  return withValues({
    ...hop,
    proxy: hop.proxy ?? findProxy(proxies, hop.proxyId),
    jumpHost: hop.jumpHost && hopWithProxy(hop.jumpHost, proxies),
  });
}

function findProxy(proxies: readonly SavedProxy[], proxyId: string | undefined): SavedProxy | undefined {
  return proxyId ? proxies.find(({ id }) => id === proxyId) : undefined;
}

export function winrmEntryToTerminalConfig(
  entry: SavedWinrmConnection,
  { title }: { title: string },
): WinrmConnectionConfig {
  const { host, port, username, password, transport, auth, domain, rejectUnauthorized } = entry;
  return withValues({
    ...newTabConfig('winrm', title),
    host,
    port,
    username,
    password,
    transport,
    auth,
    domain,
    rejectUnauthorized,
  });
}

export function serialEntryToTerminalConfig(
  entry: SavedSerialConnection,
  { title }: { title: string },
): SerialConnectionConfig {
  const { path, baudRate, dataBits, parity, stopBits, flowControl } = entry;
  return withValues({
    ...newTabConfig('serial', title),
    path,
    baudRate,
    dataBits,
    parity,
    stopBits,
    flowControl,
  });
}

/** What the configuration of every new tab begins with. */
export function newTabConfig<Type extends KnownTerminalConnectionType>(type: Type, title: string) {
  return { type, id: `${type}-${crypto.randomUUID()}`, title, ...INITIAL_TERMINAL_SIZE };
}

function withValues<Config extends object>(config: Config): Config {
  return Object.fromEntries(Object.entries(config).filter(([, value]) => value !== undefined)) as Config;
}
