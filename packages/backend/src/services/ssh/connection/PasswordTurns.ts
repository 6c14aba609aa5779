import { hash } from 'node:crypto';

/** Many a machine, and many a directory of accounts, locks an account at its third wrong password in a row, */
const MAX_REFUSALS = 2;
/** unless so much time has passed since the one before. */
const MEMORY_MS = 900_000;
/** Machines that start refuse everybody for a while. */
const PAUSE_MS = 20_000;
/** How long a machine is left alone that has refused it not at all, once or twice in a row. The others come first. */
const OWN_PAUSES_MS = [0, 40_000, MEMORY_MS];
const LONGEST_PAUSE_MS = 3_600_000;
/**
 * For how long others wait for an answer, and go by it when it is a good one. A refusal often comes after two seconds or
 * three, on some machines after seven.
 */
const ANSWER_MS = 10_000;

const NEVER = Number.NEGATIVE_INFINITY;

/** How a password is answered, by one machine or by all of them; times are by `performance.now()`. */
interface Answers {
  /** How many have yet to answer. */
  asked: number;
  /** Gives up on that. */
  timer?: NodeJS.Timeout;
  acceptedAtMs: number;
  refusedAtMs: number;
  /** In a row, */
  refusals: number;
  /** which began then. */
  refusesSinceMs: number;
}

/** An account, its password, and the machine that is to be offered them. */
export type PasswordLogin = readonly [username: string, password: string, machine: string];

/**
 * Many tabs log in at once when the system starts and when a line comes back. They would offer a password that has expired
 * often enough to lock its account, so they take turns until a machine has accepted it.
 */
export class PasswordTurns {
  /** By account and password, and by these and a machine. */
  readonly #answers = new Map<string, Answers>();
  #news = Promise.withResolvers<void>();

  /** Whether the machine should be offered the password now; nothing while that hangs on answers that are still to come. */
  mayAsk(login: PasswordLogin): boolean | undefined {
    const [own, all] = this.#answersTo(login);
    // It was never the password there. Another machine may have it.
    if (own.refusals > 0 && own.acceptedAtMs === NEVER) return false;
    if (isWithin(OWN_PAUSES_MS[own.refusals] ?? LONGEST_PAUSE_MS, own.refusedAtMs)) return false;
    if (isWithin(ANSWER_MS, own.acceptedAtMs)) return true;
    if (own.asked > 0) return undefined;
    if (isWithin(ANSWER_MS, all.acceptedAtMs)) return true;
    // When the system starts, nobody knows yet for which machines it is.
    const most = all.acceptedAtMs === NEVER ? MAX_REFUSALS : 1;
    if (all.asked + all.refusals < most) return true;
    if (all.asked > 0) return undefined;
    return all.refusals < MAX_REFUSALS && !isWithin(PAUSE_MS, all.refusedAtMs);
  }

  /** Waits until the machine should be offered the password; answers false when it should not. */
  async take(login: PasswordLogin): Promise<boolean> {
    while (true) {
      const mayAsk = this.mayAsk(login);
      if (mayAsk) {
        const [own, all] = this.#answersTo(login);
        all.asked += 1 - own.asked;
        own.asked = 1;
        clearTimeout(own.timer);
        own.timer = setTimeout(() => this.tell(login), ANSWER_MS).unref();
      }
      if (mayAsk !== undefined) return mayAsk;
      await this.#news.promise;
    }
  }

  /** Notes what the machine has answered; nothing when nobody waits for its answer any more. */
  tell(login: PasswordLogin, isAccepted?: boolean): void {
    const [own, all] = this.#answersTo(login);
    all.asked -= own.asked;
    own.asked = 0;
    if (isAccepted) for (const answers of [own, all]) accept(answers);
    if (isAccepted === false) {
      refuse(own);
      // One that has refused it beside or before another's acceptance has another password by now, however often it is asked.
      if (own.refusesSinceMs > all.acceptedAtMs + ANSWER_MS) refuse(all);
    }
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }

  #answersTo([username, password, machine]: PasswordLogin): [own: Answers, all: Answers] {
    const account = hash('sha256', JSON.stringify([username, password]));
    const [own, all] = [`${account} ${machine}`, account].map((key) => {
      const answers = this.#answers.get(key) ?? {
        asked: 0,
        acceptedAtMs: NEVER,
        refusedAtMs: NEVER,
        refusals: 0,
        refusesSinceMs: NEVER,
      };
      this.#answers.set(key, answers);
      return answers;
    });
    if (!isWithin(MEMORY_MS, all!.refusedAtMs)) all!.refusals = 0;
    return [own!, all!];
  }
}

function accept(answers: Answers): void {
  answers.acceptedAtMs = performance.now();
  answers.refusals = 0;
}

function refuse(answers: Answers): void {
  answers.refusedAtMs = performance.now();
  if (answers.refusals++ === 0) answers.refusesSinceMs = answers.refusedAtMs;
}

function isWithin(limitMs: number, atMs: number): boolean {
  return performance.now() - atMs < limitMs;
}
