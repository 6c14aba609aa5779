/*
 * Reduces a switch and a set of named reasons to one system blocker. Each change ends in the same
 * comparison of what is wanted with what is held, so the blocker starts with the first reason and
 * stops with the last.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import type { PowerSaveBlocker } from '../shell/DesktopShell.ts';

const log = logger('SleepBlockerService');

/** Keeps the machine awake while that is wanted and there is a reason. */
export class SleepBlockerService {
  readonly #blocker: PowerSaveBlocker;
  readonly #blockerType: string;
  readonly #reasons = new Set<string>();
  #isEnabled = true;
  #heldId: number | undefined;

  constructor(blocker: PowerSaveBlocker, blockerType = 'prevent-app-suspension') {
    this.#blocker = blocker;
    this.#blockerType = blockerType;
  }

  setEnabled(enabled: boolean): void {
    if (enabled === this.#isEnabled) return;
    this.#isEnabled = enabled;
    this.#bringInLine();
  }

  setReasonActive(reason: string, active: boolean): void {
    const name = reason.trim();
    if (!name) return;
    if (active) this.#reasons.add(name);
    else this.#reasons.delete(name);
    this.#bringInLine();
  }

  isBlocking(): boolean {
    // Compared with undefined because an id of 0 is also a held blocker.
    return this.#heldId !== undefined;
  }

  dispose(): void {
    this.#reasons.clear();
    this.#bringInLine();
  }

  #bringInLine(): void {
    const isWanted = this.#isEnabled && this.#reasons.size > 0;
    if (isWanted === this.isBlocking()) return;
    const heldId = this.#heldId;
    // Cleared before the call: after a failed stop the id is given up, and after a failed start
    // none is held, so the next change that gets here tries again.
    this.#heldId = undefined;
    try {
      if (heldId === undefined) this.#heldId = this.#blocker.start(this.#blockerType);
      else if (this.#blocker.isStarted(heldId)) this.#blocker.stop(heldId);
    } catch (error) {
      log.warn(`Failed to ${isWanted ? 'start' : 'stop'} blocker:`, error);
    }
  }
}
