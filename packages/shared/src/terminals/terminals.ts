import type { TerminalConnectionCapabilities } from './terminalConnections.ts';

export type RemoteOs = 'unix' | 'windows';

/** What reads the lines of a tab: bash and its like, PowerShell, or the older shell of Windows. */
export type LineSystem = RemoteOs | 'cmd';

export type TerminalRuntimeState = 'initializing' | 'ready' | 'exited';

/** What a backend reports about the machine behind a tab. */
export interface TerminalSystemInfo {
  os: string;
  platform: string;
  release: string;
  arch: string;
  hostname: string;
  isRemote: boolean;
  shell?: string;
}

/** The automatic reconnect state of an SSH tab. */
export interface TerminalReconnectState {
  scheduled: boolean;
  /** The pending attempt's number, or the last one's when given up. */
  attempt: number;
  /** Attempts fired so far. */
  attempts: number;
  nextDelayMs: number;
  gaveUp: boolean;
}

/** The live record of one tab; readers never change it. */
export interface TerminalRecord {
  id: string;
  /** The backend's session id, replaced on every reconnect and restart. */
  ptyId: string;
  title: string;
  cols: number;
  rows: number;
  type: string;
  capabilities: TerminalConnectionCapabilities;
  isInitializing: boolean;
  runtimeState: TerminalRuntimeState;
  lastExitCode?: number;
  remoteOs?: RemoteOs;
  systemInfo?: TerminalSystemInfo;
  reconnectState?: TerminalReconnectState;
}

/** The tab summary that clients see. */
export type RenderableTerminal = Pick<
  TerminalRecord,
  | 'id'
  | 'title'
  | 'type'
  | 'cols'
  | 'rows'
  | 'runtimeState'
  | 'lastExitCode'
  | 'remoteOs'
  | 'systemInfo'
  | 'reconnectState'
>;

/** One tab's readiness as the agent's tools see it. */
export interface TerminalRuntimeSnapshot {
  id: string;
  title: string;
  type: string;
  runtimeState: TerminalRuntimeState | 'unknown';
  isInitializing: boolean;
  lastExitCode?: number;
  reconnectable: boolean;
  canRunCommand: boolean;
  canWrite: boolean;
  canUseFilesystem: boolean;
}

/** One directory entry; links are described themselves, not their targets. */
export interface FileSystemEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  isSymbolicLink: boolean;
  /** A pipe, a socket or a device. */
  isSpecial?: true;
  size: number;
  /** "0" and the permission bits in octal. */
  mode?: string;
  /** ISO-8601 UTC with milliseconds. */
  modifiedAt?: string;
}

/** The machine identity of every local tab. */
export const LOCAL_MACHINE = 'local://default';
