import type { ShellLanguage, ShellReport } from '../shell/shellIntegrationMarkers.ts';

/**
 * How long a shell may take to begin a line that it has been sent, on a busy machine or a slow connection. After that
 * the return key has chosen something from a list.
 */
const BEGIN_LIMIT_MS = 3000;

/** What the tab's own shell does, by what it reports and by the lines that it has been sent. */
export class ShellState {
  /** How many lines it has run; unknown of a shell that does not count them. */
  lines: number | undefined;
  /** Where in the tab's output it has reported its latest prompt, which follows. */
  promptOffset = 0;
  /** Whether it has reported a prompt yet. */
  hasPrompted = false;
  /** Where that is, as far as it tells with it. */
  directory: string | undefined;
  language: ShellLanguage = 'sh';
  /** Whether it answers line keys, as it says at its prompt, and has done so when it was asked. */
  hasLineKeys = true;
  /** Whether it takes commands behind a line key. */
  takesCommands = true;
  #hasAnsweredKey = false;
  #ignoresKeys = false;
  /** Whether it reads keys, as PowerShell tells. */
  readsKeys = false;
  /** Of how many lines its latest prompt is, as far as it tells. */
  promptLines = 1;
  /** Whether something stands on its line, by its last answer; unknown once somebody has typed since. */
  isLineBegun: boolean | undefined;
  /** Whether nobody has typed since it was asked that. Otherwise its answer is of an older line. */
  isAsked = false;
  /** "entered" has been sent a line, but has neither begun a command with it nor prompted anew. */
  #phase: 'unknown' | 'prompting' | 'entered' | 'running' = 'unknown';
  /** Returns and interrupts that it still has to answer, each with a new prompt. */
  #unanswered = 0;
  /** Whether the latest line is a command of the system, which it has yet to begin. */
  isCommandSent = false;
  #lineSentAtMs = 0;
  /** Whether it says when it begins a command, which bash before 4.4 cannot. */
  #announcesCommands = true;

  #isTypedAhead = false;

  /**
   * Whether lines may have been typed ahead of its prompt, the last of which may be the beginning of a longer command.
   * fish and PowerShell keep such a beginning on their line.
   */
  get mayReadAhead(): boolean {
    return this.#isTypedAhead && this.language === 'sh';
  }

  /** Whether it is still taking a command of the system, as far as it tells. */
  get isTakingCommand(): boolean {
    return this.isCommandSent && this.#announcesCommands;
  }

  get isPrompting(): boolean {
    return this.#phase === 'prompting';
  }

  /** Whether it has a line with which it has begun no command. */
  get holdsLine(): boolean {
    return this.#phase === 'entered' && !this.isRunning;
  }

  /** How long a command may still begin with that line. */
  get beginsWithinMs(): number {
    if (this.#phase !== 'entered') return 0;
    return Math.max(0, this.#lineSentAtMs + BEGIN_LIMIT_MS - performance.now());
  }

  /** Whether it runs a command, as far as it tells or does not come back from its line. */
  get isRunning(): boolean {
    const isSilent = this.#phase === 'entered' && !this.#announcesCommands;
    return this.#phase === 'running' || (isSilent && this.beginsWithinMs === 0);
  }

  awaitsKeys({ promptLines = 1 }: ShellReport): void {
    this.readsKeys = true;
    this.promptLines = promptLines;
  }

  /** Somebody has typed, and has sent off or cancelled a line at each of these characters. */
  typed(lineEnds: readonly string[]): void {
    this.isLineBegun = undefined;
    this.isAsked = false;
    if (lineEnds.length === 0) return;
    this.#isTypedAhead = (this.#phase !== 'prompting' || lineEnds.length > 1) && lineEnds.at(-1) !== '\x03';
    // What reaches a program may be left to the shell, which then answers a line key that much later.
    if (this.isRunning || this.#phase === 'unknown') return;
    this.#phase = 'entered';
    this.#lineSentAtMs = performance.now();
    // An interrupt takes the place of all that the shell has not begun.
    const interrupt = lineEnds.lastIndexOf('\x03');
    if (interrupt === lineEnds.length - 1 && this.language === 'fish') {
      // It only empties the line there, without another prompt, and drops a command that it has not begun.
      this.isCommandSent = false;
      this.#phase = 'prompting';
      return;
    }
    this.#unanswered = interrupt < 0 ? this.#unanswered + lineEnds.length : lineEnds.length - interrupt;
  }

  /** The system has typed a command on an empty line. */
  commandSent(): void {
    this.isCommandSent = true;
    this.#phase = 'entered';
    this.#unanswered = 1;
    this.#lineSentAtMs = performance.now();
  }

  commandBegins(lines: number | undefined): void {
    this.isCommandSent = false;
    this.readsKeys = false;
    this.lines = lines;
    this.#phase = 'running';
  }

  prompts(
    { language, lines, hasLineKeys = true, takesCommands, directory }: ShellReport,
    offset: number,
  ): void {
    this.promptOffset = offset;
    this.directory = directory;
    this.language = language;
    this.hasLineKeys = hasLineKeys && !this.#ignoresKeys;
    this.takesCommands = takesCommands && !this.#ignoresKeys;
    // Bash before 4.4 announces some of them.
    this.#announcesCommands &&= lines === undefined || lines === (this.lines ?? 0);
    this.lines = lines;
    this.hasPrompted = true;
    this.isCommandSent = false;
    this.readsKeys = false;
    // Without announcements nobody knows which of the lines a program has read.
    this.#unanswered = this.#announcesCommands ? Math.max(0, this.#unanswered - 1) : 0;
    this.#phase = this.#unanswered > 0 ? 'entered' : 'prompting';
  }

  /** Nothing that was typed ahead waits for the rest of a command. */
  hasReadAhead(): void {
    this.#isTypedAhead = false;
  }

  /** It has not answered a line key. One that never has gets none any more: they would be lost, and the line would stay. */
  keyIsUnanswered(): void {
    if (this.#hasAnsweredKey) return;
    this.#ignoresKeys = true;
    this.hasLineKeys = false;
    this.takesCommands = false;
  }

  /** It has answered a line key, and so has read everything before that. */
  lineIsRead({ isBegun }: ShellReport): void {
    this.#hasAnsweredKey = true;
    // Behind an empty line the command follows.
    if (this.isCommandSent ? !isBegun : !this.isAsked) return;
    this.isCommandSent = false;
    this.isLineBegun = isBegun;
    this.#unanswered = 0;
    this.#phase = 'prompting';
  }

  sessionStarted(): void {
    this.lines = undefined;
    this.hasPrompted = false;
    this.directory = undefined;
    this.language = 'sh';
    this.hasLineKeys = true;
    this.readsKeys = false;
    this.takesCommands = true;
    this.#hasAnsweredKey = false;
    this.#ignoresKeys = false;
    this.isLineBegun = undefined;
    this.#isTypedAhead = false;
    this.#phase = 'unknown';
    this.#unanswered = 0;
    this.isCommandSent = false;
    this.#announcesCommands = true;
  }
}
