/** Controls, marks that turn the writing direction, and whatever else is drawn as nothing or as a plain blank. */
const HIDDEN_CHARACTER = /((?![\n\t ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}])/u;

/** The text in pieces, with each character that a reader would not see replaced by its code, such as "U+202E". */
export function splitHiddenCharacters(text: string): { text: string; isCode: boolean }[] {
  return text.split(HIDDEN_CHARACTER).map((piece, index) => {
    if (index % 2 === 0) return { text: piece, isCode: false };
    return { text: `U+${piece.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`, isCode: true };
  });
}
