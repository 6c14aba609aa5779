import type { RemoteOs } from '@tovrel/shared/terminals/terminals.ts';
import { normalizePathForCompare } from '../../osPaths.ts';

/** The places that one transfer will take, so that no other one chooses them while it runs. */
export class TargetClaims {
  readonly #ofAllTransfers: Set<string>;
  readonly #own = new Set<string>();
  readonly #machine: string;
  readonly #os: RemoteOs | undefined;

  constructor(ofAllTransfers: Set<string>, machine: string, os: RemoteOs | undefined) {
    this.#ofAllTransfers = ofAllTransfers;
    this.#machine = machine;
    this.#os = os;
  }

  isOwn(path: string): boolean {
    return this.#own.has(this.#keyOf(path));
  }

  isTaken(path: string): boolean {
    return this.#ofAllTransfers.has(this.#keyOf(path));
  }

  /** Answers false when another source or transfer has the place. */
  take(path: string): boolean {
    if (this.isTaken(path)) return false;
    this.#own.add(this.#keyOf(path));
    this.#ofAllTransfers.add(this.#keyOf(path));
    return true;
  }

  release(): void {
    for (const key of this.#own) this.#ofAllTransfers.delete(key);
  }

  #keyOf(path: string): string {
    return `${this.#machine} ${normalizePathForCompare(path, this.#os)}`;
  }
}
