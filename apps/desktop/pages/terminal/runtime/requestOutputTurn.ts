/** Drawing a full screen costs half a frame: with shorter turns a flood would be drawn often and hardly read. */
const SHOWN_TURN_MS = 24;
const BRIEF_TURN_MS = 2;
/** More than any screenful. */
const FLOOD_LENGTH = 32_768;
/**
 * A flood gathers for this long before each turn. The browser reads its socket only between tasks, 128 KB at a time,
 * so a page that parses and draws without a break takes in less than it could show.
 */
const GATHER_MS = 8;
/** For this long after a key the user counts as typing. */
const TYPING_MS = 1000;
/** Meanwhile other terminals rest between their turns, and so leave most frames to the place where the keys go. */
const REST_MS = 250;

let lastKeyAt = Number.NEGATIVE_INFINITY;
addEventListener(
  'keydown',
  ({ timeStamp }) => {
    lastKeyAt = timeStamp;
  },
  { capture: true },
);

/** Shares the page's one thread among the terminals that have output waiting, the socket, and the user. */
export function requestOutputTurn(
  turn: (lengthMs: number) => void,
  { isShown, hasFocus, waitingLength }: { isShown: boolean; hasFocus: boolean; waitingLength: number },
): void {
  const post = (lengthMs: number, delay: number) =>
    void scheduler.postTask(() => turn(lengthMs), {
      priority: isShown ? 'user-visible' : 'background',
      delay,
    });
  if (!hasFocus && performance.now() - lastKeyAt < TYPING_MS) post(BRIEF_TURN_MS, REST_MS);
  else if (!isShown) post(BRIEF_TURN_MS, 0);
  else post(SHOWN_TURN_MS, waitingLength > FLOOD_LENGTH ? GATHER_MS : 0);
}
