import type { PagingChannel } from '@tovrel/shared/operations/oncall.ts';
import type { PagingChannelSettings } from '@tovrel/shared/settings/settings.ts';
import { buildChannels, type ChannelSources } from '../notify/ChannelSources.ts';
import { httpFetch } from '../notify/httpFetch.ts';
import { resolveAlertSecret } from '../secrets/resolveAlertSecret.ts';
import type { EscalationService } from './EscalationService.ts';
import { mailSender, type PageSender, telegramSender, webhookSender } from './pageSenders.ts';

const SEV_RANK = new Map([
  ['info', 0],
  ['warning', 1],
  ['critical', 2],
]);

/** Gives the service the paging channels that the settings name. */
export function refreshOncallChannels(oncall: EscalationService, sources: ChannelSources): void {
  try {
    const unusable: PagingChannel[] = [];
    const built = buildChannels(
      sources.getSettings()?.oncall?.pagingChannels,
      (entry) => buildChannel(entry, sources),
      (reason, { name }) => {
        sources.log(`[oncall] ${reason}`);
        // Whoever pages by it must hear why it is of no use, not that there is none: every start empties the vault.
        unusable.push({ name, send: async () => `skipped: ${reason.split(' — ').at(-1)}` });
      },
    );
    oncall.setChannels([...unusable, ...built]);
    sources.log(`[oncall] ${built.length} paging channel(s) active`);
  } catch {
    // The channels in use are better than none.
  }
}

function buildChannel(entry: PagingChannelSettings, sources: ChannelSources): PagingChannel | string {
  const sender = buildSender(entry, sources);
  if (typeof sender === 'string') return sender;
  return {
    name: entry.name,
    send: async (target, page, level) =>
      pageSeverityRank(page.severity) < pageSeverityRank(entry.minSeverity)
        ? 'skipped: below min severity'
        : sender(target, page, level),
  };
}

/** Answers the reason, as a text, for an entry that lacks what its type needs. */
function buildSender(
  { id, type, secretRef, chatId, smtp, webhookUrl }: PagingChannelSettings,
  { vault, http = httpFetch }: ChannelSources,
): PageSender | string {
  const readSecret = () => resolveAlertSecret(vault, secretRef);
  if (type === 'smtp') {
    return smtp ? mailSender(smtp, readSecret()) : `smtp channel ${id} skipped — no smtp config`;
  }
  if (type === 'telegram') {
    const botToken = readSecret();
    return botToken
      ? telegramSender(botToken, chatId, http)
      : `telegram channel ${id} skipped — bot token missing`;
  }
  const url = (type === 'webhook' && webhookUrl) || readSecret();
  return url ? webhookSender(type, url, http) : `channel ${id} skipped — url/secret unavailable`;
}

function pageSeverityRank(severity: string | undefined): number {
  return SEV_RANK.get(String(severity).toLowerCase()) ?? 0;
}
