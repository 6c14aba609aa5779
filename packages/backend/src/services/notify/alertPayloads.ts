/*
 * Renders one alert group as the body for Slack, Teams, Telegram or mail. All four builders take
 * their facts from groupFacts and their colour or emoji from presentationOf, then escape the text
 * as their format needs it. Long details are cut before they are escaped, so an entity is not
 * split.
 */
import type { AlertGroup } from '@tovrel/shared/operations/alerts.ts';
import { boldMd, escapeHtml, escapeMd } from './escapes.ts';
import type { MailMessage } from './sendSmtpMail.ts';

const SIGNATURE = 'Tovrel AlertService';
const FACT_DETAIL_CHARS = 400;
const SLACK_DETAIL_CHARS = 500;
/** Slack puts two fields side by side when they are shorter. */
const SLACK_SHORT_CHARS = 40;

/**
 * Colours keep their leading #, which the Teams payload has to strip.
 */
const PRESENTATIONS = new Map([
  ['info', { color: '#0b7285', emoji: '\u2139\ufe0f' }],
  ['warning', { color: '#b45309', emoji: '\u26a0\ufe0f' }],
  ['critical', { color: '#c92a2a', emoji: '\u{1f525}' }],
]);

/** What marks a document as a Teams card. */
export const MESSAGE_CARD = { '@type': 'MessageCard', '@context': 'https://schema.org/extensions' };

/**
 * Time must stay the last entry, because buildTelegramPayload drops the last one. Detail is left
 * out when empty, so the labels after it have no fixed position.
 */
export function groupFacts({ severity, count, lastAt, lastAlert }: AlertGroup) {
  const { source, detail, labels = {} } = lastAlert;
  return [
    { name: 'Severity', value: severity.toUpperCase() },
    { name: 'Source', value: source },
    { name: 'Count', value: `x${count}` },
    ...(detail ? [{ name: 'Detail', value: cut(detail, FACT_DETAIL_CHARS) }] : []),
    ...Object.entries(labels).map(([name, value]) => ({ name, value })),
    { name: 'Time', value: new Date(lastAt).toISOString() },
  ];
}

export function buildSlackPayload(group: AlertGroup) {
  const { color, heading } = presentationOf(group);
  const { detail } = group.lastAlert;
  // Whether a field is short is measured on the raw value: 39 ampersands count as 39, though they
  // grow to 195 characters once escaped. The timestamp goes from milliseconds to whole seconds, so
  // 1999 becomes 1.
  const attachment = {
    color,
    title: escapeHtml(heading),
    ...(detail && { text: escapeHtml(cut(detail, SLACK_DETAIL_CHARS)) }),
    fields: groupFacts(group).map(({ name, value }) => ({
      title: escapeHtml(name),
      value: escapeHtml(value),
      short: value.length < SLACK_SHORT_CHARS,
    })),
    footer: `${SIGNATURE} • fingerprint ${escapeHtml(group.fingerprint)}`,
    ts: Math.floor(group.lastAt / 1000),
  };
  return { username: 'Tovrel', attachments: [attachment] };
}

export function buildTeamsPayload(group: AlertGroup) {
  const { color, heading } = presentationOf(group);
  const section = {
    activityTitle: heading,
    activitySubtitle: `${SIGNATURE} — ${group.lastAlert.source}`,
    facts: groupFacts(group),
    markdown: true,
  };
  // The theme colour goes without its #: '#c92a2a' becomes 'c92a2a'.
  return { ...MESSAGE_CARD, themeColor: color.slice(1), summary: group.title, sections: [section] };
}

export function buildTelegramPayload(chatId: string, group: AlertGroup) {
  const factsWithoutTime = groupFacts(group).slice(0, -1);
  // The emoji stands outside the bold title, so this takes the plain title and not the heading.
  const lines = [
    `${presentationOf(group).emoji} ${boldMd(group.title)}`,
    '',
    ...factsWithoutTime.map(({ name, value }) => `${boldMd(`${name}:`)} ${escapeMd(value)}`),
    `_${SIGNATURE}_`,
  ];
  return { chat_id: chatId, parse_mode: 'Markdown', text: lines.join('\n') };
}

export function buildEmail(group: AlertGroup, from: string, to: string[]): MailMessage {
  const { color, heading } = presentationOf(group);
  const { detail } = group.lastAlert;
  const facts = groupFacts(group);
  const footer = `${SIGNATURE} • ${group.fingerprint}`;
  const factLines = facts.map(({ name, value }) => `${name}: ${value}`).join('\n');
  // The detail stands here in full, and once more among the facts, where it is cut to 400
  // characters.
  const text = [heading, ...(detail ? [detail] : []), factLines, footer].join('\n\n');
  const html = [
    '<div style="font-family:sans-serif;max-width:560px">',
    `<div style="border-left:4px solid ${color};padding:8px 12px"><b>${escapeHtml(heading)}</b></div>`,
    ...(detail ? [`<p style="white-space:pre-wrap">${escapeHtml(detail)}</p>`] : []),
    '<table>',
    ...facts.map(
      ({ name, value }) =>
        `<tr><td style="color:#666;padding-right:12px">${escapeHtml(name)}</td><td>${escapeHtml(value)}</td></tr>`,
    ),
    '</table>',
    `<p style="color:#666;font-size:12px">${escapeHtml(footer)}</p>`,
    '</div>',
  ].join('\n');
  return { from, to, subject: `[${group.severity.toUpperCase()}] ${group.title}`, text, html };
}

function presentationOf({ severity, title }: AlertGroup) {
  // A severity without an entry still gives a message, with no colour and a heading that starts
  // with a blank.
  const { color, emoji } = PRESENTATIONS.get(severity) ?? { color: '', emoji: '' };
  return { color, emoji, heading: `${emoji} ${title}` };
}

/** Half a character at the cut would make a receiver refuse the whole message. */
function cut(text: string, length: number): string {
  // A pair split by the cut leaves a lone surrogate, which toWellFormed turns into U+FFFD.
  return text.slice(0, length).toWellFormed();
}
