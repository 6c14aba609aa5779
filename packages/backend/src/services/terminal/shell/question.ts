/** How a question ends, or a notice that wants a key. */
const QUESTION = /\w\? |\?$|\by(?:es)?\/no?\b|\b(?:press|hit|type|enter) |pass(?:word|phrase)\b.*:$/i;

/** Where a pager stops, as network devices do by themselves: " --More-- ", "---- More ----", "---(more 45%)---". */
export const PAGER_STOP = /--\s?\(?more\b/i;

/** Whether a line is a question to whoever sits at the terminal, and not the prompt of a shell. */
export function asksQuestion(line: string): boolean {
  return QUESTION.test(line.trimEnd()) || PAGER_STOP.test(line);
}
