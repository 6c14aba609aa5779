/** In bytes, without the line break. Many servers refuse a message with a longer line; others cut it. */
const MAX_LINE_BYTES = 998;
/** Short enough in any script. They end before a blank, else before a tag or an entity, where there is one. */
const LINE_PIECES = /.{1,240}(?= |$)|.{1,240}(?=[<&])|.{1,240}/gsu;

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
    ...[`From: ${from}`, `To: ${to.join(', ')}`, `Subject: ${subject}`].map(header),
    'MIME-Version: 1.0',
    `Content-Type: multipart/alternative; boundary="${boundary}"`,
    '',
    ...part('text/plain', text),
    ...part('text/html', html),
    `--${boundary}--`,
  ]
    .flatMap((lines) => lines.split(/\r\n|\r|\n/))
    .flatMap(breakLine)
    .map((line) => (line.startsWith('.') ? `.${line}` : line))
    .join('\r\n');
}

/** A line that begins with a blank continues the header before it. */
function header(line: string): string {
  return breakLine(withoutLineBreaks(line)).join('\n ');
}

function breakLine(line: string): string[] {
  if (Buffer.byteLength(line) <= MAX_LINE_BYTES) return [line];
  return line.match(LINE_PIECES)!.map((piece) => piece.replace(/^ /, ''));
}

/** So that no value can start a header or a command of its own. */
function withoutLineBreaks(value: string): string {
  return value.replace(/[\r\n]/g, ' ');
}
