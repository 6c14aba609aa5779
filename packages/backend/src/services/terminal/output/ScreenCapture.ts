import type { PaneText } from './pane.ts';

/** A line that is followed while the text around it scrolls. */
export interface ScreenMark {
  /** The line's number now, counted from the oldest kept one; -1 once it has left the scrollback. */
  readonly line: number;
  dispose(): void;
}

/** What a capture needs of the screen that it reads. */
export interface CapturedScreen {
  readonly columns: number;
  readonly cursorLine: number;
  readonly cursorColumn: number;
  readonly textBeforeCursor: string;
  readonly lineBeforeCursor: string;
  readonly isFull: boolean;
  readonly isAlternate: boolean;
  readonly losesText: boolean;
  readPane(): PaneText;
  markLine(linesBelowCursor?: number): ScreenMark | undefined;
  markLineAbove(): ScreenMark | undefined;
  isWrapped(line: number): boolean;
  textBetween(firstLine: number, lastLine: number, lastColumn?: number): string;
  endsInMark(lastLine: number): boolean;
}

export interface CapturedText {
  text: string;
  /** Whether the text still begins with the prompt and the typed line. */
  hasEcho: boolean;
  /** Whether its beginning has left the scrollback. */
  isTruncated: boolean;
}

interface OutputEnd {
  mark: ScreenMark | undefined;
  row: string;
  column: number;
}

/** How soon a line editor that is called back by its program takes a prompt away again, until the answer has come. */
const WIPED_PROMPT_MS = 100;

/** The part of the screen that one typed command fills. */
export class ScreenCapture {
  /** The line on which the command was typed. */
  readonly startLine: number;
  readonly #screen: CapturedScreen;
  /** Called when the program that has taken the line asks for another, or marks an end without naming the command. */
  readonly #onForeignPrompt: ((exitCode?: number) => void) | undefined;
  readonly #isAtMarkedPrompt: boolean;
  readonly #prompt: string;
  /** The number of the command among the lines of the shell that reports it. */
  #lineNumber: number | undefined;
  #start: ScreenMark | undefined;
  /** Stands in for the start once a program has cleared the screen, and the start with it. */
  #above: ScreenMark | undefined;
  #hasEcho = true;
  #isDrawnAnew = false;
  /** Where the screen was cleared last, as zsh does before it draws a prompt of whatever height. */
  #cleared: OutputEnd | undefined;
  /** What stands before the output in its first line: without a line editor, the prompt of a line that was typed ahead. */
  #textBefore = '';
  /** Whether the shell tells what its line editor does as zsh does, and so draws a prompt before it awaits a line. */
  #drawsPromptFirst = false;
  /** Whether the screen no longer tells where the output is. */
  #isLost: boolean;
  #isOver = false;
  /** What was typed, and on how many rows, where reports come ahead of the text that they follow. */
  #typed: { command: string; rows: number } | undefined;
  /** Runs while a prompt that follows no output may yet be taken away. */
  #wipedPrompt: NodeJS.Timeout | undefined;
  /** The last row as it was then: a prompt may be drawn over it. */
  #end: OutputEnd | undefined;
  /** Where somebody awaits a line without a report: a program in the middle of the command, or a shell after it. */
  #awaited: OutputEnd | undefined;

  /**
   * Without `onForeignPrompt` the tab's own shell takes the line, and reports where its output begins and ends. Others may
   * mark that, and an exit code is the command's only where the prompt had a mark already.
   */
  constructor(
    screen: CapturedScreen,
    onForeignPrompt?: (exitCode?: number) => void,
    isAtMarkedPrompt = false,
  ) {
    this.#screen = screen;
    this.#isAtMarkedPrompt = isAtMarkedPrompt;
    this.#onForeignPrompt = onForeignPrompt;
    this.startLine = screen.cursorLine;
    this.#prompt = screen.lineBeforeCursor;
    this.#start = screen.markLine();
    this.#isLost = screen.losesText;
  }

  /**
   * The console of Windows 10 passes each report on at once, and paints what was printed before that a little later. There
   * the output is all between the command, as it stands on the screen, and the next prompt.
   */
  awaitsPainting(command: string): void {
    const { columns, cursorColumn } = this.#screen;
    const widths = command.split('\n').map((line, index) => line.length + (index === 0 ? cursorColumn : 3));
    const rows = widths.reduce((sum, width) => sum + Math.max(1, Math.ceil(width / columns)), 0);
    this.#typed = { command, rows };
  }

  /** Where the command was typed, as far as that is known; -1 when it has left the scrollback. */
  get typedLine(): number {
    return this.#start?.line ?? -1;
  }

  /** The shell begins the line of the command, after so many others. */
  lineBegins(linesBefore = 0): void {
    if (this.#typed) return;
    this.#lineNumber = linesBefore + 1;
    this.#moveStart();
  }

  /** The shell begins to run a line. Some prompts are drawn anew, and elsewhere, once the line has been taken. */
  outputBegins(lineNumber: number | undefined): void {
    if (this.#isOver || lineNumber === undefined || lineNumber !== this.#lineNumber) return;
    this.#echoEnds();
    this.#textBefore = this.#screen.textBeforeCursor;
  }

  /** An unknown shell has taken the line; what follows it is output. Bash breaks the line before it says so, zsh after. */
  lineAccepted(): void {
    this.#awaited?.mark?.dispose();
    this.#awaited = undefined;
    // Later on it is the command itself that edits lines.
    if (this.#isOver || !this.#hasEcho || !this.#onForeignPrompt) return;
    this.#drawsPromptFirst = this.#screen.cursorColumn > 0;
    this.#echoEnds(this.#drawsPromptFirst ? 1 : 0);
  }

  #echoEnds(linesBelowCursor?: number): void {
    this.#hasEcho = false;
    this.#moveStart(linesBelowCursor);
    // The prompt at which the command was typed.
    this.#end?.mark?.dispose();
    this.#end = undefined;
  }

  #moveStart(linesBelowCursor = 0): void {
    this.#start?.dispose();
    this.#start = this.#screen.markLine(linesBelowCursor);
  }

  /** The shell has taken the line, and draws it once more from here on, perhaps behind a prompt of fewer lines. */
  lineDrawnAnew(): void {
    if (this.#isOver || !this.#onForeignPrompt) return;
    this.#moveStart();
    this.#isDrawnAnew = true;
  }

  /** The screen is about to lose the rest of its lines, or all. */
  screenClears(): void {
    if (this.#drawsPromptFirst && !this.#isOver && !this.#end) {
      this.#cleared?.mark?.dispose();
      this.#cleared = this.#endAt(this.#screen.cursorColumn);
    }
    if (this.#isOver || !this.#start || this.#start.line < 0) return;
    this.#above?.dispose();
    this.#above = this.#screen.markLineAbove();
  }

  /** The cursor's line is about to lose its text. */
  lineClears(): void {
    if (!this.#wipedPrompt || this.#screen.cursorColumn > 0) return;
    clearTimeout(this.#wipedPrompt);
    this.#wipedPrompt = undefined;
    this.#end?.mark?.dispose();
    this.#end = undefined;
  }

  screenResets(): void {
    this.#isLost = true;
  }

  /** The tab's own shell has run so many lines, and goes on with its prompt. One that it cannot read has no number. */
  promptReported(lineNumber: number | undefined): void {
    const isRefused = this.#hasEcho && this.#lineNumber !== undefined;
    if (this.#onForeignPrompt || isRefused || lineNumber === this.#lineNumber) this.endsHere();
  }

  foreignPromptReached(): void {
    if (this.#isOver || this.#hasEcho) return;
    if (this.#onForeignPrompt) {
      const hasOutput = this.#drawsPromptFirst || this.#screen.cursorLine !== this.#start?.line;
      if (this.#cleared) this.#end ??= this.#cleared;
      else this.endsHere(this.#drawsPromptFirst ? 0 : undefined);
      if (hasOutput) this.#onForeignPrompt();
      else this.#wipedPrompt = setTimeout(this.#onForeignPrompt, WIPED_PROMPT_MS);
    } else {
      this.#awaited?.mark?.dispose();
      this.#awaited = this.#endAt(this.#screen.cursorColumn);
    }
  }

  /** A shell that reports nothing else marks the end of the line that it was given last. */
  endIsMarked(exitCode: number | undefined): void {
    if (this.#isOver || !this.#onForeignPrompt) return;
    this.endsHere();
    this.#onForeignPrompt(this.#isAtMarkedPrompt ? exitCode : undefined);
  }

  /** The output has ended before the prompt in the cursor's line, or where a shell has begun to draw one. */
  endsAtPrompt(column: number, linesBelowCursor: number): void {
    const { cursorLine, cursorColumn } = this.#screen;
    const awaited = this.#awaited;
    const isDrawnSince = awaited?.mark?.line !== cursorLine || awaited.column !== cursorColumn;
    if (awaited && isDrawnSince && !this.#end) this.#end = awaited;
    else this.endsHere(column, linesBelowCursor);
  }

  /** The output ends here. */
  endsHere(column = this.#screen.cursorColumn, linesBelowCursor = 0): void {
    // A second prompt follows something that somebody else has typed.
    if (this.#isOver || (this.#end && !this.#hasEcho)) return;
    this.#end?.mark?.dispose();
    this.#end = this.#endAt(column, linesBelowCursor);
  }

  #endAt(column: number, linesBelowCursor = 0): OutputEnd {
    const line = this.#screen.cursorLine + linesBelowCursor;
    const row = this.#screen.textBetween(line, line, column);
    return { mark: this.#screen.markLine(linesBelowCursor), row, column };
  }

  /** Nothing where the output cannot be told from the rest of the screen. */
  read(): CapturedText | undefined {
    if (this.#isLost || this.#screen.losesText) return undefined;
    const first = this.#start?.line ?? this.startLine;
    const text = this.#readText(first >= 0 ? first : (this.#above?.line ?? -1) + 1);
    if (this.#typed && first >= 0)
      return { text: this.#readBelowEcho(first, text), hasEcho: false, isTruncated: false };
    const isBehindPrompt = first >= 0 && text.startsWith(this.#textBefore.trimEnd());
    return {
      text: isBehindPrompt ? text.slice(this.#textBefore.length) : text,
      hasEcho: (this.#hasEcho || this.#isDrawnAnew) && first >= 0,
      // A cleared screen loses the first line too, but nothing that anyone wants back.
      isTruncated: first < 0 && this.#screen.isFull,
    };
  }

  /** Where a long line ends below the screen, the console may paint its beginning above the row in which it was typed. */
  #readBelowEcho(firstLine: number, text: string): string {
    const { command, rows } = this.#typed!;
    const { columns } = this.#screen;
    return withoutEcho(this.#readText(Math.max(0, firstLine - rows + 1)), command, columns) ?? text;
  }

  /** What a program such as tmux paints in the cursor's pane, and the prompt there at which the command was typed. */
  readPainted(): (PaneText & { prompt: string }) | undefined {
    return this.#screen.isAlternate ? { ...this.#screen.readPane(), prompt: this.#prompt } : undefined;
  }

  #readText(firstLine: number): string {
    const screen = this.#screen;
    const lastLine = this.#end?.mark?.line ?? -1;
    if (!this.#end || lastLine < 0) return screen.textBetween(firstLine, screen.cursorLine).trimEnd();
    const above = lastLine > firstLine ? screen.textBetween(firstLine, lastLine - 1) : '';
    const lineBreak = lastLine > firstLine && !screen.isWrapped(lastLine) ? '\n' : '';
    // Before their prompts ble.sh, zsh and fish mark an output that does not end in a line break.
    const text = (above + lineBreak + this.#end.row).trimEnd().replace(/\[ble: EOF\]$/, '');
    return /[%#⏎]$/.test(text) && screen.endsInMark(lastLine - 1) ? text.slice(0, -1) : text;
  }

  dispose(): void {
    this.#isOver = true;
    clearTimeout(this.#wipedPrompt);
    this.#start?.dispose();
    this.#above?.dispose();
    this.#end?.mark?.dispose();
    this.#awaited?.mark?.dispose();
    this.#cleared?.mark?.dispose();
  }
}

/** Longer than any prompt. */
const MAX_PROMPT_LENGTH = 1000;

/**
 * What stands below a typed command; nothing when that is not there, as on a cleared screen. PowerShell's line editor puts
 * ">>" before further lines and shows keys in another way, and the screen breaks lines.
 */
function withoutEcho(text: string, command: string, columns: number): string | undefined {
  const shown = command
    .replaceAll('\n', '>>')
    .replace(/[\x00-\x1f]/g, (key) => `^${String.fromCharCode(key.charCodeAt(0) + 64)}`)
    .replace(/\s/g, '');
  const letters = Array.from(text.slice(0, MAX_PROMPT_LENGTH + 2 * command.length).matchAll(/\S/g));
  const start = letters
    .map(([letter]) => letter)
    .join('')
    .indexOf(shown);
  if (start < 0) return undefined;
  const end = text.indexOf('\n', letters[start + shown.length - 1]?.index);
  if (end < 0) return '';
  // Behind a full row the cursor has stood in the next one, which stays empty.
  const isFull = (end - text.lastIndexOf('\n', end - 1) - 1) % columns === 0;
  return text.slice(end + 1).replace(isFull ? /^\n/ : '', '');
}
