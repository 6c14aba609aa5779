/** How a question ends, which wants a word or a key: "[y/N]", "Proceed with reload? [confirm]", "login:", "read>" of fish. */
const QUESTION =
  /\w\? |\?$|\?\s?[[(]|\by(?:es)?\/no?\b|^read>$|(?:\bpass(?:word|phrase)\b.*|\blogin|\buser ?name):$/i;

/** A notice that wants a key. */
const KEY_NOTICE = /\b(?:press|hit|type|enter) /i;

/**
 * Where a pager stops, as network devices do by themselves: " --More-- ", "---(more 45%)---", "lines 1-23", "(END)",
 * "More: <space>", "-- [Q quit|D dump|down]", "Press any key to continue (Q to quit)", "SPACE n Next Page".
 */
const PAGER_STOP = /--\s?\(?more\b|^more: <|^lines \d+-\d+|^\(END\)$|\[Q quit\||\(Q to quit\)|\bNext Page\b/i;

/** Whether a line waits for whoever sits at the terminal, and so is not the prompt of a shell. */
export function asksQuestion(line: string): boolean {
  return KEY_NOTICE.test(line) || waitsForAnswer(line);
}

/** The same where a program may yet go on by itself behind words such as "checking the type of ". */
export function waitsForAnswer(line: string): boolean {
  return QUESTION.test(line.trimEnd()) || PAGER_STOP.test(line);
}
