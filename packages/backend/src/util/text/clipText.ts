import { singleLine } from './singleLine.ts';

/** The part of the kept characters that comes from the beginning; the end tells how it went. */
const HEAD_SHARE = 0.64;

/** Cuts the middle out of a text that is too long; the answer has exactly `maxChars` characters then. */
export function clipTextMiddle(text: string, maxChars: number): string {
  return clip(text, maxChars, (excess) => `\n...[truncated ${excess} chars]...\n`);
}

/** The text on one line, cut in its middle when that is too long. */
export function compactSingleLine(text: string, maxChars: number): string {
  const line = singleLine(text);
  return clip(line, maxChars, (excess) => ` ...[truncated ${excess} chars]... `);
}

function clip(text: string, maxChars: number, createMarker: (excess: number) => string): string {
  if (maxChars <= 0) return '';
  if (text.length <= maxChars) return text;
  const marker = createMarker(text.length - maxChars);
  const room = maxChars - marker.length;
  if (room <= 0) return text.slice(0, maxChars);
  const headLength = Math.ceil(HEAD_SHARE * room);
  return text.slice(0, headLength) + marker + text.slice(text.length - (room - headLength));
}
