import { hash } from 'node:crypto';

/** A directory of accounts locks one after three wrong passwords or more, whichever machines they were given to. */
const MAX_REFUSALS = 2;
/** For how long an answer holds for the other tabs. Those that log in together do so within a few seconds. */
const ANSWER_MS = 10_000;
/** A machine that takes longer to answer holds up nobody else. A refusal often comes after two seconds or three. */
const MAX_WAIT_MS = 10_000;

interface Refusals {
  count: number;
  latestAtMs: number;
}

/** What became of one account's password. */
class PasswordFate {
  /** Machines that have not answered yet. */
  readonly asked = new Set<string>();
  readonly accepted = new Map<string, number>();
  readonly refused = new Map<string, Refusals>();
  /** Machines that have refused it since another one accepted it. */
  readonly doubts = new Set<string>();
  change = Promise.withResolvers<void>();

  /** Whether that machine should be asked; nothing while that hangs on answers that are still to come. */
  mayAsk(machine: string): boolean | undefined {
    if (isRecent(this.accepted.get(machine))) return true;
    if (this.asked.has(machine)) return undefined;
    const refusals = this.refused.get(machine);
    if (refusals && (refusals.count >= MAX_REFUSALS || isRecent(refusals.latestAtMs))) return false;
    if ([...this.accepted.values()].some(isRecent)) return true;
    if (this.asked.size + this.doubts.size < MAX_REFUSALS) return true;
    return this.asked.size > 0 ? undefined : false;
  }

  settle(machine: string, isAccepted?: boolean): void {
    this.asked.delete(machine);
    if (isAccepted) {
      this.accepted.set(machine, performance.now());
      this.refused.delete(machine);
      this.doubts.clear();
    } else if (isAccepted === false) {
      const count = (this.refused.get(machine)?.count ?? 0) + 1;
      this.refused.set(machine, { count, latestAtMs: performance.now() });
      this.accepted.delete(machine);
      this.doubts.add(machine);
    }
    this.change.resolve();
    this.change = Promise.withResolvers();
  }
}

function isRecent(atMs = Number.NEGATIVE_INFINITY): boolean {
  return performance.now() - atMs < ANSWER_MS;
}

/** An account, its password, and the machine that is to be offered them. */
export type PasswordLogin = readonly [username: string, password: string, machine: string];

/** Tells what a machine has answered; nothing when it has not. */
export type TellAnswer = (isAccepted?: boolean) => void;

/**
 * Many tabs log in at once when the system starts and when a line comes back. They would offer a password that has expired
 * often enough to lock its account, so they take turns until a machine has accepted it.
 */
export class PasswordTurns {
  readonly #fates = new Map<string, PasswordFate>();

  /** Waits until the machine should be offered the password; answers nothing when it should not. */
  async take(login: PasswordLogin): Promise<TellAnswer | undefined> {
    const fate = this.#fateOf(login);
    while (true) {
      const mayAsk = fate.mayAsk(login[2]);
      if (mayAsk) return this.ask(login);
      if (mayAsk === false) return undefined;
      await fate.change.promise;
    }
  }

  /** For somebody who has asked for the login and waits for no others. */
  ask(login: PasswordLogin): TellAnswer {
    const fate = this.#fateOf(login);
    const [, , machine] = login;
    fate.asked.add(machine);
    const timer = setTimeout(() => fate.settle(machine), MAX_WAIT_MS).unref();
    let isSettled = false;
    return (isAccepted) => {
      if (isSettled) return;
      isSettled = true;
      clearTimeout(timer);
      fate.settle(machine, isAccepted);
    };
  }

  /** Whether the machine may be expected to accept the password; nothing where nobody has answered. */
  isAccepted(login: PasswordLogin): boolean | undefined {
    const { accepted, doubts, refused } = this.#fateOf(login);
    if (doubts.size > 0 || refused.has(login[2])) return false;
    return accepted.size > 0 || undefined;
  }

  #fateOf([username, password]: PasswordLogin): PasswordFate {
    const key = hash('sha256', JSON.stringify([username, password]));
    const fate = this.#fates.get(key) ?? new PasswordFate();
    this.#fates.set(key, fate);
    return fate;
  }
}
