import { logger } from '@tovrel/shared/util/logger.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { makeAutoObservable, runInAction } from 'mobx';

const log = logger('TerminalCommandDraftUI');

export const COMMAND_DRAFT_FAILURE_VISIBILITY_MS = 1000;

/** In the window's pixels. */
export interface CommandDraftPosition {
  left: number;
  top: number;
}

export interface DraftTarget {
  terminalId: string;
  generate(prompt: string, profileId: string): Promise<{ command: string }>;
  paste(command: string): void;
}

/** A command on its way from a wish in words to the prompt, where it waits for the user's Enter. */
export class CommandDraftFlow {
  isOpen = false;
  /** Without one the popover stands in the middle of the window. */
  position: CommandDraftPosition | undefined;
  /** What the last draft was asked for, unless it brought a command: nobody should have to write it again. */
  unansweredPrompt = '';
  isPending = false;
  hasFailed = false;
  readonly #target: DraftTarget;
  #isMounted = false;
  #opensAfterDraft = false;
  #failureTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(target: DraftTarget) {
    this.#target = target;
    makeAutoObservable(this, {}, { autoBind: true });
  }

  /** Answers the function for the unmount, after which a result is dropped. */
  mount(): () => void {
    this.#isMounted = true;
    return () => {
      this.#isMounted = false;
      this.deactivate();
    };
  }

  /** While a draft runs, the popover opens when that has ended. */
  openCommandDraft(position?: CommandDraftPosition): void {
    this.#opensAfterDraft = this.isPending;
    this.isOpen = !this.isPending;
    this.position = position;
  }

  close(): void {
    this.isOpen = false;
  }

  /** A running draft goes on, and is pasted into the hidden terminal. */
  deactivate(): void {
    this.#opensAfterDraft = false;
    this.close();
    this.hideFailure();
  }

  hideFailure(): void {
    clearTimeout(this.#failureTimer);
    this.hasFailed = false;
  }

  async submitCommandDraft(prompt: string, profileId: string): Promise<void> {
    if (!prompt || !profileId || this.isPending) return;
    this.hideFailure();
    this.close();
    this.isPending = true;
    this.unansweredPrompt = prompt;
    const startedAt = Date.now();
    const { terminalId } = this.#target;
    const facts = () => ({ terminalId, profileId, elapsedMs: Date.now() - startedAt });
    log.info('Start', { terminalId, profileId, promptLength: prompt.length });
    try {
      const { command } = await this.#target.generate(prompt, profileId);
      if (!this.#isMounted || !command.trim()) return log.info('Empty result', facts());
      this.#target.paste(command);
      runInAction(() => {
        this.unansweredPrompt = '';
      });
      log.info('Finished', { ...facts(), commandLength: command.length });
    } catch (error) {
      log.warn('Failed', { ...facts(), error: messageOf(error) });
      runInAction(() => this.#showFailure());
    } finally {
      runInAction(() => {
        this.isPending = false;
        if (this.#opensAfterDraft) this.openCommandDraft();
      });
    }
  }

  #showFailure(): void {
    if (!this.#isMounted) return;
    this.hasFailed = true;
    this.#failureTimer = setTimeout(this.hideFailure, COMMAND_DRAFT_FAILURE_VISIBILITY_MS);
  }
}
