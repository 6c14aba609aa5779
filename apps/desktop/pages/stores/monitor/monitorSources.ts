import type { TabConfig } from '@tovrel/shared/connectionConfigs.ts';
import type { TerminalTab } from '../terminals/TerminalTab.ts';
import { distinctIds, trimmedText } from '../texts.ts';

const LOCAL_MONITOR_SOURCE_KEY = 'local://default';

/** Tabs of one machine share a key, and are switched on and off together. */
export function resolveMonitorSourceKey(tab: TerminalTab): string {
  return (
    tab.monitorIdentity || deriveMonitorIdentityFromConfig(tab.config) || tab.connectionRef?.entryId || tab.id
  );
}

/** "local" is the key under which earlier versions stored this machine. */
export function normalizeMonitorEnabledSources(sources: readonly unknown[]): string[] {
  return distinctIds(sources.map((key) => (trimmedText(key) === 'local' ? LOCAL_MONITOR_SOURCE_KEY : key)));
}

/** Stands in until the host has named the machine. */
function deriveMonitorIdentityFromConfig(config: TabConfig): string | null {
  if (config.type === 'local') return LOCAL_MONITOR_SOURCE_KEY;
  if (config.type !== 'ssh' || !('host' in config)) return null;
  const host = trimmedText(config.host).toLowerCase();
  const port = config.port >= 1 ? Math.trunc(config.port) : 22;
  return host ? `ssh://${trimmedText(config.username).toLowerCase()}@${host}:${port}` : null;
}
