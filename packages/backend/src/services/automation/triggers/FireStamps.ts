import { logger } from '@tovrel/shared/util/logger.ts';
import type { AutomationManager } from '../AutomationManager.ts';
import type { TriggerEngine } from './TriggerEngine.ts';

const log = logger('trigger');

/** A write of the settings costs more than a fire, so all fires of this time share one. */
const SAVE_DELAY_MS = 1000;

/** Writes how often and when triggers have fired back to the catalogue: users read it there, and a restart its cooldowns. */
export class FireStamps implements Disposable {
  readonly #catalogue: Pick<AutomationManager, 'markTriggersFired'>;
  readonly #engine: Pick<TriggerEngine, 'list'>;
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(catalogue: Pick<AutomationManager, 'markTriggersFired'>, engine: Pick<TriggerEngine, 'list'>) {
    this.#catalogue = catalogue;
    this.#engine = engine;
  }

  saveSoon(): void {
    if (!this.#isClosed) this.#timer ??= setTimeout(() => this.save(), SAVE_DELAY_MS).unref();
  }

  save(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    log.attempt('Saving the fires', undefined, () => this.#catalogue.markTriggersFired(this.#engine.list()));
  }

  [Symbol.dispose](): void {
    clearTimeout(this.#timer);
    this.#isClosed = true;
  }
}
