import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { SecretsVault } from '../secrets/SecretsVault.ts';
import type { HttpFetch } from './httpFetch.ts';

/** What alert and paging channels are built from. */
export interface ChannelSources {
  getSettings(): Partial<Pick<BackendSettings, 'alerts' | 'oncall'>> | undefined;
  vault: SecretsVault;
  log(line: string): void;
  http?: HttpFetch;
}

/** Builds the enabled entries; `build` answers the reason, as a text, for one that it has to skip. */
export function buildChannels<Entry extends { enabled: boolean }, Channel extends object>(
  entries: readonly Entry[] | undefined,
  build: (entry: Entry) => Channel | string,
  onSkipped: (reason: string, entry: Entry) => void,
): Channel[] {
  const channels: Channel[] = [];
  for (const entry of entries ?? []) {
    if (!entry.enabled) continue;
    const built = build(entry);
    if (typeof built === 'string') onSkipped(built, entry);
    else channels.push(built);
  }
  return channels;
}
