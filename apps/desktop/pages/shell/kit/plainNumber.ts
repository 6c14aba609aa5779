const GROUPED_THOUSANDS = /^[1-9]\d{0,2}(,\d{3})+(?!\d)/;

/**
 * A number as typed, written as `Number` reads it. Many keypads type the decimal point as a comma, and input methods
 * full-width digits.
 */
export function plainNumber(typed: string): string {
  const text = typed.normalize('NFKC').trim();
  return GROUPED_THOUSANDS.test(text) ? text.replaceAll(',', '') : text.replace(',', '.');
}
