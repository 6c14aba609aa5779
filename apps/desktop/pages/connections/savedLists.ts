import { readAutomationBlock } from '@tovrel/shared/automation/readAutomationBlock.ts';
import type { AutomationBlock, SavedConnections } from '@tovrel/shared/settings/settings.ts';
import type { AppStore } from '../stores/AppStore.ts';

const NO_CONNECTIONS: SavedConnections = { ssh: [], winrm: [], serial: [], proxies: [], tunnels: [] };

export function connectionsOf(store: AppStore): SavedConnections {
  return store.settings?.connections ?? NO_CONNECTIONS;
}

/** Forms ask at every keystroke. The block is never changed in place, and a frozen one is checked only once. */
export function catalogueOf(store: AppStore): AutomationBlock {
  return readAutomationBlock(Object.freeze(store.settings?.automation));
}
