import type { CloudResource, CloudSummary } from '@tovrel/shared/observability/observability.ts';
import type { CloudProvider } from '@tovrel/shared/settings/settings.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { parseAwsInstances, parseAzureVms, parseGcpInstances } from './providerListings.ts';

const PROVIDERS = {
  aws: { label: 'AWS', fetcher: 'fetchAwsInstances', parse: parseAwsInstances },
  gcp: { label: 'GCP', fetcher: 'fetchGcpInstances', parse: parseGcpInstances },
  azure: { label: 'Azure', fetcher: 'fetchAzureVms', parse: parseAzureVms },
} as const;

const EXACT_FILTERS = ['provider', 'kind', 'state', 'region'] as const;

export interface CloudAccount {
  provider: CloudProvider;
  accountId: string;
  alias?: string;
}

/** Answers the provider's listing of the account's machines, parsed from JSON. */
interface CloudFetcher {
  (account: CloudAccount, signal?: AbortSignal): Promise<unknown>;
  /** The program of this machine that it runs for that, with its arguments. */
  commandFor?(account: CloudAccount): string[];
}

export type CloudFetchers = Record<(typeof PROVIDERS)[CloudProvider]['fetcher'], CloudFetcher>;

/** An empty member does not filter; `tagValue` counts only with `tagKey`. */
export type CloudFilter = Partial<Record<(typeof EXACT_FILTERS)[number] | 'tagKey' | 'tagValue', string>>;

export interface CloudSyncResult {
  /** Resources that were known already count too. */
  added: number;
  errors: { account: string; error: string }[];
}

const keyOf = ({ provider, accountId }: CloudAccount) => `${provider}:${accountId}`;

/** The virtual machines of the registered cloud accounts, as the syncs so far have seen them. */
export class CloudInventory {
  readonly #fetchers: Partial<CloudFetchers>;
  readonly #now: () => number;
  readonly #accounts = new Map<string, CloudAccount>();
  readonly #resources = new Map<string, CloudResource>();
  #lastSyncAt: number | null = null;

  constructor({ now = Date.now, ...fetchers }: Partial<CloudFetchers> & { now?: () => number } = {}) {
    this.#fetchers = fetchers;
    this.#now = now;
  }

  addAccount(account: CloudAccount): void {
    if (!account.accountId) throw new Error('account needs an accountId');
    this.#accounts.set(keyOf(account), account);
  }

  /** Its resources go with it. */
  removeAccount(provider: CloudProvider, accountId: string): boolean {
    const key = keyOf({ provider, accountId });
    for (const id of this.#resources.keys()) if (id.startsWith(`${key}:`)) this.#resources.delete(id);
    return this.#accounts.delete(key);
  }

  listAccounts(): CloudAccount[] {
    return [...this.#accounts.values()].sort((a, b) => a.provider.localeCompare(b.provider));
  }

  /** Leaves the inventory empty until the next sync. */
  setAccounts(accounts: readonly CloudAccount[]): void {
    this.#accounts.clear();
    this.#resources.clear();
    for (const account of accounts) if (account.accountId) this.addAccount(account);
  }

  /** What a sync runs on this machine, each program with its arguments. */
  listCommands(): string[][] {
    return this.listAccounts().flatMap((account) => {
      const fetchListing = this.#fetchers[PROVIDERS[account.provider]?.fetcher];
      return fetchListing?.commandFor ? [fetchListing.commandFor(account)] : [];
    });
  }

  /** Fetches one account after another; one that fails does not stop the rest. No resource is removed. */
  async sync(signal?: AbortSignal): Promise<CloudSyncResult> {
    const result: CloudSyncResult = { added: 0, errors: [] };
    for (const [key, account] of [...this.#accounts]) {
      try {
        const resources = await this.#fetch(account, signal);
        // A fetch can take a minute, in which the account may have been removed.
        if (!this.#accounts.has(key)) continue;
        for (const resource of resources) this.#resources.set(resource.id, resource);
        result.added += resources.length;
      } catch (error) {
        signal?.throwIfAborted();
        result.errors.push({ account: key, error: messageOf(error) });
      }
    }
    this.#lastSyncAt = this.#now();
    return result;
  }

  /** By provider, then by name. */
  query(filter: CloudFilter = {}): CloudResource[] {
    return [...this.#resources.values()]
      .filter((resource) => matches(resource, filter))
      .sort((a, b) => a.provider.localeCompare(b.provider) || a.name.localeCompare(b.name));
  }

  summary(): CloudSummary {
    const countBy = (groupOf: (resource: CloudResource) => string) => {
      const groups = Map.groupBy(this.#resources.values(), groupOf);
      return Object.fromEntries(Array.from(groups, ([group, members]) => [group, members.length]));
    };
    return {
      total: this.#resources.size,
      byProvider: countBy(({ provider }) => provider),
      byState: countBy(({ state }) => state ?? 'unknown'),
      lastSyncAt: this.#lastSyncAt,
    };
  }

  async #fetch(account: CloudAccount, signal?: AbortSignal): Promise<CloudResource[]> {
    if (!Object.hasOwn(PROVIDERS, account.provider))
      throw new Error(`unknown cloud provider ${account.provider}`);
    const { label, fetcher, parse } = PROVIDERS[account.provider];
    const fetchListing = this.#fetchers[fetcher];
    if (!fetchListing) throw new Error(`no ${label} fetcher injected`);
    return parse(await fetchListing(account, signal), account.accountId);
  }
}

function matches(resource: CloudResource, filter: CloudFilter): boolean {
  if (EXACT_FILTERS.some((member) => filter[member] && filter[member] !== resource[member])) return false;
  const { tagKey, tagValue } = filter;
  const { tags = {} } = resource;
  return !tagKey || (Object.hasOwn(tags, tagKey) && (tagValue === undefined || tags[tagKey] === tagValue));
}
