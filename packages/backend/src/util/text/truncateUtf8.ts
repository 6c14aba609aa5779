/** The longest beginning of `text` that takes at most `maxBytes` in UTF-8 and ends between two characters. */
export function truncateUtf8(text: string, maxBytes: number): string {
  // No code unit takes less than one byte, so what lies behind cannot be part of the answer.
  const bytes = Buffer.from(text.slice(0, maxBytes + 1));
  if (bytes.length <= maxBytes) return text;
  let end = maxBytes;
  while (end > 0 && (bytes[end] & 0xc0) === 0x80) end--;
  return bytes.toString('utf8', 0, end);
}
