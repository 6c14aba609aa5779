/*
 * Builds the functions that deliver a page to chat, webhook or mail receivers. Each factory takes
 * the address and credentials once and returns a sender that gets target, page and level per call,
 * makes its text with buildPageText and hands it to an HTTP or mail helper. The senders catch
 * nothing, so whatever a helper throws reaches the caller as a rejected promise.
 */
import type { PagingChannel } from '@tovrel/shared/operations/oncall.ts';
import type { SmtpSettings } from '@tovrel/shared/settings/settings.ts';
import { telegramUrl } from '../notify/alertChannels.ts';
import { MESSAGE_CARD } from '../notify/alertPayloads.ts';
import { boldMd, escapeHtml, escapeMd } from '../notify/escapes.ts';
import { type HttpFetch, postJson } from '../notify/httpFetch.ts';
import { sendSmtpMail, smtpServerOf } from '../notify/sendSmtpMail.ts';
import { buildPageText, severityLabel } from './buildPageText.ts';

export type PageSender = PagingChannel['send'];

export function webhookSender(type: 'slack' | 'teams' | 'webhook', url: string, http: HttpFetch): PageSender {
  return async (target, page, level) => {
    const text = buildPageText(target, page, level);
    const { id, incidentId, title, severity } = page;
    // The webhook body carries the zero-based level while the text counts from 1, so the first
    // level gives level 0 beside "*Level:* 1".
    const payload = {
      slack: { text: escapeHtml(text) },
      teams: { ...MESSAGE_CARD, summary: title, text },
      webhook: {
        kind: 'tovrel.page',
        target: target.id,
        level,
        page: { id, incidentId, title, severity },
        text,
      },
    }[type];
    return `${type} ${await postJson(http, url, payload, `${type} page`)}`;
  };
}

export function telegramSender(
  botToken: string,
  defaultChatId: string | undefined,
  http: HttpFetch,
): PageSender {
  return async (target, page, level) => {
    // The target's own id wins, and an empty id falls back to the channel's chat too, because of
    // ||.
    const chatId = target.id || defaultChatId;
    if (!chatId) throw new Error('telegram page: no chat id (target.id or channel chatId)');
    const text = buildPageText(target, page, level, { bold: boldMd, plain: escapeMd });
    const payload = { chat_id: chatId, text, parse_mode: 'Markdown' };
    return `telegram ${await postJson(http, telegramUrl(botToken), payload, 'telegram page')}`;
  };
}

export function mailSender(smtp: SmtpSettings, password: string | undefined): PageSender {
  return async (target, page, level) => {
    // Asterisks would show literally in a mail, so they go, also those inside a title.
    const text = buildPageText(target, page, level).replaceAll('*', '');
    return sendSmtpMail(smtpServerOf(smtp, password), {
      from: smtp.from,
      to: target.id ? [target.id, ...smtp.to] : smtp.to,
      subject: `[PAGE/${severityLabel(page)}] ${page.title}`,
      text,
      html: `<pre>${escapeHtml(text)}</pre>`,
    });
  };
}
