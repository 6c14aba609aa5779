/** Reads the text of a JSON file that people also edit: some editors put a byte-order mark before it. */
export function parseJsonFile(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch (error) {
    // The parser quotes the text around its complaint, which may be a password on its way into a log.
    const [complaint] = (error as Error).message.split(/, (?:\.\.\.)?"/);
    throw new SyntaxError(complaint);
  }
}
