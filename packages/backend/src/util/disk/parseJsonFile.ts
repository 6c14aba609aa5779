/** Reads the text of a JSON file that people also edit: some editors put a byte-order mark before it. */
export function parseJsonFile(text: string): unknown {
  return JSON.parse(text.replace(/^\uFEFF/, ''));
}
