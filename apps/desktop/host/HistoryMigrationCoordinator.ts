import type { HistoryMigrationState } from '@tovrel/shared/chat/historyMigration.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import type { DesktopShell } from './shell/DesktopShell.ts';
import {
  buildHistoryStartupErrorState,
  buildReadyHistoryStartupState,
  type FailureTexts,
  INITIAL_HISTORY_STARTUP_STATE,
  normalizeHistoryMigrationStateForStartupBarrier,
} from './startupStates.ts';

const log = logger('Main');

type Pages = Pick<DesktopShell, 'handle' | 'broadcast'>;

/** The start-up barrier: windows open before the services exist, and wait here until those are built or have failed. */
export class HistoryMigrationCoordinator {
  readonly #pages: Pages;
  readonly #settlement = Promise.withResolvers<HistoryMigrationState>();
  /** Resolves once, after the last state has been pushed. */
  readonly settled = this.#settlement.promise;
  #state = INITIAL_HISTORY_STARTUP_STATE;
  #hasHandlers = false;
  #isStarted = false;

  constructor(pages: Pages) {
    this.#pages = pages;
  }

  registerHandlers(): void {
    if (this.#hasHandlers) return;
    this.#hasHandlers = true;
    this.#pages.handle({
      'historyMigration:getState': () => this.getState(),
      'historyMigration:waitUntilSettled': () => this.settled,
    });
  }

  getState(): HistoryMigrationState {
    return { ...this.#state };
  }

  updateProgressState(state: HistoryMigrationState): void {
    this.#setState(normalizeHistoryMigrationStateForStartupBarrier(state));
  }

  markReady(): void {
    this.#setState(buildReadyHistoryStartupState(this.#state));
  }

  markError(error: unknown, texts: FailureTexts = {}): void {
    this.#setState(buildHistoryStartupErrorState(this.#state, error, texts));
  }

  /** Starts the task unless one was started before, and does not wait for it. */
  run(task: () => Promise<void>): void {
    if (this.#isStarted) return;
    this.#isStarted = true;
    void Promise.try(task)
      .catch((error: unknown) => {
        if (this.#state.status !== 'error') this.markError(error);
        log.error('Startup initialization failed:', error);
      })
      .finally(() => this.#settlement.resolve(this.getState()));
  }

  #setState(state: HistoryMigrationState): void {
    this.#state = state;
    this.#pages.broadcast('historyMigration:state', this.getState());
  }
}
