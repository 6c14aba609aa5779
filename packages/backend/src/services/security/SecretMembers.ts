import { logger } from '@tovrel/shared/util/logger.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { SecretProtector } from './SecretProtector.ts';

const log = logger('SecretMembers');

/** Which members of a document are secrets. Lists are transparent: their shape counts for each entry. */
export interface SecretShape {
  secrets?: readonly string[];
  /** The members are secrets only in an object that has this flag set. */
  flaggedBy?: string;
  within?: Readonly<Record<string, SecretShape>>;
  /** The same members are secrets in every object further down. */
  atAnyDepth?: boolean;
}

/** Turns one secret between its plain and its stored form. */
export type SecretForms = Pick<SecretProtector, 'protect' | 'reveal'>;

interface KnownSecret {
  stored: string;
  /** Undefined when the stored text cannot be read with the key at hand. */
  plain: string | undefined;
}

/**
 * Turns the secrets of one document between their plain and their stored form. It remembers the stored text of each:
 * a secret that did not change is written as it stood, and one that cannot be read reads as empty but stays in the
 * file until it gets a new value.
 */
export class SecretMembers {
  readonly #protector: SecretForms;
  readonly #shape: SecretShape;
  #known = new Map<string, KnownSecret>();

  constructor(protector: SecretForms, shape: SecretShape) {
    this.#protector = protector;
    this.#shape = shape;
  }

  /** How many of the stored secrets cannot be read with the key at hand. */
  get unreadableCount(): number {
    return [...this.#known.values()].filter(({ plain }) => plain === undefined).length;
  }

  /** The document with its secrets readable. */
  reveal<T>(document: T): T {
    const known = new Map<string, KnownSecret>();
    const revealed = mapSecrets(document, this.#shape, '', (stored, path) => {
      if (typeof stored !== 'string' || stored === '') return stored;
      const plain = this.#protector.reveal(stored);
      // A text that stands there in clear is protected by the next write.
      if (plain !== stored) known.set(path, { stored, plain });
      return plain ?? '';
    });
    this.#known = known;
    if (this.unreadableCount > 0) {
      log.warn(
        `${this.unreadableCount} stored credential(s) cannot be read with the key of this data directory. They need the key that they were stored with, or a new value.`,
      );
    }
    return revealed;
  }

  /** The document as it may be written. */
  protect<T>(document: T): T {
    const known = new Map<string, KnownSecret>();
    const protectedDocument = mapSecrets(document, this.#shape, '', (value, path) => {
      const before = this.#known.get(path);
      const plain = typeof value === 'number' ? String(value) : value;
      if (typeof plain === 'string' && plain !== '') {
        const stored = before?.plain === plain ? before.stored : this.#protector.protect(plain);
        known.set(path, { stored, plain });
        return stored;
      }
      if (!before || before.plain !== undefined) return value;
      known.set(path, before);
      return before.stored;
    });
    this.#known = known;
    return protectedDocument;
  }
}

type SecretChange = (value: unknown, path: string) => unknown;

/** A copy of `value` with every secret changed; what holds no secret is shared with the original. */
function mapSecrets<T>(value: T, shape: SecretShape, path: string, change: SecretChange): T;
function mapSecrets(value: unknown, shape: SecretShape, path: string, change: SecretChange): unknown {
  if (Array.isArray(value)) return mapEntries(value, shape, path, change);
  if (!isPlainObject(value)) return value;

  let copy: PlainObject | undefined;
  const set = (name: string, changed: unknown) => {
    if (changed === value[name]) return;
    copy ??= { ...value };
    copy[name] = changed;
  };
  const secrets = shape.flaggedBy && !value[shape.flaggedBy] ? [] : shape.secrets;
  for (const name of secrets ?? []) set(name, change(value[name], `${path}/${name}`));
  for (const [name, inner] of Object.entries(shape.within ?? {})) {
    const member = value[name];
    if (member !== undefined) {
      set(name, mapSecrets(member, inner, `${path}/${name}`, change));
      continue;
    }
    // A block is left out when nothing in it can be read; its stored secrets bring it back.
    const restored = mapSecrets({}, inner, `${path}/${name}`, change);
    if (Object.keys(restored).length > 0) set(name, restored);
  }
  if (shape.atAnyDepth) {
    for (const [name, member] of Object.entries(value)) {
      if (typeof member === 'object') set(name, mapSecrets(member, shape, `${path}/${name}`, change));
    }
  }
  return copy ?? value;
}

function mapEntries(list: unknown[], shape: SecretShape, path: string, change: SecretChange): unknown[] {
  const named = new Set<string>();
  let changed = false;
  const entries = list.map((entry, index) => {
    const key = isPlainObject(entry) && (entry.id ?? entry.name);
    const id = typeof key === 'string' ? key : '';
    // An entry keeps its secrets when the list is sorted anew; without an id or name of its own it goes by its place.
    const name = id && !named.has(id) ? id : `#${index}`;
    named.add(name);
    const mapped = mapSecrets(entry, shape, `${path}/${name}`, change);
    changed ||= mapped !== entry;
    return mapped;
  });
  return changed ? entries : list;
}
