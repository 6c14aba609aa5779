export interface MailMessage {
  /** A bare address, or a name with the address in angle brackets; so is each of `to`. */
  from: string;
  to: string[];
  subject: string;
  text: string;
  html: string;
}

export function envelopeAddress(entry: string): string {
  const start = entry.lastIndexOf('<');
  const end = entry.lastIndexOf('>');
  return withoutLineBreaks(start >= 0 && end > start ? entry.slice(start + 1, end) : entry).trim();
}

/** The message as it follows the DATA command, without the lone full stop that ends it. */
export function mailData({ from, to, subject, text, html }: MailMessage): string {
  const boundary = `----tovrel-${Date.now().toString(36)}`;
  const part = (type: string, body: string) => [
    `--${boundary}`,
    `Content-Type: ${type}; charset=utf-8`,
    '',
    body,
  ];
  return [
    ...[`From: ${from}`, `To: ${to.join(', ')}`, `Subject: ${subject}`].map(withoutLineBreaks),
    'MIME-Version: 1.0',
    `Content-Type: multipart/alternative; boundary="${boundary}"`,
    '',
    ...part('text/plain', text),
    ...part('text/html', html),
    `--${boundary}--`,
  ]
    .flatMap((lines) => lines.split(/\r\n|\r|\n/))
    .map((line) => (line.startsWith('.') ? `.${line}` : line))
    .join('\r\n');
}

/** So that no value can start a header or a command of its own. */
function withoutLineBreaks(value: string): string {
  return value.replace(/[\r\n]/g, ' ');
}
