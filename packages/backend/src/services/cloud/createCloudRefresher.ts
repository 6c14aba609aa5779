import type { CloudAccountSettings } from '@tovrel/shared/settings/settings.ts';
import { whenChanged } from '../../util/whenChanged.ts';
import type { CloudInventory } from './CloudInventory.ts';

/**
 * Answers the function that registers the enabled accounts of the settings. It runs at every settings write,
 * and registering empties the inventory, so it does nothing while the accounts are as they were.
 */
export function createCloudRefresher(
  inventory: CloudInventory,
  readAccounts: () => readonly CloudAccountSettings[],
  log: (line: string) => void,
): () => void {
  const register = whenChanged((saved: readonly CloudAccountSettings[]) => {
    const accounts = saved
      .filter(({ enabled }) => enabled)
      .map(({ provider, accountId, name }) => ({ provider, accountId, ...(name && { alias: name }) }));
    inventory.setAccounts(accounts);
    log(`[cloud] ${accounts.length} account(s) registered`);
  });
  return () => register(readAccounts());
}
