/** The text of a message's content: of a list of parts, their texts without anything between them. */
export function extractText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (Array.isArray(content)) return content.map((part) => part?.text ?? '').join('');
  return JSON.stringify(content) ?? '';
}

/** Reads the JSON object in a model's answer, also when the model wrote something around it. */
export function parseStrictJsonObject(text: string | undefined): unknown {
  const trimmed = (text ?? '').trim();
  const start = trimmed.indexOf('{');
  const end = trimmed.lastIndexOf('}');
  if (start >= 0 && end > start) {
    try {
      return JSON.parse(trimmed.slice(start, end + 1));
    } catch {
      // The whole text may still be JSON, and if not, its failure is the one to report.
    }
  }
  return JSON.parse(trimmed);
}
