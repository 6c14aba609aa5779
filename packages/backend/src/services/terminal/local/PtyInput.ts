import { writeSync } from 'node:fs';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { PtyLine } from './ptyLine.ts';
import { discardTypedAhead, isSignalKey, makesSignal } from './typedAhead.ts';

const log = logger('Terminal');

/** More than the longest message of a remote client, so that whatever can be pasted finds room in an idle tab. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;

/** What a line holds for a program. Behind so much unread text it does not get to see a key that makes a signal. */
const LINE_BYTES = 4095;

/** The system tells nobody when a line takes input again. One that goes on taking it is asked at once, others less often. */
const FIRST_RETRY_MS = 1;
const LAST_RETRY_MS = 64;

/**
 * The input of one pseudo-terminal. Its line holds some kilobytes that no program has read; node-pty would wait for room
 * with the whole process, and so also for a program that waits for its output to be read. Here the rest waits in order.
 */
export class PtyInput {
  readonly #line: PtyLine;
  readonly #onRefused: () => void;
  #waiting: Buffer[] = [];
  #waitingBytes = 0;
  /** Since some input found no room, until all that waits has gone: what follows would be the rest of a lost line. */
  #isRefusing = false;
  #retry: NodeJS.Timeout | undefined;
  #retryMs = FIRST_RETRY_MS;
  /** How much the line has taken since a key last threw away what nobody had read. */
  #sentBytes = 0;
  #isInterrupting = false;

  constructor(line: PtyLine, onRefused: () => void) {
    this.#line = line;
    this.#onRefused = onRefused;
  }

  write(data: string): void {
    const input = Buffer.from(data);
    const isWaiting = this.#waiting.length > 0;
    const isInterrupt = isSignalKey(data) && (isWaiting || this.#sentBytes > LINE_BYTES);
    if (!isInterrupt && (this.#isRefusing || this.#waitingBytes + input.length > MAX_WAITING_BYTES)) {
      if (!this.#isRefusing) this.#onRefused();
      this.#isRefusing = isWaiting;
      return;
    }
    this.#waiting.push(input);
    this.#waitingBytes += input.length;
    if (!isWaiting) this.#send();
    if (isInterrupt) log.inBackground('Interrupting a program', this.#interrupt(data, input));
  }

  /** Drops what waits. */
  clear(): void {
    clearTimeout(this.#retry);
    this.#drop(this.#waiting.length);
  }

  #send(): void {
    clearTimeout(this.#retry);
    if (this.#isInterrupting) return;
    let hasTaken = false;
    while (this.#waiting[0]) {
      const input = this.#waiting[0];
      const taken = this.#offer(input);
      hasTaken ||= taken > 0;
      this.#sentBytes += taken;
      if (taken < input.length) {
        this.#waiting[0] = input.subarray(taken);
        this.#waitingBytes -= taken;
        this.#retryMs = hasTaken ? FIRST_RETRY_MS : Math.min(this.#retryMs * 2, LAST_RETRY_MS);
        this.#retry = setTimeout(() => this.#send(), this.#retryMs).unref();
        return;
      }
      this.#drop(1);
    }
  }

  /** Answers how many bytes the line has taken. */
  #offer(input: Buffer): number {
    // The number of a closed descriptor is given out again, perhaps to a file.
    if (this.#line.stream.destroyed) return input.length;
    try {
      return writeSync(this.#line.descriptor, input);
    } catch (error) {
      // Any other failure means that the shell has ended, and its exit is on the way.
      return (error as NodeJS.ErrnoException).code === 'EAGAIN' ? 0 : input.length;
    }
  }

  /**
   * A line that makes a signal of a key throws away what was typed before it, but sees the key only once a program has
   * read that. So whoever interrupts a stuck program neither waits for it nor has the rest of a paste run by the shell.
   */
  async #interrupt(key: string, input: Buffer): Promise<void> {
    if (this.#isInterrupting) return;
    this.#isInterrupting = true;
    const { stream, devicePath } = this.#line;
    try {
      if (!(await makesSignal(devicePath, key)) || stream.destroyed) return;
      this.#drop(Math.max(0, this.#waiting.indexOf(input)));
      await discardTypedAhead(devicePath);
      this.#sentBytes = 0;
    } finally {
      this.#isInterrupting = false;
      this.#send();
    }
  }

  #drop(count: number): void {
    for (const input of this.#waiting.splice(0, count)) this.#waitingBytes -= input.length;
    if (this.#waiting.length === 0) this.#isRefusing = false;
  }
}
