import { logger } from '@tovrel/shared/util/logger.ts';
import { stripTerminalControlSequences } from '../../terminal/output/outputText.ts';
import { HiddenTerminal } from '../../terminal/shell/hiddenTerminal.ts';
import { DEVICE_PROMPT, PROMPT_END } from '../../terminal/shell/prompts.ts';
import { asksQuestion } from '../../terminal/shell/question.ts';
import { KORVASH_READY_MARKER, stripReadyMarker } from '../../terminal/shell/shellIntegrationMarkers.ts';
import { CLEAR_SCREEN } from '../../terminal/statusLines.ts';
import type { SshSession } from '../SshSession.ts';
import type { SshTiming } from '../sshTiming.ts';
import { ALTERNATE_SCREEN } from './peekPrompt.ts';
import { removeEcho } from './removeEcho.ts';
import {
  buildHookLine,
  buildHookScript,
  buildPlainLine,
  buildPowerShellScript,
  findProcessLack,
  HOOK_LINE_BEGINNING,
  hasHooks,
  hasNoTerminal,
  isFishLogin,
  isHookLineRefused,
  isPosixShell,
  isPowerShell,
  isScriptRequested,
  POWERSHELL_HOOK_LINE,
} from './unixHooks.ts';

const log = logger('SSH');

const MAX_ATTEMPTS = 3;

/** Some terminals lose characters when much is typed at once. */
const TYPED_SLICE_LENGTH = 256;

/** Enough for a long greeting before the ready marker; what is older has scrolled by. */
const MAX_BUFFER_LENGTH = 128 * 1024;

/** Ctrl-C and two line feeds: whatever stands on the command line is gone. */
const INTERRUPT = '\x03\n\n';

/** Ctrl-U: old versions of fish leave a line that they refuse on the command line, to be corrected. */
const CLEAR_LINE = '\x15';

const USUAL_SCREEN = '\x1b[?1049l';
/** fish only asks its terminal something there. A program stays. */
const FULL_SCREEN_MS = 100;

/** Bracketed paste, which bash, zsh and fish switch on for as long as they edit a line, and off when they take it. */
const LINE_EDITOR = '\x1b[?2004h';
const LINE_TAKEN = '\x1b[?2004l';
/** How long after its prompt a shell may switch it on. */
const LINE_EDITOR_MS = 100;

/** What asks for a value, as `Name: ` does, and unlike the prompts `user@host:`, `host: ` and `[12:00] ~/data : `. */
const LABEL = /^(?:[A-Z]|[a-z]+ )[^@~]*:$/;

const START_FILES_CUT =
  'The shell showed no prompt, so its start files were interrupted. What they would have set after that is missing.';

/**
 * Brings the shell integration into a shell that has just started, and hides all that the shell prints until the
 * integration reports that it is in place. A shell that never does is handed to the user as it is. What start files ask
 * is the user's to answer.
 */
export class ShellStart {
  readonly #session: SshSession;
  readonly #timing: SshTiming;
  readonly #terminal: HiddenTerminal;
  readonly #timers = new Set<NodeJS.Timeout>();
  /** Runs while nothing is printed. */
  #silence: NodeJS.Timeout | undefined;
  /** Runs while a question has no answer. */
  #unanswered: NodeJS.Timeout | undefined;
  #beganAtMs = performance.now();
  #isLateReported = false;
  #buffer = '';
  /** What ended in the prompt at which a line was first typed. */
  #greeting = '';
  /** What has been printed since the last line was typed, or since the start. */
  #answer = '';
  #attempts = 0;
  #hasTyped = false;
  /** Of the latest line or interrupt; answers to earlier ones do not count, since more prompts would follow them. */
  #number = 0;
  #isRefused = false;
  /** Whether the latest line has been sent the script that it reads. */
  #hasScript = false;

  constructor(session: SshSession, timing: SshTiming) {
    this.#session = session;
    this.#timing = timing;
    this.#terminal = new HiddenTerminal(
      (answer) => session.write(answer),
      () => this.#isPowerShell,
    );
  }

  begin(): void {
    this.#session.resources.defer(() => this.#stopTimers());
    // What is typed before a prompt shows may reach whatever the start files run, such as an editor in a multiplexer.
    // So the line goes out at the first prompt, or after a silence to a shell that shows none.
    this.#awaitSilence(this.#timing.firstInjectionMs);
  }

  receive(text: string): void {
    if (this.#session.initializationState !== 'initializing') {
      this.#session.receive(text);
      return;
    }
    this.#buffer = (this.#buffer + text).slice(-MAX_BUFFER_LENGTH);
    this.#answer = (this.#answer + text).slice(-MAX_BUFFER_LENGTH);
    const sign = `${KORVASH_READY_MARKER}${this.#number}`;
    const ready = this.#buffer.indexOf(sign);
    // What shows in the tab, its terminal answers.
    const isHidden = ready < 0 && !this.#session.isAsking && !this.#isFullScreen;
    if (isHidden) this.#terminal.hear(text);
    if (ready >= 0) {
      this.#finish(ready, ready + sign.length);
    } else if (this.#isFullScreen) {
      this.#awaitSilence(FULL_SCREEN_MS);
    } else if (!this.#hasTyped) {
      if (this.#session.isAsking) {
        clearTimeout(this.#unanswered);
        if (text.includes('\n')) this.#session.isAnswering = false;
        this.#session.emit(text);
      }
      if (!this.#standsAtPrompt()) this.#awaitSilence(this.#timing.firstInjectionMs);
      else if (this.#takesPaste) this.#type();
      else this.#awaitSilence(LINE_EDITOR_MS);
    } else if (!this.#isRefused && isHookLineRefused(this.#answer)) {
      this.#isRefused = true;
      this.#write(CLEAR_LINE);
      this.#type();
    } else if (!this.#hasScript && isScriptRequested(this.#answer)) {
      this.#hasScript = true;
      // The time for the start files is over; this is the shell's own.
      this.#beganAtMs = performance.now();
      const { shellNumber } = this.#session;
      this.#write(
        this.#isPowerShell ? buildPowerShellScript(this.#number, shellNumber) : buildHookScript(shellNumber),
      );
      this.#awaitSilence(this.#timing.shellInitRetryMs);
    } else if (this.#isAnsweredByDevice()) {
      this.#leaveToDevice();
    } else {
      // Nothing is interrupted while the echo of the line still comes, or a line editor has yet to read it.
      this.#awaitSilence(
        this.#promptsAgain() || (this.#standsAtPrompt() && !this.#takesPaste)
          ? this.#timing.firstInjectionMs
          : this.#timing.shellInitRetryMs,
      );
    }
  }

  /** Shows what a shell that closes before it was ready has said, such as that the account is locked. */
  showRefusal(): void {
    if (this.#session.initializationState !== 'initializing' || this.#session.isAsking) return;
    this.#session.emit(removeEcho(this.#buffer, this.#startLine().trimEnd()));
  }

  #finish(ready: number, end: number): void {
    const session = this.#session;
    const greeting = this.#buffer.slice(0, ready);
    const rest = stripReadyMarker(this.#buffer.slice(end)).trimStart();
    this.#buffer = '';
    this.#stopTimers();

    if (hasNoTerminal(greeting)) {
      this.#lackTerminal('The server gives no terminal: the shell shows neither a prompt nor what you type.');
    }
    const processLack = hasHooks(greeting) ? undefined : findProcessLack(greeting);
    if (processLack) {
      session.report(
        'failure',
        `The shell can start no programs ("${processLack}"), so nobody learns how a command ends. Reconnect the tab once it can.`,
      );
    }
    // Before any output, by which the tab learns of it: none may follow.
    session.initializationState = 'ready';
    session.remoteOs ??= 'unix';
    session.isPosixShell = isPosixShell(greeting);
    session.hasShellIntegration ??= hasHooks(greeting);
    // A prompt may have been shown behind what the start files have asked.
    session.emit(LINE_TAKEN + CLEAR_SCREEN + session.startFailures.join(''));
    session.receive(rest);
  }

  get #isFullScreen(): boolean {
    return this.#buffer.lastIndexOf(ALTERNATE_SCREEN) > this.#buffer.lastIndexOf(USUAL_SCREEN);
  }

  /** The login has started a full-screen program, in which any key may cost somebody's work. */
  #leaveAlone(): void {
    this.#stopTimers();
    this.#session.initializationState = 'ready';
    this.#session.hasShellIntegration = false;
    this.#session.receive(this.#buffer.slice(this.#buffer.lastIndexOf(ALTERNATE_SCREEN)));
    this.#buffer = '';
  }

  /**
   * Whether the prompt that the line was typed at stands below it again, and nothing has asked for the script: whatever
   * printed that prompt takes commands, but runs no programs. A line editor may have missed the line, and gets it again.
   */
  #isAnsweredByDevice(): boolean {
    const prompt = shownLine(this.#greeting);
    if (!prompt || this.#hasScript || this.#buffer.includes(LINE_EDITOR)) return false;
    const echo = this.#answer.indexOf(HOOK_LINE_BEGINNING);
    return echo >= 0 && this.#answer.includes('\n', echo) && shownLine(this.#answer) === prompt;
  }

  /** A switch or a router: it shows what it would have shown to anybody. */
  #leaveToDevice(): void {
    const session = this.#session;
    this.#stopTimers();
    session.becomeDevice();
    session.emit(CLEAR_SCREEN + session.startFailures.join(''));
    session.receive(this.#greeting);
    this.#buffer = '';
  }

  #awaitSilence(ms: number): void {
    if (this.#silence) this.#timers.delete(this.#silence);
    clearTimeout(this.#silence);
    this.#silence = this.#later(ms, () => this.#judgeSilence());
  }

  #judgeSilence(): void {
    if (this.#session.isAnswering) return;
    if (this.#isFullScreen) this.#leaveAlone();
    else if (this.#hasTyped) this.#judgeAnswer();
    else if (isQuestion(this.#buffer)) this.#ask();
    // After a whole line on a terminal the start files are at work, and may yet ask something.
    else if (this.#buffer.endsWith('\r\n') || this.#hasLeftEditor) this.#awaitPrompt();
    else this.#type();
  }

  /** The shell has the line, and does nothing with it. */
  #judgeAnswer(): void {
    if (this.#standsAtPrompt()) this.#retry();
    else if (this.#answer.includes(HOOK_LINE_BEGINNING)) this.#awaitPrompt();
    else void this.#judgeMissingEcho();
  }

  /** Any terminal shows what is typed. Without one fish would read on to the end of its input before it runs a line. */
  async #judgeMissingEcho(): Promise<void> {
    const session = this.#session;
    const answer = this.#answer;
    const isFish = session.client !== undefined && (await isFishLogin(session.client));
    if (this.#answer !== answer || session.hasEnded) return;
    if (!isFish) {
      this.#awaitPrompt();
      return;
    }
    this.#stopTimers();
    this.#lackTerminal('The server gives no terminal, and without one fish runs nothing that you type.');
    session.initializationState = 'ready';
    session.emit(CLEAR_SCREEN + session.startFailures.join(''));
  }

  #lackTerminal(message: string): void {
    this.#session.report('failure', message);
    this.#session.hasShellIntegration = false;
    this.#session.hasTerminal = false;
  }

  /** Start files may take long, on a busy host or with a home directory behind a network. */
  #awaitPrompt(): void {
    const leftMs = this.#beganAtMs + this.#timing.startFilesMs - performance.now();
    if (leftMs <= 0) {
      if (this.#attempts === 0) this.#session.report('failure', START_FILES_CUT);
      this.#retry();
      return;
    }
    if (!this.#isLateReported) this.#session.report('warning', 'Waiting for the start files of the shell...');
    this.#isLateReported = true;
    this.#awaitSilence(Math.min(leftMs, this.#timing.shellInitRetryMs));
  }

  #ask(): void {
    if (!this.#session.isAsking) this.#session.emit(this.#buffer);
    this.#session.isAsking = true;
    this.#unanswered = this.#later(this.#timing.unansweredMs, () => this.#goOnUnanswered());
  }

  #goOnUnanswered(): void {
    if (this.#session.isAnswering) return;
    this.#session.isAsking = false;
    this.#session.report('failure', START_FILES_CUT);
    this.#interruptAndType();
  }

  #retry(): void {
    this.#attempts++;
    if (this.#attempts >= MAX_ATTEMPTS) {
      this.#giveUp();
      return;
    }
    const count = `${this.#attempts}/${MAX_ATTEMPTS}`;
    this.#session.report('warning', `Initialization timeout, retrying (${count})...`);
    this.#interruptAndType();
  }

  /** The shell works, only nobody learns when its commands end. */
  #giveUp(): void {
    this.#stopTimers();
    if (this.#session.isAsking) this.#session.emit('\r\n');
    this.#session.initializationState = 'ready';
    this.#session.hasShellIntegration = false;
    this.#session.report('failure', 'Initialization failed. Entering fallback mode.');
    log.warn(`The shell of ${this.#session.config.id} has not taken the shell integration.`);
    this.#session.receive(lastLine(this.#buffer));
    // The shell has taken only a part of the line, and waits for the rest.
    if (/^> /.test(stripTerminalControlSequences(lastLine(this.#buffer)))) this.#session.write('\x03');
    this.#buffer = '';
  }

  #interruptAndType(): void {
    this.#number++;
    // The prompt that follows is not for another line.
    this.#hasTyped = true;
    this.#session.write(INTERRUPT);
    this.#later(this.#timing.interruptSettleMs, () => this.#type());
  }

  #type(): void {
    this.#session.isAsking = false;
    if (!shownLine(this.#greeting)) this.#greeting = this.#hasTyped ? lastLine(this.#buffer) : this.#buffer;
    this.#hasTyped = true;
    this.#number++;
    this.#isRefused ||= findProcessLack(this.#buffer) !== undefined;
    log.info(`Injection attempt ${this.#attempts + 1}...`);
    const line = this.#startLine();
    this.#answer = '';
    this.#hasScript = false;
    this.#write(this.#takesPaste ? `\x1b[200~${line.trimEnd()}\x1b[201~\n` : line);
    this.#awaitSilence(this.#buffer ? this.#timing.shellInitRetryMs : this.#timing.firstInjectionMs);
  }

  #write(text: string): void {
    for (let start = 0; start < text.length; start += TYPED_SLICE_LENGTH)
      this.#session.write(text.slice(start, start + TYPED_SLICE_LENGTH));
  }

  /** As the login shell of a Unix machine. */
  get #isPowerShell(): boolean {
    return isPowerShell(this.#buffer);
  }

  #startLine(): string {
    if (this.#isPowerShell) return POWERSHELL_HOOK_LINE;
    return this.#isRefused ? buildPlainLine(this.#number, this.#buffer) : buildHookLine(this.#number);
  }

  #standsAtPrompt(): boolean {
    const line = stripTerminalControlSequences(lastLine(this.#buffer));
    const isPrompt = PROMPT_END.test(line) || DEVICE_PROMPT.test(line);
    return isPrompt || (line.trim() !== '' && this.#takesPaste);
  }

  get #takesPaste(): boolean {
    return this.#buffer.lastIndexOf(LINE_EDITOR) > this.#buffer.lastIndexOf(LINE_TAKEN);
  }

  /** Whether the shell has left its line editor without a line, as where another one takes its place. */
  get #hasLeftEditor(): boolean {
    return this.#buffer.includes(LINE_TAKEN) && !this.#takesPaste && !this.#standsAtPrompt();
  }

  /**
   * Whether the shell has taken the typed line and asks for another, as when it was interrupted halfway. The prompts of an
   * interrupt may come after the line was typed, but before its echo.
   */
  #promptsAgain(): boolean {
    const taken = this.#answer.indexOf(LINE_TAKEN, this.#answer.lastIndexOf(HOOK_LINE_BEGINNING));
    return taken >= 0 && this.#answer.includes(LINE_EDITOR, taken);
  }

  #later(ms: number, task: () => void): NodeJS.Timeout {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      task();
    }, ms);
    this.#timers.add(timer);
    return timer;
  }

  #stopTimers(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
  }
}

/** The last line without colours and the blanks around it. */
function shownLine(text: string): string {
  return stripTerminalControlSequences(lastLine(text)).trim();
}

function lastLine(text: string): string {
  return text.slice(text.lastIndexOf('\n') + 1);
}

function isQuestion(output: string): boolean {
  const line = lastLine(stripTerminalControlSequences(output).trimEnd());
  return asksQuestion(line) || LABEL.test(line);
}
