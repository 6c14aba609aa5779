/*
 * Rebuilds the list of active alert channels from the settings. Each enabled entry becomes a
 * channel or a logged reason for skipping it, with its secret resolved from the vault at that
 * moment, so a changed secret takes effect only at the next refresh.
 */
import type { AlertChannel } from '@tovrel/shared/operations/alerts.ts';
import type { AlertChannelSettings } from '@tovrel/shared/settings/settings.ts';
import { resolveAlertSecret } from '../secrets/resolveAlertSecret.ts';
import { slackChannel, smtpChannel, teamsChannel, telegramChannel } from './alertChannels.ts';
import { buildChannels, type ChannelSources } from './ChannelSources.ts';
import { httpFetch } from './httpFetch.ts';
import { sendSmtpMail, smtpServerOf } from './sendSmtpMail.ts';

const WEBHOOK_CHANNELS = { slack: slackChannel, teams: teamsChannel };

/** Replaces the contents of `channels`, the very list that the alert service reads, by what the settings name. */
export function refreshAlertChannels(channels: AlertChannel[], sources: ChannelSources): void {
  try {
    const built = buildChannels(
      sources.getSettings()?.alerts?.channels,
      (entry) => buildChannel(entry, sources),
      (reason) => sources.log(`[alerts] ${reason}`),
    );
    // Runs only after everything is built, so an error before this point leaves the old channels
    // untouched. Settings without a channel list are no error: they empty it.
    channels.splice(0, channels.length, ...built);
    sources.log(`[alerts] ${built.length} channel(s) active`);
  } catch {
    // The channels in use are better than none.
  }
}

function buildChannel(
  { id, name, type, minSeverity, secretRef, chatId, smtp }: AlertChannelSettings,
  { vault, http = httpFetch }: ChannelSources,
): AlertChannel | string {
  if (type === 'smtp') {
    if (!smtp) return `smtp channel ${id} skipped — no smtp config`;
    // A missing secret is no reason to skip a mail channel, unlike the others.
    const server = smtpServerOf(smtp, resolveAlertSecret(vault, secretRef));
    return smtpChannel({ from: smtp.from, to: smtp.to, name, minSeverity }, (mail) =>
      sendSmtpMail(server, mail),
    );
  }
  const secret = resolveAlertSecret(vault, secretRef);
  if (type === 'telegram') {
    if (!secret || !chatId) return `telegram channel ${id} skipped — bot token or chatId missing`;
    return telegramChannel({ botToken: secret, chatId, minSeverity }, http);
  }
  if (!secret) {
    return `channel ${id} skipped — secret "${secretRef ?? ''}" unavailable (vault locked or missing)`;
  }
  // Only slack and teams get this far, and for them the secret is the webhook address itself.
  return WEBHOOK_CHANNELS[type]({ webhookUrl: secret, minSeverity }, http);
}
