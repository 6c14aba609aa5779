/** Documents and chats put zero-width characters around a text too. */
const BLANKS = /^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu;

/** The record without the blanks around these texts: no form shows them, and addresses and keys fail over them. */
export function withoutPastedBlanks<Draft extends object>(draft: Draft, texts: readonly string[]): Draft {
  const trimmed = Object.entries(draft).flatMap(([key, value]) =>
    texts.includes(key) && typeof value === 'string' ? [[key, value.replace(BLANKS, '')]] : [],
  );
  return { ...draft, ...Object.fromEntries(trimmed) };
}
