export interface PendingInstruction {
  /** The model pass at which the audit was started. */
  passCount: number;
  instruction: string;
}

export interface SelfCorrectionRuntime {
  pendingInstruction?: PendingInstruction;
  /** Those of the audits still running. */
  runningControllers: Set<AbortController>;
}

/** What the background audits of each session's run leave for its next model pass. */
export class SelfCorrectionRuntimeManager {
  readonly #sessions = new Map<string, SelfCorrectionRuntime>();

  getOrCreate(sessionId: string): SelfCorrectionRuntime {
    let runtime = this.#sessions.get(sessionId);
    if (!runtime) {
      runtime = { runningControllers: new Set() };
      this.#sessions.set(sessionId, runtime);
    }
    return runtime;
  }

  consumePendingInstruction(sessionId: string): PendingInstruction | undefined {
    const runtime = this.#sessions.get(sessionId);
    const pending = runtime?.pendingInstruction;
    delete runtime?.pendingInstruction;
    return pending;
  }

  /** Audits may end out of order: one that looked at an older pass never replaces a newer one's instruction. */
  setPendingInstruction(sessionId: string, next: PendingInstruction): void {
    const runtime = this.getOrCreate(sessionId);
    const pending = runtime.pendingInstruction;
    if (!pending || next.passCount >= pending.passCount) runtime.pendingInstruction = next;
  }

  addController(sessionId: string, controller: AbortController): void {
    this.getOrCreate(sessionId).runningControllers.add(controller);
  }

  removeController(sessionId: string, controller: AbortController): void {
    this.#sessions.get(sessionId)?.runningControllers.delete(controller);
  }

  clearSession(sessionId: string): void {
    const runtime = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    for (const controller of runtime?.runningControllers ?? []) controller.abort();
  }
}
