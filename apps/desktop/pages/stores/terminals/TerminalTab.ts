import type { DesktopTerminal } from '@tovrel/shared/desktop/terminal.ts';
import type { TabConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { INITIAL_TERMINAL_SIZE } from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import type { TerminalConnectionCapabilities } from '@tovrel/shared/terminals/terminalConnections.ts';

/** A terminal tab as a window holds it. A plain value: every change puts a new record in its place. */
export interface TerminalTab
  extends Partial<
    Pick<
      DesktopTerminal,
      'runtimeState' | 'lastExitCode' | 'remoteOs' | 'systemInfo' | 'reconnectState' | 'monitorIdentity'
    >
  > {
  id: string;
  /** Never empty, and unique in the window. */
  title: string;
  /** What the host is given to start the tab. It can hold credentials: it belongs in no log and no storage. */
  config: TabConfig;
  capabilities: TerminalConnectionCapabilities;
  /** The saved connection that the tab was opened from. */
  connectionRef?: { type: string; entryId?: string };
}

/** Whether the files of its machine are out of reach. Those of other kinds of tab need no running shell. */
export function isDisconnected({ config, runtimeState }: TerminalTab): boolean {
  return config.type === 'ssh' && runtimeState === 'exited';
}

/** The part of a configuration that every tab has; a size that is none gives way to `fallback`. */
export function outlineConfig(
  { type, id, title, cols, rows }: TabConfig,
  fallback: { cols: number; rows: number } = INITIAL_TERMINAL_SIZE,
): TabConfig {
  return { type, id, title, cols: cols > 0 ? cols : fallback.cols, rows: rows > 0 ? rows : fallback.rows };
}
