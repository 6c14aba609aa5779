import { asKeys, closeLastLine, type TypedCommand, trimLineEnds } from './typedCommand.ts';

/** It waits for the end of a here-document, which it does not know, unless that stands in `eval`. */
const HERE_DOCUMENT = /<</;
/** It takes tabs out of a paste. */
const KEYS = /[\x00-\x09\x0b-\x1f\x7f]/g;

export function typeForFish(command: string, takesPaste: boolean): TypedCommand {
  const lines = closeLastLine(trimLineEnds(command));
  const needsQuotes = HERE_DOCUMENT.test(lines) || lines.search(KEYS) >= 0;
  return asKeys(needsQuotes ? `eval ${quoteFishWord(lines)}` : lines, takesPaste);
}

/** Escapes of keys stand outside of quotes there. */
function quoteFishWord(text: string): string {
  const escapeKey = (key: string) => `'\\x${key.charCodeAt(0).toString(16).padStart(2, '0')}'`;
  return `'${text.replace(/[\\']/g, '\\$&').replace(KEYS, escapeKey)}'`;
}
