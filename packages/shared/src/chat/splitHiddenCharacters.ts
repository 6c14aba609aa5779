/**
 * Controls, marks that turn the writing direction, and whatever else is drawn as nothing or as a plain blank; also empty
 * lines, once they are enough to push what stands around them out of sight.
 */
const HIDDEN = /((?![\n\t ])[\p{Cc}\p{Cf}\p{Z}\p{Default_Ignorable_Code_Point}]|\n(?:[\t ]*\n){4,})/u;

/** The text in pieces, with everything that a reader would not see replaced by its code, such as "U+202E". */
export function splitHiddenCharacters(text: string): { text: string; isCode: boolean }[] {
  return text.split(HIDDEN).map((piece, index) => {
    if (index % 2 === 0) return { text: piece, isCode: false };
    const code = `U+${piece.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')}`;
    const lineEnds = piece.split('\n').length - 1;
    return { text: lineEnds > 1 ? `${code} × ${lineEnds}` : code, isCode: true };
  });
}
