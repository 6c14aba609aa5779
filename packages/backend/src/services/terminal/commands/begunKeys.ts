// What the keys of an unsent line tell of it, without a look at the screen or a question to the shell.

/** Arrow keys and the like, but not Delete. */
const MOVING_KEY = String.raw`\x1b[[O](?!3)[\d;]*[A-Z~]`;
/** Letters, and keys that take none away. */
const KEEPING_KEY = String.raw`[^\x00-\x1f\x7f]|[\0-\x02\x05-\x07\t\f\x0e\x10\x12-\x14\x16\x19\x1d]|\x1b[.bf]|${MOVING_KEY}`;
/** The first half of a key, or commands of vi that take nothing away yet. */
const UNFINISHED = String.raw`\x18|\x1b+(?![[OcdkqCDKQ])[^\x00-\x1f\x7fcdsuxCDSUX]*[cd]?`;
/** It begins with a letter at the beginning or behind a key that takes text away. */
const TYPED = String.raw`(?:^|[\x04\b\v\x15\x17\x7f]) *[^\x00-\x20\x7f](?:${KEEPING_KEY})*(?:${UNFINISHED})?$`;
/** A list that Tab or Ctrl-Space has opened behind a text, whose entry the next Enter takes. */
const COMPLETED = String.raw`[^\x00-\x1f\x7f][\0\t](?:[\0\t]|${MOVING_KEY})*$`;
const TEXT = new RegExp(`${TYPED}|${COMPLETED}`);
/** What Backspace and Ctrl-W take away at the end. */
const LAST_LETTER = /[^\x00-\x1f\x7f][\p{M}\p{Cf}]*$/u;
const LAST_WORD = /[^\x00-\x20\x7f]+ *$/;
/** What ends in Ctrl-V, or in a search behind Ctrl-R and the like. Some searches show a list, through which keys go. */
const HALF_TYPED = new RegExp(
  String.raw`\x16$|(?:\x12|\x1b[np/])(?:[^\x00-\x1f]|[\b\t\x0e\x10\x12]|${MOVING_KEY})*$`,
);
const RECALL = /^(?:\x1b[[O]A)+$/;

/** Whether keys that were typed behind an empty prompt have surely left a text there. */
export function leaveText(keys: string): boolean {
  let rest = '';
  for (const key of keys) {
    const erased = key === '\x7f' ? LAST_LETTER : key === '\x17' ? LAST_WORD : undefined;
    rest = erased?.test(rest) ? rest.replace(erased, '') : rest + key;
  }
  return TEXT.test(rest);
}

/** Whether they go back to an earlier command, if there is one, and do nothing else. */
export function recallCommand(keys: string): boolean {
  return RECALL.test(keys);
}

/** Whether a line editor would take the next key for a letter, or for the end of a search. */
export function areHalfTyped(keys: string): boolean {
  return HALF_TYPED.test(keys);
}
