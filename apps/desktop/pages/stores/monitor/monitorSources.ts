import type { TabConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { LOCAL_MACHINE } from '@tovrel/shared/terminals/terminals.ts';
import { trimmedText } from '@tovrel/shared/util/looseJson.ts';
import { distinctIds } from '../distinctIds.ts';
import type { TerminalTab } from '../terminals/TerminalTab.ts';

/** Tabs of one machine share a key, and are switched on and off together. */
export function resolveMonitorSourceKey(tab: TerminalTab): string {
  return (
    tab.monitorIdentity || deriveMonitorIdentityFromConfig(tab.config) || tab.connectionRef?.entryId || tab.id
  );
}

/** "local" is the key under which earlier versions stored this machine. */
export function normalizeMonitorEnabledSources(sources: readonly unknown[]): string[] {
  return distinctIds(sources.map((key) => (trimmedText(key) === 'local' ? LOCAL_MACHINE : key)));
}

/** Stands in until the host has named the machine. */
function deriveMonitorIdentityFromConfig(config: TabConfig): string | null {
  if (config.type === 'local') return LOCAL_MACHINE;
  if (config.type !== 'ssh' || !('host' in config)) return null;
  const host = trimmedText(config.host).toLowerCase();
  const port = config.port >= 1 ? Math.trunc(config.port) : 22;
  return host ? `ssh://${trimmedText(config.username).toLowerCase()}@${host}:${port}` : null;
}
