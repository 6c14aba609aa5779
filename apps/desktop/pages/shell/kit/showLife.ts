/**
 * What shows that something is alive moves by this one timer. An endless animation would cost every key a frame, and wake
 * the machine sixty times a second.
 */
const BEAT_MS = 125;

/** Each with the beats that one of its steps lasts. */
const followers = new Map<(step: number) => void, number>();
let timer: ReturnType<typeof setTimeout> | undefined;

function awaitBeat(): void {
  clearTimeout(timer);
  if (followers.size === 0) return;
  const stepMs = BEAT_MS * Math.min(...followers.values());
  timer = setTimeout(beat, stepMs - (performance.now() % stepMs));
}

function beat(): void {
  for (const [show, beats] of followers) show(Math.round(performance.now() / (BEAT_MS * beats)));
  awaitBeat();
}

/** Calls `show` with a number that grows by one in every so many beats, and answers the function that ends it. */
export function followBeat(show: (step: number) => void, beats: number): () => void {
  followers.set(show, beats);
  awaitBeat();
  return () => {
    followers.delete(show);
    awaitBeat();
  };
}

/** For the `ref` of an element: its style sheet has the beats in `--beat`. */
export function showLife(element: HTMLElement | SVGElement | null): (() => void) | undefined {
  return element ? followBeat((step) => element.style.setProperty('--beat', `${step}`), 1) : undefined;
}
