/** Drawing a full screen costs most of a frame: with shorter turns a flood would be drawn often and hardly read. */
const SHOWN_TURN_MS = 10;
const BRIEF_TURN_MS = 2;
/** For this long after a key the user counts as typing. */
const TYPING_MS = 1000;
/** Meanwhile other terminals rest between their turns, and so leave most frames to the place where the keys go. */
const REST_MS = 100;

let lastKeyAt = Number.NEGATIVE_INFINITY;
addEventListener(
  'keydown',
  ({ timeStamp }) => {
    lastKeyAt = timeStamp;
  },
  { capture: true },
);

/** Shares the page's one thread among the terminals that have output waiting, and the user. */
export function requestOutputTurn(
  turn: (lengthMs: number) => void,
  { isShown, hasFocus }: { isShown: boolean; hasFocus: boolean },
): void {
  const yieldsToKeys = !hasFocus && performance.now() - lastKeyAt < TYPING_MS;
  void scheduler.postTask(() => turn(isShown && !yieldsToKeys ? SHOWN_TURN_MS : BRIEF_TURN_MS), {
    priority: isShown ? 'user-visible' : 'background',
    delay: yieldsToKeys ? REST_MS : 0,
  });
}
