import { logger } from '@tovrel/shared/util/logger.ts';
import { stripTerminalControlSequences } from '../../terminal/output/outputText.ts';
import { KORVASH_READY_MARKER, stripReadyMarker } from '../../terminal/shell/shellIntegrationMarkers.ts';
import { CLEAR_SCREEN } from '../../terminal/statusLines.ts';
import type { SshSession } from '../SshSession.ts';
import type { SshTiming } from '../sshTiming.ts';
import { removeEcho } from './removeEcho.ts';
import {
  buildHookLine,
  buildPlainLine,
  hasHooks,
  hasNoTerminal,
  isHookLineRefused,
  isPosixShell,
} from './unixHooks.ts';

const log = logger('SSH');

const MAX_ATTEMPTS = 3;

/** Some terminals lose characters when much is typed at once. */
const TYPED_SLICE_LENGTH = 256;

/** Enough for a long greeting before the ready marker; what is older has scrolled by. */
const MAX_BUFFER_LENGTH = 128 * 1024;

/** Ctrl-C and two line feeds: whatever stands on the command line is gone. */
const INTERRUPT = '\x03\n\n';

const ALTERNATE_SCREEN = '\x1b[?1049h';

/** Bracketed paste, which bash, zsh and fish switch on for as long as they edit a line. */
const LINE_EDITOR = '\x1b[?2004h';

/** How a question ends, or a notice that wants a key. */
const QUESTION = /\w\? |\?$|\by(?:es)?\/no?\b|\b(?:press|hit|type|enter) |pass(?:word|phrase)\b.*:$/i;

/** What asks for a value, as `Name: ` does, and unlike the prompts `user@host:`, `host: ` and `[12:00] ~/data : `. */
const LABEL = /^(?:[A-Z]|[a-z]+ )[^@~]*:$/;

const CONTINUATION_RETURN_MS = 50;

/**
 * Brings the shell integration into a shell that has just started, and hides all that the shell prints until the
 * integration reports that it is in place. A shell that never does is handed to the user as it is. What start files ask
 * is the user's to answer.
 */
export class ShellStart {
  readonly #session: SshSession;
  readonly #timing: SshTiming;
  /** Set for PowerShell: the line that starts it with its integration. */
  readonly #powerShellLine: (() => string) | undefined;
  readonly #timers = new Set<NodeJS.Timeout>();
  #silence: NodeJS.Timeout | undefined;
  #buffer = '';
  #ticks = 0;
  #hasTyped = false;
  /** Of the latest line or interrupt; answers to earlier ones do not count, since more prompts would follow them. */
  #number = 0;
  #isRefused = false;

  constructor(session: SshSession, timing: SshTiming, powerShellLine?: () => string) {
    this.#session = session;
    this.#timing = timing;
    this.#powerShellLine = powerShellLine;
  }

  begin(): void {
    const { firstInjectionMs, interruptSettleMs, shellInitRetryMs, windowsShellInitRetryMs } = this.#timing;
    this.#session.resources.defer(() => this.#stopTimers());
    this.#timers.add(
      setInterval(() => this.#retry(), this.#powerShellLine ? windowsShellInitRetryMs : shellInitRetryMs),
    );
    if (this.#powerShellLine) {
      this.#later(firstInjectionMs + interruptSettleMs, () => this.#type());
      return;
    }
    // What is typed before a prompt shows may reach whatever the start files run, such as an editor in a multiplexer.
    // So the line goes out at the first prompt, or after a silence to a shell that shows none.
    this.#silence = setTimeout(() => this.#judgeSilence(), firstInjectionMs);
    this.#timers.add(this.#silence);
  }

  receive(text: string): void {
    if (this.#session.initializationState !== 'initializing') {
      this.#session.receive(text);
      return;
    }
    this.#buffer = (this.#buffer + text).slice(-MAX_BUFFER_LENGTH);
    const sign = this.#powerShellLine ? KORVASH_READY_MARKER : `${KORVASH_READY_MARKER}${this.#number}`;
    const ready = this.#buffer.indexOf(sign);
    if (ready >= 0) {
      this.#finish(ready, ready + sign.length);
    } else if (this.#powerShellLine) {
      return;
    } else if (this.#buffer.includes(ALTERNATE_SCREEN)) {
      this.#leaveAlone();
    } else if (!this.#hasTyped) {
      if (this.#session.isAsking) {
        this.#ticks = 0;
        if (text.includes('\n')) this.#session.isAnswering = false;
        this.#session.emit(text);
      }
      if (this.#standsAtPrompt()) this.#typeAtPrompt();
      else this.#silence?.refresh();
    } else if (!this.#isRefused && isHookLineRefused(this.#buffer)) {
      this.#isRefused = true;
      this.#type();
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
    const isContinued = /\n>>\s*\n/.test(greeting) || /\n>>$/.test(this.#buffer.trimEnd());
    this.#buffer = '';
    this.#stopTimers();

    if (hasNoTerminal(greeting)) {
      session.report(
        'failure',
        'The server gives no terminal: the shell shows neither a prompt nor what you type.',
      );
      session.hasShellIntegration = false;
    }
    // Before any output, by which the tab learns of it: none may follow.
    session.initializationState = 'ready';
    session.isPosixShell = isPosixShell(greeting);
    session.hasShellIntegration ??= hasHooks(greeting);
    session.emit(CLEAR_SCREEN + session.startFailures.join(''));
    session.receive(rest);
    if (isContinued && this.#powerShellLine) {
      this.#later(CONTINUATION_RETURN_MS, () => session.write('\r'));
    }
  }

  /** The login has started a full-screen program, in which any key may cost somebody's work. */
  #leaveAlone(): void {
    this.#stopTimers();
    this.#session.initializationState = 'ready';
    this.#session.hasShellIntegration = false;
    this.#session.receive(this.#buffer.slice(this.#buffer.indexOf(ALTERNATE_SCREEN)));
    this.#buffer = '';
  }

  #judgeSilence(): void {
    if (this.#hasTyped || this.#session.isAnswering) return;
    if (isQuestion(this.#buffer)) {
      if (this.#session.isAsking) return;
      this.#session.isAsking = true;
      // The user may come back to the tab much later. Time counts again from the first sign of an answer.
      this.#ticks = Number.NEGATIVE_INFINITY;
      this.#session.emit(this.#buffer);
      this.#later(this.#timing.unansweredMs, () => this.#goOnUnanswered());
    } else if (!this.#buffer.endsWith('\r\n')) {
      this.#session.isAsking = false;
      this.#type();
    }
    // After a whole line on a terminal the start files are at work, and may yet ask something.
  }

  #goOnUnanswered(): void {
    const hasAnswer = this.#session.isAnswering || this.#ticks >= 0;
    if (hasAnswer) return;
    this.#session.isAsking = false;
    this.#ticks = 0;
    this.#interruptAndType();
  }

  #retry(): void {
    this.#ticks++;
    if (this.#ticks >= MAX_ATTEMPTS) {
      this.#giveUp();
      return;
    }
    if (this.#session.isAsking) return;
    const count = `${this.#ticks}/${MAX_ATTEMPTS}`;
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

  #typeAtPrompt(): void {
    this.#session.isAsking = false;
    this.#type();
    // An interrupt is only for a shell that waits: in the middle of its start files it would cut them off.
    this.#later(this.#timing.firstInjectionMs, () => {
      if (this.#standsAtPrompt()) this.#interruptAndType();
    });
  }

  #interruptAndType(): void {
    this.#number++;
    this.#session.write(INTERRUPT);
    this.#later(this.#timing.interruptSettleMs, () => this.#type());
  }

  #type(): void {
    this.#hasTyped = true;
    this.#number++;
    log.info(`Injection attempt ${this.#ticks + 1}...`);
    const line = this.#startLine();
    for (let start = 0; start < line.length; start += TYPED_SLICE_LENGTH) {
      this.#session.write(line.slice(start, start + TYPED_SLICE_LENGTH));
    }
  }

  #startLine(): string {
    if (this.#powerShellLine) return this.#powerShellLine();
    return this.#isRefused ? buildPlainLine(this.#number) : buildHookLine(this.#number);
  }

  #standsAtPrompt(): boolean {
    const line = stripTerminalControlSequences(lastLine(this.#buffer));
    return /[$#%>] $/.test(line) || (line.trim() !== '' && this.#buffer.includes(LINE_EDITOR));
  }

  #later(ms: number, task: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      task();
    }, ms);
    this.#timers.add(timer);
  }

  #stopTimers(): void {
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
  }
}

function lastLine(text: string): string {
  return text.slice(text.lastIndexOf('\n') + 1);
}

function isQuestion(output: string): boolean {
  const line = lastLine(stripTerminalControlSequences(output).trimEnd());
  return QUESTION.test(line) || LABEL.test(line);
}
