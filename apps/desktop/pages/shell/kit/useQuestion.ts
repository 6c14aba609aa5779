import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { type KeyboardEvent, type SyntheticEvent, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

/**
 * How long a question stands before it can be answered. One that comes up by itself finds the user busy with something
 * else; one that they have asked for with a click has to outlast a double one.
 */
const WAITS_MS = { unasked: 1000, asked: 500 };

/** Less than the gap between two buttons. A font that comes late moves them by 2 px, and nobody means another one then. */
const STILL_PX = 4;

/** Of the question's height or width, so that a single px of movement is told. */
const OBSERVED_STEPS = Array.from({ length: 101 }, (_, step) => step / 100);

/** They press the control in focus, or answer the question as a whole. */
const ANSWERING_KEYS = ['Enter', ' '];

const uncoverings = new Listeners();

/** To be called when what lies over the page goes: the press that ended it may have a second one behind it. */
export function holdUncoveredQuestions(): void {
  uncoverings.notify();
}

/**
 * The one rule for every question: it takes no answer before it has stood in its place for a moment, neither by click nor
 * by key. What is pressed earlier was meant for what stood there before, or for what the user was typing into. Tab moves and
 * Escape cancels at once, which allows nothing. `text` is what is asked: another text is another question.
 */
export function useQuestion(kind: keyof typeof WAITS_MS, text: string) {
  const [isReady, setReady] = useState(false);
  const [wait] = useState(() => new QuestionWait(WAITS_MS[kind], setReady));
  useLayoutEffect(() => wait.begin(), [wait, text]);
  return {
    /** Until then the buttons are `deaf`. */
    isReady,
    /** The reference of the answering buttons, or of one of them. */
    place: wait.follow,
    /** Captures the clicks on them. */
    refuseEarlyClick: wait.refuseEarlyClick,
    /** Captures the keys of a question that has the focus, of which those that answer it wait. */
    refuseEarlyKey: wait.refuseEarlyKey,
  };
}

class QuestionWait {
  readonly #lengthMs: number;
  readonly #tell: (isReady: boolean) => void;
  /** When the browser has drawn it where it stands, by the clock of the input events. */
  #standsSinceMs = Number.POSITIVE_INFINITY;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #element: HTMLElement | null = null;
  #box = new DOMRect();
  #isInSight = false;
  #observer: IntersectionObserver | undefined;

  constructor(lengthMs: number, tell: (isReady: boolean) => void) {
    this.#lengthMs = lengthMs;
    this.#tell = tell;
  }

  readonly follow = (element: HTMLElement | null) => {
    if (!element) return;
    this.#element = element;
    this.begin();
    const forget = uncoverings.add(this.begin);
    return () => {
      forget();
      this.#observer?.disconnect();
      clearTimeout(this.#timer);
      this.#element = null;
    };
  };

  readonly refuseEarlyClick = (event: SyntheticEvent): void => {
    if (this.#hears(event)) return;
    event.preventDefault();
    event.stopPropagation();
  };

  readonly refuseEarlyKey = (event: KeyboardEvent<HTMLElement>): void => {
    const { key, target, currentTarget: card } = event;
    const isAnswer = ANSWERING_KEYS.includes(key);
    const isEarly = isAnswer && !this.#hears(event);
    if (isEarly) event.preventDefault();
    // Who types at a question has not seen it come, and goes on typing: none of their keys may meet a button.
    const isTyped = isAnswer ? isEarly && target === card : key.length === 1;
    if (!isTyped) return;
    card.focus();
    this.begin();
  };

  readonly begin = (): void => {
    if (!this.#element) return;
    this.#standsSince(Number.POSITIVE_INFINITY);
    this.#isInSight = false;
    this.#observe();
  };

  #standsSince(timeMs: number): void {
    this.#standsSinceMs = timeMs;
    this.#tell(false);
    clearTimeout(this.#timer);
    if (timeMs === Number.POSITIVE_INFINITY) return;
    this.#timer = setTimeout(() => this.#tell(true), timeMs + this.#lengthMs - performance.now());
  }

  /** Whether the question had stood long enough when the user pressed. A busy page hears of both late, and in any order. */
  #hears({ timeStamp }: SyntheticEvent): boolean {
    this.#check(this.#observer?.takeRecords() ?? []);
    // The browser tells of a movement only after it has drawn it.
    if (this.#hasMoved()) this.begin();
    const isHeard = timeStamp - this.#standsSinceMs >= this.#lengthMs;
    // The buttons may be deaf still, and the press is about to reach them.
    if (isHeard) flushSync(() => this.#tell(true));
    return isHeard;
  }

  #hasMoved(): boolean {
    const { left, top } = this.#element!.getBoundingClientRect();
    return Math.abs(left - this.#box.left) > STILL_PX || Math.abs(top - this.#box.top) > STILL_PX;
  }

  /** The observed frame fits the element as it stands, so whatever moves it takes a part of it out of the frame. */
  #observe(): void {
    const box = this.#element!.getBoundingClientRect();
    const gaps = [box.top, innerWidth - box.right, innerHeight - box.bottom, box.left];
    const frame = gaps.map((gap) => `${this.#isInSight ? -Math.floor(gap) : 0}px`).join(' ');
    this.#box = box;
    this.#observer?.disconnect();
    this.#observer = new IntersectionObserver(this.#check, { rootMargin: frame, threshold: OBSERVED_STEPS });
    this.#observer.observe(this.#element!);
  }

  readonly #check = (entries: IntersectionObserverEntry[]): void => {
    const latest = entries.at(-1);
    if (!latest) return;
    if (this.#hasMoved()) {
      this.begin();
      return;
    }
    const { isIntersecting, time } = latest;
    const isNew = isIntersecting !== this.#isInSight;
    if (isNew || this.#standsSinceMs === Number.POSITIVE_INFINITY) this.#standsSince(time);
    if (!isNew) return;
    this.#isInSight = isIntersecting;
    this.#observe();
  };
}
