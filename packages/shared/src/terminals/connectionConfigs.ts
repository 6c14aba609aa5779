interface BaseTerminalConfig {
  /** Unique among the tabs of one terminal service. */
  id: string;
  title: string;
  cols: number;
  rows: number;
}

export interface LocalConnectionConfig extends BaseTerminalConfig {
  type: 'local';
  cwd?: string;
  shell?: string;
}

export interface SshProxyConfig {
  id?: string;
  name?: string;
  type: 'socks5' | 'http';
  host: string;
  port: number;
  username?: string;
  password?: string;
}

export interface SshTunnelConfig {
  id?: string;
  name?: string;
  type: 'Local' | 'Remote' | 'Dynamic';
  host?: string;
  port: number;
  targetAddress?: string;
  targetPort?: number;
}

export const SSH_ALGORITHMS_PRESETS = ['modern', 'legacy', 'cisco'] as const;
export type SshAlgorithmsPreset = (typeof SSH_ALGORITHMS_PRESETS)[number];

/** Where and as whom one SSH hop is reached. */
export interface SshEndpointConfig {
  host: string;
  port: number;
  username: string;
  authMethod: 'password' | 'privateKey';
  password?: string;
  privateKey?: string;
  /** A key file on the machine that runs the backend, read at each connect when `privateKey` is empty. */
  privateKeyPath?: string;
  passphrase?: string;
  algorithmsPreset?: SshAlgorithmsPreset;
  /** Handshake time limit in milliseconds. */
  readyTimeout?: number;
  proxy?: SshProxyConfig;
  jumpHost?: SshEndpointConfig;
}

/** The members in which configurations, at any depth, carry credentials. */
export const CREDENTIAL_FIELDS: readonly string[] = ['password', 'privateKey', 'passphrase'];

export interface SshConnectionConfig extends BaseTerminalConfig, SshEndpointConfig {
  type: 'ssh';
  /** The saved connection that it was made from, which may have been corrected since. */
  entryId?: string;
  tunnels?: SshTunnelConfig[];
  termType?: string;
}

export const WINRM_TRANSPORTS = ['http', 'https', 'psrp'] as const;
export const WINRM_AUTH_SCHEMES = ['basic', 'ntlm', 'negotiate', 'kerberos'] as const;

export interface WinrmConnectionConfig extends BaseTerminalConfig {
  type: 'winrm';
  host: string;
  port: number;
  username: string;
  password: string;
  transport?: (typeof WINRM_TRANSPORTS)[number];
  auth?: (typeof WINRM_AUTH_SCHEMES)[number];
  domain?: string;
  rejectUnauthorized?: boolean;
}

/** What reads the lines of such a tab. */
export function winrmLineSystem({ transport }: Pick<WinrmConnectionConfig, 'transport'>): 'windows' | 'cmd' {
  return transport === 'psrp' ? 'windows' : 'cmd';
}

export const SERIAL_PARITIES = ['none', 'even', 'odd'] as const;
export const SERIAL_FLOW_CONTROLS = ['none', 'xon/xoff', 'rts/cts'] as const;

export interface SerialConnectionConfig extends BaseTerminalConfig {
  type: 'serial';
  path: string;
  baudRate: number;
  dataBits?: 5 | 6 | 7 | 8;
  parity?: (typeof SERIAL_PARITIES)[number];
  stopBits?: 1 | 2;
  flowControl?: (typeof SERIAL_FLOW_CONTROLS)[number];
}

/** The connection description of one terminal tab. */
export type TerminalConfig =
  LocalConnectionConfig | SshConnectionConfig | WinrmConnectionConfig | SerialConnectionConfig;

/** As much of a configuration as a client has: of a tab that it only saw in a list it knows no more than the outline. */
export type TabConfig = TerminalConfig | (BaseTerminalConfig & { type: string });

/** @public */
export function isLocalConnectionConfig(config: TerminalConfig): config is LocalConnectionConfig {
  return config.type === 'local';
}

/** @public */
export function isSshConnectionConfig(config: TerminalConfig): config is SshConnectionConfig {
  return config.type === 'ssh';
}
