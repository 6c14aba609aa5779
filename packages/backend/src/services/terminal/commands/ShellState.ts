/** The exit code of what Ctrl-C has ended. */
export const INTERRUPTED = 130;

/**
 * How long a shell may take to begin a line that it has been sent, on a busy machine or a slow connection. After that
 * the return key has chosen something from a list.
 */
const BEGIN_LIMIT_MS = 3000;

/** What the tab's own shell does, by what it reports and by the lines and interrupts that it has been sent. */
export class ShellState {
  /** Whether the shell has reported the end of anything yet. */
  hasPrompted = false;
  /** Whether the shell may keep the last interrupt for its next line, since no effect of it has been seen. */
  mayHoldInterrupt = false;
  /**
   * "entered" has been sent a line, but has begun no command with it. "interrupted" runs a command that has been sent
   * an interrupt, which may come too late for it.
   */
  #phase: 'unknown' | 'prompting' | 'entered' | 'running' | 'interrupted' = 'unknown';
  /** Returns and interrupts that the shell still has to answer, each with a new prompt. */
  #unanswered = 0;
  #announcesCommands = false;
  #lineSentAtMs = 0;

  /** Whether the shell that reports its commands is the one who reads the next line. */
  get isPrompting(): boolean {
    return this.#phase === 'prompting';
  }

  /** Whether the shell has a line with which it has begun no command. */
  get holdsLine(): boolean {
    return this.#phase === 'entered';
  }

  /** Whether it has one although it announces what it runs. */
  get isHeldUp(): boolean {
    return this.holdsLine && this.#announcesCommands;
  }

  /** How long a command may still begin with the line that the shell has been sent. */
  get beginsWithinMs(): number {
    if (this.isSettled || (this.mayHoldInterrupt && !this.isRunning)) return 0;
    return Math.max(0, this.#lineSentAtMs + BEGIN_LIMIT_MS - performance.now());
  }

  /** Whether it runs a command that it has announced. */
  get isRunning(): boolean {
    return this.#phase === 'running' || this.#phase === 'interrupted';
  }

  /** Whether every return and interrupt has had its effect; one that is under way would hit the next command. */
  get isSettled(): boolean {
    // A program that runs is what came of one line, and the shell reads the others after it.
    const underWay = this.#phase === 'running' ? 1 : 0;
    return this.#unanswered <= underWay || !this.hasPrompted;
  }

  /** What the shell has not answered by now has been taken by a program, or got lost. */
  settle(): void {
    this.#unanswered = 0;
    if (this.#phase === 'interrupted') this.#phase = 'running';
  }

  /** Whether the shell announces its commands, by its latest one; a start file may have ended that, so it is asked once. */
  expectsAnnouncement(): boolean {
    const announces = this.#announcesCommands;
    this.#announcesCommands = false;
    return announces;
  }

  /** So many lines have been sent off or cancelled at once. */
  linesEnded(count: number, withInterrupt: boolean): void {
    this.mayHoldInterrupt = withInterrupt;
    // The program reads it.
    if (this.#phase === 'running' && !withInterrupt) return;
    this.#lineSentAtMs = performance.now();
    if (this.#phase === 'running') {
      this.#phase = 'interrupted';
      this.#unanswered = count;
      return;
    }
    this.#unanswered += count;
    if (this.#phase === 'prompting') this.#phase = 'entered';
  }

  commandBegins(): void {
    this.#announcesCommands = true;
    this.#phase = 'running';
  }

  prompts(exitCode: number | undefined): void {
    // The first prompt comes by itself, and what was typed before it is still to be read.
    if (this.hasPrompted && this.#unanswered > 0) this.#unanswered--;
    this.hasPrompted = true;
    if (exitCode === INTERRUPTED) this.mayHoldInterrupt = false;
    // The command has ended by itself, and left its interrupt to the shell.
    else if (this.#phase === 'interrupted') this.#unanswered++;
    this.#phase = 'prompting';
  }

  sessionStarted(): void {
    this.hasPrompted = false;
    this.mayHoldInterrupt = false;
    this.#phase = 'unknown';
    this.#unanswered = 0;
    this.#announcesCommands = false;
  }
}
