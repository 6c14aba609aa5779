import { logger } from '@tovrel/shared/util/logger.ts';
import { terminalRecoveryEpoch } from './terminalRecovery.ts';
import { isSameSize, resolveTerminalSize, type TerminalSize } from './terminalSize.ts';

const log = logger('TerminalRefit');

export interface TerminalRefitRequest {
  readonly forceBackendResize: boolean;
  readonly clearTextureAtlas: boolean;
}

export const NORMAL_TERMINAL_REFIT_REQUEST: TerminalRefitRequest = Object.freeze({
  forceBackendResize: false,
  clearTextureAtlas: false,
});

export const RECOVERY_TERMINAL_REFIT_REQUEST: TerminalRefitRequest = Object.freeze({
  forceBackendResize: false,
  clearTextureAtlas: true,
});

export function mergeTerminalRefitRequests(
  base: TerminalRefitRequest,
  next: TerminalRefitRequest,
): TerminalRefitRequest {
  return {
    forceBackendResize: base.forceBackendResize || next.forceBackendResize,
    clearTextureAtlas: base.clearTextureAtlas || next.clearTextureAtlas,
  };
}

export interface RefitTarget {
  term: TerminalSize & { clearTextureAtlas(): void; refresh(first: number, last: number): void };
  fit: { fit(): void; proposeDimensions(): TerminalSize | undefined };
  /** Makes the emulator ready to be measured; false while it has no place on the screen. */
  prepare(): boolean;
  resizeBackend(size: TerminalSize): Promise<unknown>;
}

/** Fits an emulator to its place, at most once a frame, and tells the host of the sizes that it does not know. */
export class RuntimeRefit implements Disposable {
  readonly #target: RefitTarget;
  #frame = 0;
  #pendingRefitRequest = NORMAL_TERMINAL_REFIT_REQUEST;
  #backendResizeGeneration = 0;
  #failedBackendResize: TerminalSize | undefined;
  #lastHandledRecoveryEpoch = terminalRecoveryEpoch;

  constructor(target: RefitTarget) {
    this.#target = target;
  }

  /** Keeps a request for the next refit, whenever that comes. */
  owe(request: TerminalRefitRequest): void {
    this.#pendingRefitRequest = mergeTerminalRefitRequests(this.#pendingRefitRequest, request);
  }

  /** Also makes up for every recovery of the window since the last time. */
  scheduleRuntimeRefit(): void {
    if (this.#lastHandledRecoveryEpoch < terminalRecoveryEpoch) this.owe(RECOVERY_TERMINAL_REFIT_REQUEST);
    this.#lastHandledRecoveryEpoch = terminalRecoveryEpoch;
    cancelAnimationFrame(this.#frame);
    this.#frame = requestAnimationFrame(() => {
      this.#refitRuntime();
      // The first fit can itself change the measures, as a new font or renderer does.
      this.#frame = requestAnimationFrame(() => this.#refitRuntime());
    });
  }

  requestBackendResize(size: TerminalSize): void {
    const generation = ++this.#backendResizeGeneration;
    this.#failedBackendResize = undefined;
    Promise.try(() => this.#target.resizeBackend(size)).catch(() => {
      if (generation === this.#backendResizeGeneration) this.#failedBackendResize = size;
    });
  }

  [Symbol.dispose](): void {
    cancelAnimationFrame(this.#frame);
  }

  #refitRuntime(): void {
    const { term, fit } = this.#target;
    log.attempt('Fitting a terminal', undefined, () => {
      if (!this.#target.prepare()) return;
      const { clearTextureAtlas, forceBackendResize } = this.#pendingRefitRequest;
      this.#pendingRefitRequest = NORMAL_TERMINAL_REFIT_REQUEST;
      if (clearTextureAtlas) term.clearTextureAtlas();
      const previous = resolveTerminalSize(term);
      fit.fit();
      const next = resolveTerminalSize(fit.proposeDimensions(), term);
      if (forceBackendResize || !isSameSize(next, previous) || isSameSize(next, this.#failedBackendResize)) {
        this.requestBackendResize(next);
      }
      term.refresh(0, term.rows - 1);
    });
  }
}
