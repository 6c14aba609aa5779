import { hash } from 'node:crypto';

/** Directories of accounts lock one after three wrong passwords or more, whichever machines they were given to. */
const MAX_REFUSALS = 2;
/**
 * How long a password rests after its first refusal in a row, its second, and so on. Machines that start refuse everybody
 * for some seconds; those who count refusals forget them after half an hour or less.
 */
const PAUSES_MS = [5000, 15_000, 60_000, 600_000];
const LONGEST_PAUSE_MS = 1_800_000;
/**
 * For how long others wait for an answer, and go by it when it is a good one. A refusal often comes after two seconds or
 * three, and tabs that log in together do so within a few seconds.
 */
const ANSWER_MS = 5000;

const NEVER = Number.NEGATIVE_INFINITY;

/** How a machine takes a password; times are by `performance.now()`. */
interface Answers {
  isAsked: boolean;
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
  /** By account and password, and then by machine. */
  readonly #answers = new Map<string, Map<string, Answers>>();
  #news = Promise.withResolvers<void>();

  /** Whether the machine should be offered the password now; nothing while that hangs on answers that are still to come. */
  mayAsk(login: PasswordLogin): boolean | undefined {
    const [own, all] = this.#answersTo(login);
    // It was never the password there. Another machine may have it.
    if (own.refusals > 0 && own.acceptedAtMs === NEVER) return false;
    return mayAskAnother([own], 1) && mayAskAnother([...all.values()], MAX_REFUSALS);
  }

  /** Waits until the machine should be offered the password; answers false when it should not. */
  async take(login: PasswordLogin): Promise<boolean> {
    while (true) {
      const mayAsk = this.mayAsk(login);
      if (mayAsk) {
        this.#answersTo(login)[0].isAsked = true;
        setTimeout(() => this.tell(login), ANSWER_MS).unref();
      }
      if (mayAsk !== undefined) return mayAsk;
      await this.#news.promise;
    }
  }

  /** Notes what the machine has answered; nothing when nobody waits for its answer any more. */
  tell(login: PasswordLogin, isAccepted?: boolean): void {
    const [own] = this.#answersTo(login);
    own.isAsked = false;
    if (isAccepted) {
      own.acceptedAtMs = performance.now();
      own.refusals = 0;
    } else if (isAccepted === false) {
      own.refusedAtMs = performance.now();
      if (own.refusals++ === 0) own.refusesSinceMs = own.refusedAtMs;
    }
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }

  #answersTo([username, password, machine]: PasswordLogin): [own: Answers, all: Map<string, Answers>] {
    const key = hash('sha256', JSON.stringify([username, password]));
    const all = this.#answers.get(key) ?? new Map<string, Answers>();
    this.#answers.set(key, all);
    const own = all.get(machine) ?? {
      isAsked: false,
      acceptedAtMs: NEVER,
      refusedAtMs: NEVER,
      refusals: 0,
      refusesSinceMs: NEVER,
    };
    all.set(machine, own);
    return [own, all];
  }
}

/**
 * Whether another machine should be asked: at once when one has just accepted the password, else until `most` are asked or
 * have refused it, and then one at a time, with pauses.
 */
function mayAskAnother(machines: Answers[], most: number): boolean | undefined {
  const accepting = machines.filter(({ refusals }) => refusals === 0);
  const acceptedAtMs = Math.max(...accepting.map((machine) => machine.acceptedAtMs));
  if (isWithin(ANSWER_MS, acceptedAtMs)) return true;
  const asked = machines.filter(({ isAsked }) => isAsked).length;
  // One that has refused it beside or before that has another password by now, however often it is asked.
  const refusing = machines.filter(({ refusesSinceMs }) => refusesSinceMs > acceptedAtMs + ANSWER_MS);
  if (asked + refusing.length < most) return true;
  if (asked > 0) return undefined;
  const refusals = refusing.reduce((sum, machine) => sum + machine.refusals, 0);
  // One that no machine has accepted yet has probably expired, and many an account is locked after a third refusal.
  const isKnown = machines.some((machine) => machine.acceptedAtMs !== NEVER);
  const pauseMs = (isKnown ? PAUSES_MS[refusals - 1] : undefined) ?? LONGEST_PAUSE_MS;
  return !isWithin(pauseMs, Math.max(...refusing.map(({ refusedAtMs }) => refusedAtMs)));
}

function isWithin(limitMs: number, atMs: number): boolean {
  return performance.now() - atMs < limitMs;
}
