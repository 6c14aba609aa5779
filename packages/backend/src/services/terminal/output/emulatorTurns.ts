/** How long the emulators of all tabs together may work before input, output and timers get their turn. */
const TURN_MS = 4;

/** Something that shows its waiting output piece by piece. */
export interface WaitingScreen {
  /** Shows the next piece; the screen takes part again when more waits. */
  showNext(): void;
}

const waiting = new Set<WaitingScreen>();
let isScheduled = false;

/**
 * Lets a screen take part in the next turn. All screens of the process share each turn, one short piece after the
 * other, so that neither a flood in one tab nor many busy tabs hold up the rest.
 */
export function takeTurns(screen: WaitingScreen): void {
  waiting.add(screen);
  if (isScheduled) return;
  isScheduled = true;
  setImmediate(runTurn);
}

function runTurn(): void {
  const end = performance.now() + TURN_MS;
  try {
    // A screen that takes part again stands behind all others and is reached in the same loop.
    for (const screen of waiting) {
      waiting.delete(screen);
      screen.showNext();
      if (performance.now() >= end) break;
    }
  } finally {
    // Output on which one emulator fails must not stop the others.
    isScheduled = waiting.size > 0;
    if (isScheduled) setImmediate(runTurn);
  }
}
