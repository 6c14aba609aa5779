/*
 * Defines the manifest and computes the differences between one and the live estate. Building
 * sorts the entities by id and condenses them into one state hash; comparing pairs them by id and
 * then looks at their specs field by field. Both give their results in id order, so that the same
 * estate yields the same document. Manifests come in as unknown values: the outer shape is
 * asserted first, single entries only during the comparison.
 */
import { hash } from 'node:crypto';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { stableStringify } from '../../util/text/stableStringify.ts';

export interface ManifestEntity {
  /** The kind, a colon and the object's key. */
  id: string;
  kind: 'connection' | 'group' | 'script' | 'playbook' | 'template' | 'scheduledTask';
  spec: PlainObject;
}

/** The managed estate as a document for version control. */
export interface StateManifest {
  version: 1;
  stateHash: string;
  entities: ManifestEntity[];
}

export interface SpecFieldDiff {
  field: string;
  repo?: unknown;
  live?: unknown;
}

export interface ManifestDrift {
  id: string;
  kind: ManifestEntity['kind'];
  /** "added" stands only in the manifest, "removed" only in the live estate. */
  drift: 'added' | 'changed' | 'removed';
  fieldDiffs?: SpecFieldDiff[];
}

/** The locale is named, or the state hash would differ between machines. */
const COLLATOR = new Intl.Collator('en');

function sortById<Entry extends { id: string }>(entries: readonly Entry[]): Entry[] {
  return entries.toSorted((a, b) => COLLATOR.compare(a.id, b.id));
}

/**
 * Twelve hex digits, or 48 bits, of the digest.
 */
export function specHash(spec: unknown): string {
  return hash('sha256', stableStringify(spec)).slice(0, 12);
}

/**
 * One line per entity, its id and the hash of its spec, goes into the state hash. Sorting comes
 * first, or the order of reading would change the hash. The kind does not enter on its own.
 */
export function buildManifest(given: readonly ManifestEntity[]): StateManifest {
  const entities = sortById(given);
  const stateText = entities.map(({ id, spec }) => `${id}:${specHash(spec)}`).join('\n');
  return { version: 1, stateHash: hash('sha256', stateText), entities };
}

/**
 * Looks no deeper than the array, so code that uses the entries has to check them itself.
 */
export function assertManifest(value: unknown): asserts value is StateManifest {
  if (Array.isArray(asRecord(value).entities)) return;
  throw new Error('a StateManifest with an entities array is required (call export first to build one)');
}

export function specDiff(repo: PlainObject, live: PlainObject): SpecFieldDiff[] {
  // The spread only serves to collect the field names of both sides. For {a: 1, b: 2} against {a:
  // 1, b: 3} it gives a and b, and b alone is left.
  return Object.keys({ ...repo, ...live })
    .sort()
    .filter((field) => stableStringify(repo[field]) !== stableStringify(live[field]))
    .map((field) => ({ field, repo: repo[field], live: live[field] }));
}

/** Fails, naming the entity, for one that cannot be compared. */
export function diffManifest(repo: StateManifest, live: readonly ManifestEntity[]): ManifestDrift[] {
  const liveById = new Map(live.map((entity) => [entity.id, entity]));
  const drifts = repo.entities.flatMap((entity, index): ManifestDrift[] => {
    if (typeof entity?.id !== 'string') throw new TypeError(`entities[${index}] of the manifest has no id.`);
    const { id, kind, spec } = entity;
    const current = liveById.get(id);
    // Returns before the spec is checked: an entry that is not live needs no comparison.
    if (!current) return [{ id, kind, drift: 'added' }];
    if (!isPlainObject(spec))
      throw new TypeError(`entities[${index}] of the manifest ("${id}") has no spec.`);
    const fieldDiffs = specDiff(spec, current.spec);
    // A different kind alone counts as changed, with an empty list of fields.
    return fieldDiffs.length > 0 || kind !== current.kind ? [{ id, kind, drift: 'changed', fieldDiffs }] : [];
  });
  const wanted = new Set(repo.entities.map(({ id }) => id));
  for (const { id, kind } of live) if (!wanted.has(id)) drifts.push({ id, kind, drift: 'removed' });
  return sortById(drifts);
}
