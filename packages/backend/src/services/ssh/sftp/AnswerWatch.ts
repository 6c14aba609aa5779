import type { SFTPWrapper } from 'ssh2';

export const NO_ANSWER = 'The server did not answer';

/** On a slow line the answer may stand behind megabytes of a transfer. */
const SILENCE_LIMIT_MS = 60_000;

/** The first time it may have been the channel that hung; then it is the path. */
const CHANNELS_PER_PATH = 2;

interface Question {
  path: string | undefined;
  fail(error: Error): void;
}

/** The questions over which a server still hangs. Each holds one of the few sessions that it allows a connection. */
export type HungQuestions = Set<Question>;

const watches = new WeakMap<SFTPWrapper, AnswerWatch>();

/** Sends a request. Where its channel is watched, it fails when the server falls silent. */
export function untilAnswered<T>(sftp: SFTPWrapper, send: () => Promise<T>, path?: string): Promise<T> {
  return watches.get(sftp)?.ask(send, path) ?? send();
}

/**
 * Waits for the answers on a channel, but not for ever. A server that hangs over a path, as on a dead network mount,
 * answers nothing that comes after it either, so the channel is given up, and closed once the server is back.
 */
export class AnswerWatch {
  readonly #channel: SFTPWrapper;
  readonly #hung: HungQuestions;
  readonly #onSilence: () => void;
  readonly #waiting = new Set<Question>();
  #timer: NodeJS.Timeout | undefined;
  #isGivenUp = false;

  static start(channel: SFTPWrapper, hung: HungQuestions, onSilence: () => void): void {
    watches.set(channel, new AnswerWatch(channel, hung, onSilence));
  }

  private constructor(channel: SFTPWrapper, hung: HungQuestions, onSilence: () => void) {
    this.#channel = channel;
    this.#hung = hung;
    this.#onSilence = onSilence;
  }

  ask<T>(send: () => Promise<T>, path: string | undefined): Promise<T> {
    if (this.#isGivenUp) return Promise.reject(new Error(NO_ANSWER));
    if (path !== undefined && this.#isHung(path)) {
      return Promise.reject(new Error(`${NO_ANSWER} before, and still hangs over ${path}`));
    }
    const { promise, resolve, reject } = Promise.withResolvers<T>();
    const question = { path, fail: reject };
    this.#waiting.add(question);
    this.#timer ??= setTimeout(() => this.#giveUp(), SILENCE_LIMIT_MS);
    const answer = send();
    answer.then(resolve, reject);
    const noteAnswer = () => this.#noteAnswer(question);
    answer.then(noteAnswer, noteAnswer);
    return promise;
  }

  #isHung(path: string): boolean {
    const hung = [...this.#hung].filter((question) => question.path && isWithin(path, question.path));
    return hung.length >= CHANNELS_PER_PATH;
  }

  #noteAnswer(question: Question): void {
    this.#waiting.delete(question);
    if (this.#hung.delete(question)) this.#channel.end();
    if (this.#isGivenUp) return;
    if (this.#waiting.size > 0) {
      this.#timer?.refresh();
    } else {
      clearTimeout(this.#timer);
      this.#timer = undefined;
    }
  }

  #giveUp(): void {
    this.#isGivenUp = true;
    // A server answers in order, so it hangs over the first.
    const [first] = this.#waiting;
    if (first) this.#hung.add(first);
    this.#onSilence();
    for (const { fail } of this.#waiting) fail(new Error(NO_ANSWER));
  }
}

function isWithin(path: string, directory: string): boolean {
  return path === directory || path.startsWith(`${directory}/`);
}
