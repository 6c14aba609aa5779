const CREDENTIAL_LABEL = 'CREDENTIAL';
/** A shorter value is a word or a number more often than a secret. */
const MIN_CREDENTIAL_LENGTH = 6;

/**
 * Secrets that are recognised by their own form. Each expression reads a text of any length in linear time, since
 * results of megabytes pass here on the event loop.
 */
const TOKEN_PATTERNS: readonly { label: string; pattern: RegExp }[] = [
  { label: 'TOVREL_TOKEN', pattern: /\bkors_at_[A-Za-z0-9_-]{16,}\b/g },
  { label: 'GITHUB_PAT', pattern: /\bghp_[A-Za-z0-9]{20,}\b/g },
  { label: 'API_KEY', pattern: /\bsk-[A-Za-z0-9_-]{20,}\b/g },
  { label: 'AWS_KEY', pattern: /\bAKIA[A-Z0-9]{16}\b/g },
];

const PRIVATE_KEY_BEGIN = /-----BEGIN [A-Z ]*PRIVATE KEY-----/g;
const PRIVATE_KEY_END = /-----END [A-Z ]*PRIVATE KEY-----/g;
/** A key whose end was cut off, as by a tool that reads the first lines of a file; it may stand in a JSON text. */
const BEGUN_PRIVATE_KEY = /-----BEGIN [A-Z ]*PRIVATE KEY-----(?:(?:\\+[nr]|\s)+[A-Za-z0-9+/=]{20,})+/g;

/**
 * A credential word, ":" or "=", and a value. The quotes of JSON members are escaped once more for each JSON text
 * that the member stands in.
 */
const CREDENTIAL_ASSIGNMENT =
  /(?:password|passwd|pwd|secret|token)(?:\\*["'])?\s*[:=]\s*(?:\\*["'])?([^\s"']{6,})/gi;

/** What stands between a user's name and the host in an address. */
const ADDRESS_PASSWORD = /(:\/\/[^\s"'/:@]*:)[^\s"'/]+@/g;

export function redactionMarker(label: string): string {
  return `[REDACTED:${label}]`;
}

/** Replaces what looks like a secret by a marker that names its kind. */
export function redactText(text: unknown): string {
  let redacted = String(text ?? '');
  for (const { label, pattern } of TOKEN_PATTERNS) {
    redacted = redacted.replace(pattern, redactionMarker(label));
  }
  redacted = redacted.replace(ADDRESS_PASSWORD, `$1${redactionMarker(CREDENTIAL_LABEL)}@`);
  // Last, so that an assignment whose value is a marker already is replaced whole.
  return redactAssignments(redactPrivateKeys(redacted));
}

function redactPrivateKeys(text: string): string {
  const pieces: string[] = [];
  let position = 0;
  while (true) {
    const begin = findFrom(PRIVATE_KEY_BEGIN, text, position);
    // Without an end behind it there is none for any later beginning either.
    const end = begin && findFrom(PRIVATE_KEY_END, text, begin.index + begin[0].length);
    if (!begin || !end) break;
    pieces.push(text.slice(position, begin.index), redactionMarker('PRIVATE_KEY'));
    position = end.index + end[0].length;
  }
  return pieces.join('') + text.slice(position).replace(BEGUN_PRIVATE_KEY, redactionMarker('PRIVATE_KEY'));
}

function findFrom(pattern: RegExp, text: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(text);
}

function redactAssignments(text: string): string {
  return text.replace(CREDENTIAL_ASSIGNMENT, (match: string, value: string, index: number) => {
    // Backslashes in front of the closing quote belong to the quote.
    const quote = /["']/.test(text.charAt(index + match.length)) ? trailingBackslashes(match) : '';
    if (value.length - quote.length < MIN_CREDENTIAL_LENGTH) return match;
    return redactionMarker(CREDENTIAL_LABEL) + quote;
  });
}

function trailingBackslashes(text: string): string {
  let start = text.length;
  while (text[start - 1] === '\\') start--;
  return text.slice(start);
}
