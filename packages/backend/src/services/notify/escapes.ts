/** For text between tags, and for Slack, which gives the same three characters a meaning. */
export function escapeHtml(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

/** For plain text in Telegram's parse mode "Markdown". */
export function escapeMd(text: string): string {
  return text.replace(/[_*`[]/g, '\\$&');
}

/** Nothing can be escaped inside Telegram's bold, so it is closed and opened again around each asterisk. */
export function boldMd(text: string): string {
  return `*${text.replaceAll('*', '*\\**')}*`;
}
