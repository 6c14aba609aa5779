/*
 * Wraps each way of delivering an alert group in the same AlertChannel shape, so that a caller
 * needs only send. The chat channels build their payload and hand it to postJson, which throws on
 * a refusal, so a resolved send means that the receiver answered with success. Mail goes through
 * the sendMail function passed in. Nothing is sent until send is called.
 */
import type { AlertChannel } from '@tovrel/shared/operations/alerts.ts';
import type { AlertSeverity } from '@tovrel/shared/settings/settings.ts';
import { buildEmail, buildSlackPayload, buildTeamsPayload, buildTelegramPayload } from './alertPayloads.ts';
import { type HttpFetch, postJson } from './httpFetch.ts';
import type { MailMessage } from './sendSmtpMail.ts';

interface ChannelOptions {
  minSeverity?: AlertSeverity;
}

export function telegramUrl(botToken: string): string {
  return `https://api.telegram.org/bot${botToken}/sendMessage`;
}

export function slackChannel(
  { webhookUrl, minSeverity, username }: ChannelOptions & { webhookUrl: string; username?: string },
  http: HttpFetch,
): AlertChannel {
  return {
    name: 'slack',
    minSeverity,
    async send(group) {
      // The spread comes last so that a username given here replaces the one from
      // buildSlackPayload; an empty one leaves that in place.
      const payload = { ...buildSlackPayload(group), ...(username && { username }) };
      return `slack ${await postJson(http, webhookUrl, payload, 'slack webhook')}`;
    },
  };
}

export function teamsChannel(
  { webhookUrl, minSeverity }: ChannelOptions & { webhookUrl: string },
  http: HttpFetch,
): AlertChannel {
  return {
    name: 'teams',
    minSeverity,
    send: async (group) =>
      `teams ${await postJson(http, webhookUrl, buildTeamsPayload(group), 'teams webhook')}`,
  };
}

export function telegramChannel(
  { botToken, chatId, minSeverity }: ChannelOptions & { botToken: string; chatId: string },
  http: HttpFetch,
): AlertChannel {
  return {
    name: 'telegram',
    minSeverity,
    async send(group) {
      const payload = buildTelegramPayload(chatId, group);
      return `telegram ${await postJson(http, telegramUrl(botToken), payload, 'telegram')}`;
    },
  };
}

export function smtpChannel(
  { from, to, name = 'email', minSeverity }: ChannelOptions & { from: string; to: string[]; name?: string },
  sendMail: (message: MailMessage) => Promise<string>,
): AlertChannel {
  // The answer of sendMail is passed on unchanged, without the prefix that the other channels put
  // before the status.
  return { name, minSeverity, send: async (group) => sendMail(buildEmail(group, from, to)) };
}
