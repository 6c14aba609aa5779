import type {
  AlertChannelSettings,
  BackendSettings,
  CloudAccountSettings,
  CostSettings,
  PagingChannelSettings,
  PellamarSettings,
  SettingsPatch,
} from '@tovrel/shared/settings/settings.ts';
import { asRecord } from '@tovrel/shared/util/plainObject.ts';
import { makeAutoObservable } from 'mobx';
import { STORE_OPTIONS } from '../storeOptions.ts';
import { withSavedList } from './entryLists.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

/**
 * The writers of the blocks that a panel edits as a whole. `opened` is what the panel began with: only the difference
 * is applied, since this window is not told what another one saves. Without it the block is replaced.
 */
export class OperationsBlocks {
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
    makeAutoObservable(this, {}, STORE_OPTIONS);
  }

  saveCostSettings(saved: CostSettings, opened?: CostSettings): Promise<unknown> {
    return this.#copy.editBackend(({ cost }) => {
      const prices = withSavedList(pricesOf(cost), pricesOf(saved), opened && pricesOf(opened));
      return {
        cost: {
          modelPrices: Object.fromEntries(prices.map(({ id, ...price }) => [id, price])),
          budgets: withSavedList(cost.budgets, saved.budgets, opened?.budgets),
        },
      };
    });
  }

  saveAlertChannels(saved: AlertChannelSettings[], opened?: AlertChannelSettings[]): Promise<unknown> {
    return this.#copy.editBackend(({ alerts }) => ({
      alerts: { channels: withSavedList(alerts.channels, saved, opened) },
    }));
  }

  saveOncallChannels(saved: PagingChannelSettings[], opened?: PagingChannelSettings[]): Promise<unknown> {
    return this.#copy.editBackend(({ oncall }) => ({
      oncall: { pagingChannels: withSavedList(oncall.pagingChannels, saved, opened) },
    }));
  }

  saveCloudAccounts(saved: CloudAccountSettings[], opened?: CloudAccountSettings[]): Promise<unknown> {
    return this.#copy.editBackend(({ cloud }) => ({
      cloud: { accounts: withSavedList(cloud.accounts, saved, opened) },
    }));
  }

  /** Writes only the members that differ from what the panel began with, or without that from this window's copy. */
  savePluginSettings(
    block: keyof BackendSettings,
    values: Record<string, string | boolean>,
    opened: unknown = this.#copy.settings?.[block],
  ): Promise<void> {
    const known = asRecord(opened);
    const changed = Object.entries(values).filter(([member, value]) => value !== (known[member] ?? ''));
    return this.#copy.writeBackend({ [block]: Object.fromEntries(changed) });
  }

  /** The Zavio tool keeps the key, and no copy of the settings. Fails with what the tool has said. */
  addZavioApiKey(apiKey: string): Promise<void> {
    return korvash.settings.set({ zavio: { apiKey } } as SettingsPatch);
  }

  /** The host merges a block member by member, so a cleared field has to travel as an empty text. */
  savePellamarSettings(
    { serverUrl = '', authSecretRef = '', enabled }: PellamarSettings,
    opened?: PellamarSettings,
  ): Promise<void> {
    return this.savePluginSettings('pellamar', { serverUrl, authSecretRef, enabled }, opened);
  }
}

function pricesOf({ modelPrices }: CostSettings) {
  return Object.entries(modelPrices).map(([id, price]) => ({ id, ...price }));
}
