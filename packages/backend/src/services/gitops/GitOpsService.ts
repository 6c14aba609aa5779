/*
 * Reads the live estate through a callback, turns it into a manifest, and measures a given
 * manifest against it. Each call reads the estate afresh; nothing of it is cached here.
 * Reconciling builds on the drift: every difference becomes an upsert or a delete for the applying
 * callback, and the outcome is gathered per entity. The only state kept between calls is the hash
 * of the manifest last reconciled.
 */
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import {
  assertManifest,
  buildManifest,
  diffManifest,
  type ManifestDrift,
  type ManifestEntity,
  type StateManifest,
} from './manifest.ts';

export interface GitOpsOptions {
  readLive(): ManifestEntity[] | Promise<ManifestEntity[]>;
  /** Without it nothing can be reconciled. */
  applyEntity?(operation: 'upsert' | 'delete', entity: ManifestEntity): unknown;
  onReconciled?(stateHash: string, appliedCount: number): void;
}

export interface ReconcileResult {
  applied: ManifestDrift[];
  errors: { id: string; error: string }[];
}

/** Exports the live estate as a manifest, and compares or reconciles it with one. */
export class GitOpsService {
  readonly #options: GitOpsOptions;
  #lastReconciledHash: string | undefined;

  constructor(options: GitOpsOptions) {
    if (!options?.readLive) throw new Error('gitOpsService needs readLive');
    this.#options = options;
  }

  async exportLive(): Promise<StateManifest> {
    return buildManifest(await this.#options.readLive());
  }

  async drift(manifest: unknown): Promise<ManifestDrift[]> {
    assertManifest(manifest);
    return diffManifest(manifest, await this.#options.readLive());
  }

  async inSync(manifest: unknown): Promise<boolean> {
    return (await this.drift(manifest)).length === 0;
  }

  /** Makes the estate what the manifest says, one entity at a time; one that fails does not stop the others. */
  async reconcile(
    manifest: unknown,
    { deleteRemoved }: { deleteRemoved?: boolean } = {},
  ): Promise<ReconcileResult> {
    const { applyEntity, onReconciled } = this.#options;
    if (!applyEntity) throw new Error('reconcile needs an applyEntity handler');
    assertManifest(manifest);
    // The estate is read once, before the first change, so the loop works through a fixed list and
    // does not see its own effects.
    const drifts = await this.drift(manifest);
    const wanted = new Map(manifest.entities.map((entity) => [entity.id, entity]));
    const result: ReconcileResult = { applied: [], errors: [] };
    for (const drift of drifts) {
      const { id, kind } = drift;
      const entity = wanted.get(id);
      // Only an explicit false spares entities that the manifest lacks; with the option left out
      // they are deleted. Those spared appear neither under applied nor under errors.
      if (!entity && deleteRemoved === false) continue;
      try {
        // A drift without a wanted entity is a removed one. The manifest holds no spec for it, so
        // the delete carries an empty one and goes by id and kind.
        await (entity ? applyEntity('upsert', entity) : applyEntity('delete', { id, kind, spec: {} }));
        result.applied.push(drift);
      } catch (error) {
        result.errors.push({ id, error: messageOf(error) });
      }
    }
    // Taken from the manifest as given, not computed from the estate, and set even if some
    // entities ended up under errors.
    this.#lastReconciledHash = manifest.stateHash;
    onReconciled?.(manifest.stateHash, result.applied.length);
    return result;
  }

  lastReconciledHash(): string | undefined {
    return this.#lastReconciledHash;
  }
}
