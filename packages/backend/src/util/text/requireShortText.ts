/** Names and ids come from outside and are kept by the ten thousand, so their length bounds the memory too. */
const MAX_LENGTH = 2048;

/** The text itself; fails when it is too long to be kept as a name. `what` begins the message. */
export function requireShortText(text: string, what: string): string {
  if (text.length <= MAX_LENGTH) return text;
  throw new Error(`${what} has ${text.length} characters; at most ${MAX_LENGTH} are taken.`);
}
