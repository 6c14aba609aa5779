import type xterm from '@xterm/headless';
import { parseShellReport } from '../shell/shellIntegrationMarkers.ts';
import { type CapturedScreen, ScreenCapture, type ScreenMark } from './ScreenCapture.ts';

/** Shells switch it on while they edit a line, and off when the line is accepted. */
export const BRACKETED_PASTE_MODE = 2004;

/** How long after its prompt a line editor on a busy machine may begin with what has been typed ahead. */
const TYPED_AHEAD_MS = 1000;

interface EditedScreen extends CapturedScreen {
  readonly isEditingLine: boolean;
  /** How long nothing has been written to it. */
  readonly quietMs: number;
  write(data: string): void;
  /** Resolves when the condition holds after some output, when the time is up or when the signal fires. */
  until(condition: () => boolean, limitMs: number, signal?: AbortSignal): Promise<void>;
  /** Calls back whenever the cursor goes on to another line, until it is disposed of. */
  onNextLine(callback: () => void): { dispose(): void };
}

/** What the output tells of the command line: who edits it, which line is a new one, and what belongs to a command. */
export class LineSigns {
  readonly #screen: EditedScreen;
  /** The number of the tab's own shell; that of none before it has reported. */
  ownShell: number | undefined = Number.NaN;
  #capture: ScreenCapture | undefined;
  #hasLineEditor = false;
  /** Whether the tab's shell announces its prompts. */
  #hasReports = false;
  /** Whether it has announced the prompt that comes next. */
  #isPromptReported = false;
  /** Whether a shell that marks its prompts has shown one, and runs nothing yet. */
  #isAtMarkedPrompt = false;
  #runningLine = '';
  #runningLineMark: ScreenMark | undefined;
  /** Lines that the user has typed and the shell has not taken yet. */
  #typedLines = 0;
  /** Waits for the screen to go on from a line that the user has sent off. */
  #sentLine: { dispose(): void } | undefined;
  /** The same once the shell has taken it: until then some draw it anew, behind a shorter prompt. */
  #takenLine: { dispose(): void } | undefined;

  /** How many line editors were followed by another one although nobody had typed: the end of a connection has cut them off. */
  cutOffs = 0;
  /** Whether somebody has typed since a line was taken: fish asks anew for each Enter on an empty one. */
  #isTyped = false;

  constructor(screen: EditedScreen) {
    this.#screen = screen;
  }

  /** Follows what reaches the emulator. */
  listen(terminal: xterm.Terminal): void {
    terminal.parser.registerCsiHandler({ prefix: '?', final: 'h' }, (modes) => {
      if (modes.includes(BRACKETED_PASTE_MODE)) this.#lineAwaited();
      return false;
    });
    terminal.parser.registerCsiHandler({ prefix: '?', final: 'l' }, (modes) => {
      if (modes.includes(BRACKETED_PASTE_MODE)) this.#lineAccepted();
      return false;
    });
    terminal.parser.registerCsiHandler({ final: 'J' }, () => {
      if (this.#takenLine) this.#capture?.lineDrawnAnew();
      else this.#capture?.screenClears();
      return false;
    });
    terminal.parser.registerCsiHandler({ final: 'K' }, () => {
      this.#capture?.lineClears();
      return false;
    });
    terminal.parser.registerEscHandler({ final: 'c' }, () => {
      this.#capture?.screenResets();
      return false;
    });
    terminal.parser.registerOscHandler(1337, (data) => {
      const { event, lines, shell } = parseShellReport(data) ?? {};
      if (shell !== this.ownShell) return true;
      if (event === 'line') this.#capture?.lineBegins(lines);
      else if (event === 'preexec') this.#commandBegins(lines);
      else if (event === 'end' || event === 'precmd') this.#promptReported(lines);
      return true;
    });
    terminal.parser.registerOscHandler(133, (mark) => {
      this.#shellMarks(mark);
      return true;
    });
  }

  /** Whether the tab's shell tells when it edits a line and when it takes it. */
  get hasLineEditor(): boolean {
    return this.#hasLineEditor;
  }

  /** The line that the tab's own shell has begun to run last, as it stood there behind the prompt. */
  get runningLine(): string {
    return this.#runningLine;
  }

  /** The number of its last row; -1 where it is no longer kept, or nobody knows it. */
  get runningLineEnd(): number {
    let line = this.#runningLineMark?.line ?? -1;
    // A narrower screen has broken it into more rows, and the mark stands on one of them.
    while (line >= 0 && this.#screen.isWrapped(line + 1)) line++;
    return line;
  }

  #commandBegins(lines: number | undefined): void {
    // The shell has taken a line without a word of its editor.
    if (this.#isPromptReported) this.#hasLineEditor = false;
    this.#isPromptReported = false;
    this.#runningLine = this.#lineAboveCursor();
    this.#runningLineMark?.dispose();
    this.#runningLineMark = this.#screen.markLine(this.#screen.cursorColumn > 0 ? 0 : -1);
    this.#capture?.outputBegins(lines);
  }

  #promptReported(lines: number | undefined): void {
    this.#hasReports = true;
    this.#isPromptReported = true;
    this.#capture?.promptReported(lines);
  }

  /** Some shells mark where a prompt begins (A), what follows a line that they run (C), and where that ends (D). */
  #shellMarks(mark: string): void {
    const [kind, exitCode] = mark.split(';');
    if (kind === 'D') this.#capture?.endIsMarked(exitCode ? Number(exitCode) : undefined);
    else if (kind !== 'A' && kind !== 'C') return;
    this.#isAtMarkedPrompt = kind === 'A';
    // The line editor of fish is left only behind the mark, and tells it then.
    if (kind === 'C' && !this.#screen.isEditingLine) this.#lineTaken();
  }

  /** Whether a shell that marks its prompts reads the next line. It leaves its editor also for a line that it refuses. */
  get isAtMarkedPrompt(): boolean {
    return this.#isAtMarkedPrompt;
  }

  #lineAwaited(): void {
    if (this.#screen.isEditingLine && !this.#isTyped) this.cutOffs++;
    const isForeign = !this.#isPromptReported;
    // What a program in the tab's shell edits says nothing of the shell. Before 4.4, bash does not tell that it runs one.
    const isOfShell = !isForeign && this.#typedLines === 0;
    if (isOfShell || !this.#hasReports) this.#hasLineEditor = true;
    // A multiplexer hands this on when it likes, or not at all.
    if (isForeign && !this.#isAtMarkedPrompt && !this.#screen.isAlternate)
      this.#capture?.foreignPromptReached();
  }

  #lineAccepted(): void {
    this.#isTyped = false;
    this.#isPromptReported = false;
    if (!this.#isAtMarkedPrompt) this.#lineTaken();
  }

  #lineTaken(): void {
    if (this.#typedLines > 0) this.#typedLines--;
    this.#capture?.lineAccepted();
    this.#takenLine ??= this.#screen.onNextLine(() => this.#leaveTakenLine());
    // Bash has left it already.
    if (this.#screen.cursorColumn === 0) this.#leaveTakenLine();
  }

  #leaveTakenLine(): void {
    this.#takenLine?.dispose();
    this.#takenLine = undefined;
  }

  /** Takes note of the user's input: the shell runs a whole line before it listens again. */
  noteInput(input: string): void {
    this.#isTyped = true;
    this.#typedLines += input.match(/[\r\n]/g)?.length ?? 0;
    if (/[\r\n\x03]/.test(input)) this.lineIsSent();
  }

  lineIsSent(): void {
    this.#sentLine ??= this.#screen.onNextLine(() => this.leaveSentLine());
  }

  leaveSentLine(): void {
    this.#sentLine?.dispose();
    this.#sentLine = undefined;
  }

  /** Whether the cursor still stands on a line that has been sent off, so that no prompt before it is a new one. */
  get isOnSentLine(): boolean {
    return this.#sentLine !== undefined;
  }

  /** The lines that were typed last stand on the command line still, and are taken away. */
  linesAreTakenBack(): void {
    this.#typedLines = 0;
  }

  /** Resolves when the shell's line editor waits for a new line, which is answered, or when it has not for a while. */
  async untilEditingLine(limitMs: number, signal: AbortSignal): Promise<boolean> {
    const endMs = performance.now() + limitMs;
    const isNewLine = () => this.#screen.isEditingLine && this.#typedLines === 0;
    const isPrompting = () => this.#screen.isEditingLine && this.#screen.cursorColumn > 0;
    const leftMs = () =>
      Math.min(endMs - performance.now(), isPrompting() ? TYPED_AHEAD_MS - this.#screen.quietMs : limitMs);
    while (!isNewLine() && !signal.aborted && leftMs() > 0) {
      const wasPrompting = isPrompting();
      await this.#screen.until(() => isNewLine() || isPrompting() !== wasPrompting, leftMs(), signal);
    }
    const isNew = isNewLine();
    // Some other program has read them.
    this.#typedLines = 0;
    return isNew;
  }

  /** The shell has ended, perhaps in the middle of a line. */
  leaveLineEditor(): void {
    this.#hasLineEditor = false;
    this.#hasReports = false;
    this.#isAtMarkedPrompt = false;
    this.#typedLines = 0;
    this.leaveSentLine();
    this.#screen.write('\x1b[?2004l');
  }

  /** Follows the output of the line that is about to be typed, in place of an earlier one's. */
  captureNextLine(onForeignPrompt?: (exitCode?: number) => void): ScreenCapture {
    this.#capture?.dispose();
    this.#capture = new ScreenCapture(this.#screen, onForeignPrompt, this.#isAtMarkedPrompt);
    return this.#capture;
  }

  #lineAboveCursor(): string {
    const last = this.#screen.cursorLine - (this.#screen.cursorColumn > 0 ? 0 : 1);
    let first = last;
    while (this.#screen.isWrapped(first)) first--;
    return this.#screen.textBetween(first, last);
  }
}
