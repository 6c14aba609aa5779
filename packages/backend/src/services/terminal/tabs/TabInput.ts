import { setTimeout as sleep } from 'node:timers/promises';
import type { TerminalRecord } from '@tovrel/shared/terminals/terminals.ts';
import type { TabCommands } from '../commands/TabCommands.ts';
import type { TerminalBackend } from '../TerminalBackend.ts';
import type { TerminalEvents } from '../TerminalEvents.ts';
import { typeText } from '../typeText.ts';
import { canWrite } from './tabReadiness.ts';

/** What may wait for a connecting tab, in UTF-16 code units; nobody types more than that ahead. */
const MAX_HELD_LENGTH = 262_144;

/** Who pauses for so long has seen where a line went, and begins a new one. */
const LOSS_SEEN_MS = 1000;

/** How long an interrupt waits at most for a shell that takes a command, and then for the first program to start. */
const INTERRUPT_LIMIT_MS = 2000;
const PROGRAM_START_MS = 50;

/** How long the emulator of a remote client may take to give the same answer as ours, and how many it may be behind. */
const REPEATED_WITHIN_MS = 10_000;
const REPEATED_ANSWERS = 50;

/** Passes input on to a tab in the order in which it came, and keeps what the tab cannot take yet. */
export class TabInput {
  readonly #record: Readonly<TerminalRecord>;
  readonly #backend: TerminalBackend;
  readonly #commands: TabCommands;
  readonly #events: TerminalEvents;
  #held: string[] = [];
  #heldLength = 0;
  #isPaused = false;
  /** Whether an interrupt waits until the shell has taken a command. */
  #holdsInterrupt = false;
  /** Whether what was typed last began a line at a prompt. */
  hasBegunLine = false;
  /** When something was typed last, by `performance.now()`. */
  typedAtMs = Number.NEGATIVE_INFINITY;
  /** When the latest part of an unfinished line came to nothing because the connection was lost. */
  #lineLostAtMs = Number.NEGATIVE_INFINITY;
  /** The latest answers to programs, the oldest first. */
  #answers: { data: string; atMs: number }[] = [];

  constructor(
    record: Readonly<TerminalRecord>,
    backend: TerminalBackend,
    commands: TabCommands,
    events: TerminalEvents,
  ) {
    this.#record = record;
    this.#backend = backend;
    this.#commands = commands;
    this.#events = events;
  }

  /** Whether something that was typed waits for the tab to take it. */
  get isHolding(): boolean {
    return this.#heldLength > 0;
  }

  write(data: string): void {
    if (this.#isAnswered(data)) return;
    // A tab may connect again in the middle of a line, whose rest would be another command in the new shell.
    // What a terminal sends by itself, such as that it has the focus, is no part of any line.
    const isTyped = !data.startsWith('\x1b');
    const isRestOfLostLine = isTyped && Date.now() - this.#lineLostAtMs < LOSS_SEEN_MS;
    this.hasBegunLine = !isRestOfLostLine && this.#heldLength === 0 && this.#commands.shell.awaitsLine;
    if (this.#record.runtimeState === 'exited' || isRestOfLostLine) {
      if (isTyped) this.#lineLostAtMs = /[\r\n\x03]$/.test(data) ? Number.NEGATIVE_INFINITY : Date.now();
    } else if (canWrite(this.#record)) {
      this.send(data);
      this.#events.data.notify(this.#record.id);
    } else if (this.#backend.isAsking?.(this.#record.ptyId)) {
      // No part of the shell's command line, which has not begun.
      this.#backend.write(this.#record.ptyId, data);
    } else {
      this.#hold(data);
    }
  }

  /**
   * Sends what the terminal answers to a program, which nobody has typed. Before a tab is ready its output comes late:
   * the program that has asked is gone, and another one would read the answer.
   */
  answer(data: string): void {
    if (this.#isPaused || !canWrite(this.#record)) return;
    this.#commands.shell.line.noteAnswer(data);
    this.#answers = [...this.#answers.slice(1 - REPEATED_ANSWERS), { data, atMs: Date.now() }];
    this.#backend.write(this.#record.ptyId, data);
  }

  /** Whether the emulator of a client repeats an answer, which would reach the shell as typed text. */
  #isAnswered(input: string): boolean {
    const sinceMs = Date.now() - REPEATED_WITHIN_MS;
    return this.#answers.some(({ data, atMs }) => data === input && atMs > sinceMs);
  }

  /** Types at once, whatever the tab's state; between two shells, as soon as the next one is there. */
  send(data: string): void {
    const isEarly = data.includes('\x03') && this.#commands.shell.state.isTakingCommand;
    if (this.#isPaused || this.#holdsInterrupt || isEarly) this.#hold(data);
    else this.#type(data);
    if (isEarly && !this.#holdsInterrupt) void this.#holdInterrupt();
  }

  #type(data: string): void {
    this.typedAtMs = performance.now();
    this.#commands.noteInput(data);
    typeText(this.#backend, this.#record.ptyId, data);
  }

  /** An interrupt would reach the shell in the middle of the command, and leave it waiting for the rest. */
  async #holdInterrupt(): Promise<void> {
    this.#holdsInterrupt = true;
    await this.#commands.untilTaken(INTERRUPT_LIMIT_MS);
    // While the shell starts the first program, it may reach neither.
    await sleep(PROGRAM_START_MS, undefined, { ref: false });
    this.#holdsInterrupt = false;
    if (!this.#isPaused) this.release();
  }

  /** Once too much waits, all of it goes, and what follows too: the rest of a command line is another command. */
  #hold(data: string): void {
    this.#heldLength += data.length;
    if (this.#heldLength > MAX_HELD_LENGTH) this.#held = [];
    else this.#held.push(data);
  }

  /** Keeps what comes until `release`; for the time between two shells. */
  pause(): void {
    this.#isPaused = true;
  }

  /** Sends what was held, as soon as the tab can take it. */
  release(): void {
    this.#isPaused = false;
    if (!canWrite(this.#record)) return;
    const held = this.#held.join('');
    this.discard();
    if (held) this.#type(held);
  }

  /** Drops what was held. */
  discard(): void {
    this.#held = [];
    this.#heldLength = 0;
  }
}
