/** A line that is followed while the text around it scrolls. */
export interface ScreenMark {
  /** The line's number now, counted from the oldest kept one; -1 once it has left the scrollback. */
  readonly line: number;
  dispose(): void;
}

/** What a capture needs of the screen that it reads. */
export interface CapturedScreen {
  readonly cursorLine: number;
  readonly cursorColumn: number;
  readonly isFull: boolean;
  readonly isAlternate: boolean;
  markLine(linesBelowCursor?: number): ScreenMark | undefined;
  markLineAbove(): ScreenMark | undefined;
  textBetween(firstLine: number, lastLine: number, lastColumn?: number): string;
  endsInverse(lastLine: number): boolean;
}

export interface CapturedText {
  text: string;
  /** Whether the text still begins with the prompt and the typed line. */
  hasEcho: boolean;
  /** Whether its beginning has left the scrollback. */
  isTruncated: boolean;
}

export interface CaptureOptions {
  /** Whether the shell asks for several lines one by one, so that its first acceptance says little. */
  isGroup: boolean;
  /** Whether the next command that the tab's shell announces is this one. */
  isTakenNext: boolean;
  /** Called when the program that has taken the line asks for another without having reported an end. */
  onForeignPrompt?: () => void;
}

/** The part of the screen that one typed command fills. */
export class ScreenCapture {
  /** The line on which the command was typed. */
  readonly startLine: number;
  readonly isGroup: boolean;
  readonly isTakenNext: boolean;
  readonly #onForeignPrompt: (() => void) | undefined;
  readonly #screen: CapturedScreen;
  #start: ScreenMark | undefined;
  /** Stands in for the start once a program has cleared the screen, and the start with it. */
  #above: ScreenMark | undefined;
  #hasEcho = true;
  #hasOutput = false;
  /** Whether the shell tells what its line editor does as zsh does, and so draws a prompt before it awaits a line. */
  #drawsPromptFirst = false;
  /** Whether the screen no longer tells where the output is. */
  #isLost: boolean;
  #isOver = false;
  #end: { mark: ScreenMark | undefined; column: number } | undefined;

  constructor(screen: CapturedScreen, { isGroup, isTakenNext, onForeignPrompt }: CaptureOptions) {
    this.#screen = screen;
    this.isGroup = isGroup;
    this.isTakenNext = isTakenNext;
    this.#onForeignPrompt = onForeignPrompt;
    this.startLine = screen.cursorLine;
    this.#start = screen.markLine();
    this.#isLost = screen.isAlternate;
  }

  /** The shell has taken the line; what follows it is output. Bash breaks the line before it says so, zsh after. */
  lineAccepted(): void {
    // Later on it is the command itself that edits lines.
    if (this.#isOver || !this.#hasEcho || this.isGroup) return;
    this.#start?.dispose();
    this.#drawsPromptFirst = this.#screen.cursorColumn > 0;
    this.#start = this.#screen.markLine(this.#drawsPromptFirst ? 1 : 0);
    this.#echoEnded();
  }

  /** The output begins here. Some prompts are drawn anew, and elsewhere, once the line has been taken. */
  outputBegins(): void {
    if (this.#isOver || (this.#hasEcho && !this.isTakenNext) || this.#hasOutput) return;
    this.#echoEnded();
    this.#hasOutput = true;
    this.#start?.dispose();
    this.#start = this.#screen.markLine();
  }

  #echoEnded(): void {
    if (!this.#hasEcho) return;
    this.#hasEcho = false;
    // The prompt at which the command was typed.
    this.#end?.mark?.dispose();
    this.#end = undefined;
  }

  /** The screen is about to lose the rest of its lines, or all. */
  screenClears(): void {
    if (this.#isOver || !this.#start || this.#start.line < 0) return;
    this.#above?.dispose();
    this.#above = this.#screen.markLineAbove();
  }

  screenResets(): void {
    this.#isLost = true;
  }

  /** The output ends here; the shell goes on with its prompt. */
  promptReached(column = this.#screen.cursorColumn, linesBelowCursor = 0): void {
    // A second prompt follows something that somebody else has typed.
    if (this.#isOver || (this.#end && !this.#hasEcho)) return;
    this.#end?.mark?.dispose();
    this.#end = { mark: this.#screen.markLine(linesBelowCursor), column };
  }

  foreignPromptReached(): void {
    // The tab's own shell has announced the command, and will report its end.
    if (this.#isOver || this.#hasEcho || this.#hasOutput || !this.#onForeignPrompt) return;
    this.promptReached(this.#drawsPromptFirst ? 0 : undefined);
    this.#onForeignPrompt();
  }

  /** Nothing where the output cannot be told from the rest of the screen. */
  read(): CapturedText | undefined {
    if (this.#isLost || this.#screen.isAlternate) return undefined;
    const first = this.#start?.line ?? this.startLine;
    return {
      text: this.#readText(first >= 0 ? first : (this.#above?.line ?? -1) + 1),
      hasEcho: this.#hasEcho && first >= 0,
      // A cleared screen loses the first line too, but nothing that anyone wants back.
      isTruncated: first < 0 && this.#screen.isFull,
    };
  }

  #readText(firstLine: number): string {
    const lastLine = this.#end?.mark?.line ?? -1;
    if (lastLine < 0) return this.#screen.textBetween(firstLine, this.#screen.cursorLine).trimEnd();
    const text = this.#screen.textBetween(firstLine, lastLine, this.#end?.column).trimEnd();
    // Before its prompt zsh marks an output that does not end in a line break.
    return /[%#]$/.test(text) && this.#screen.endsInverse(lastLine - 1) ? text.slice(0, -1) : text;
  }

  dispose(): void {
    this.#isOver = true;
    this.#start?.dispose();
    this.#above?.dispose();
    this.#end?.mark?.dispose();
  }
}
