/** All but tab and line breaks. They are keys, not text: one of them could end a paste and run what follows. */
const CONTROL_CHARACTERS = /[^\P{Cc}\t\r\n]/gu;

/** Makes text safe to paste, whoever has written it. */
export function stripControlCharacters(text: string): string {
  return text.replace(CONTROL_CHARACTERS, '');
}
