import { clipTextMiddle } from '../../../util/text/clipText.ts';

/** The newest tool results are never pruned, so a larger one could get every later request of the chat refused. */
const TOOL_RESULT_MAX_CHARS = 32_768;

/** As much of an answer of any size as the model may read. */
export function clipToolAnswer(text: string): string {
  // Half a character at a cut would make the whole request invalid for some providers.
  return clipTextMiddle(text, TOOL_RESULT_MAX_CHARS).toWellFormed();
}

/** One line an item, or `none`. */
export function linesOr<Item>(items: readonly Item[], none: string, line: (item: Item) => string): string {
  return items.length > 0 ? items.map(line).join('\n') : none;
}
