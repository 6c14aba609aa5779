/*
 * Compares, for each registered target, the lines of the wanted configuration with those in force.
 * A check fetches both texts, normalizes them with the target's ignore patterns, diffs and hashes
 * them, and keeps the result as the target's latest. On drift it then tells the two optional
 * callbacks, whose failures do not reach the caller. Targets and results are held in memory under
 * the same id.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { shortId } from '../../util/shortId.ts';
import { type ConfigDifference, diffConfigs, hashLines, normalize } from './configLines.ts';

const log = logger('DriftDetector');

export interface DriftTarget {
  id: string;
  /** Regular expressions for lines that change by themselves, such as time stamps. */
  ignorePatterns?: string[];
  /** Whatever the two text sources need to know. */
  [member: string]: unknown;
}

export interface DriftResult extends ConfigDifference {
  targetId: string;
  at: number;
  drifted: boolean;
  expectedHash: string;
  actualHash: string;
}

export interface DriftDetectorDeps {
  /** The configuration that should be in force. */
  render(target: DriftTarget): string | Promise<string>;
  getActual(target: DriftTarget): string | Promise<string>;
  onDrift?(result: DriftResult): void;
  proposeChange?(target: DriftTarget, result: DriftResult): unknown;
  now?: () => number;
}

/** Tells by which lines the configuration in force differs from the one that should be. */
export class DriftDetector {
  readonly #deps: DriftDetectorDeps;
  readonly #targets = new Map<string, DriftTarget>();
  readonly #results = new Map<string, DriftResult>();

  constructor(deps: DriftDetectorDeps) {
    this.#deps = deps;
  }

  upsert(definition: Partial<DriftTarget>): DriftTarget {
    // The id comes after the spread, so that an empty or undefined one is replaced too. A known id
    // replaces its target, whose last result stays until the next check.
    const target = { ...definition, id: definition.id || shortId('drift') };
    this.#targets.set(target.id, target);
    return target;
  }

  remove(id: string): boolean {
    this.#results.delete(id);
    return this.#targets.delete(id);
  }

  list(): DriftTarget[] {
    return [...this.#targets.values()];
  }

  lastResult(id: string): DriftResult | undefined {
    return this.#results.get(id);
  }

  async check(id: string): Promise<DriftResult> {
    const target = this.#targets.get(id);
    if (!target) throw new Error(`no drift target "${id}"`);
    // Taken off the object, these functions are called without it as `this`, so they must not rely
    // on it.
    const { render, getActual, now = Date.now } = this.#deps;
    const linesOf = async (source: typeof render) => normalize(await source(target), target.ignorePatterns);
    // Both texts are fetched at the same time; if either source fails, the check rejects and the
    // earlier result stays.
    const [expected, actual] = await Promise.all([linesOf(render), linesOf(getActual)]);
    const { added, removed } = diffConfigs(expected, actual);
    const result: DriftResult = {
      targetId: id,
      at: now(),
      drifted: added.length + removed.length > 0,
      added,
      removed,
      expectedHash: hashLines(expected),
      actualHash: hashLines(actual),
    };
    // The target may have been removed during the wait, and storing would then leave a result that
    // belongs to no target.
    if (this.#targets.has(id)) this.#results.set(id, result);
    // Waits for the proposal, so a slow `proposeChange` delays the result.
    if (result.drifted) await this.#announce(target, result);
    return result;
  }

  async checkAll(): Promise<DriftResult[]> {
    const results: DriftResult[] = [];
    // One after the other, over the live map: targets added meanwhile are checked too, removed
    // ones skipped. A source that fails ends the whole run, and the results gathered so far are
    // not returned.
    for (const id of this.#targets.keys()) results.push(await this.check(id));
    return results;
  }

  clear(): void {
    this.#targets.clear();
    this.#results.clear();
  }

  async #announce(target: DriftTarget, result: DriftResult): Promise<void> {
    log.attempt('onDrift', undefined, () => this.#deps.onDrift?.(result));
    try {
      // Awaited inside the `try`, so that a rejected promise is caught like a direct throw.
      await this.#deps.proposeChange?.(target, result);
    } catch (error) {
      log.warn('proposeChange failed:', error);
    }
  }
}
