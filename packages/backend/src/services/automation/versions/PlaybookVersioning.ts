/*
 * Keeps a growing list of versions for each playbook id and hands out clones of its records. A
 * definition passes the lint before it is numbered, hashed and appended, and a rollback takes the
 * same way through saving, so history is added to and not rewritten. Reads and diffs go through
 * one lookup that treats an unknown id as an empty list.
 */
import { hash } from 'node:crypto';
import { present } from '../../../util/present.ts';
import { diffText } from './diffText.ts';
import { lintPlaybook } from './lintPlaybook.ts';

export interface PlaybookVersionRecord {
  /** Counts from 1 for each playbook id. */
  version: number;
  hash: string;
  savedAt: number;
  def: object;
  comment?: string;
}

/**
 * The first 16 hex digits of the SHA-256 of the JSON text. The order of members counts: {a, b} and
 * {b, a} get different hashes.
 */
export function hashDef(def: unknown): string {
  return hash('sha256', JSON.stringify(def)).slice(0, 16);
}

/** Numbered versions of playbook definitions, in memory and apart from the catalogue. Readers get copies. */
export class PlaybookVersioning {
  readonly #versions = new Map<string, PlaybookVersionRecord[]>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  /** Fails for a definition with lint errors. */
  save(playbookId: string, def: unknown, comment?: string): PlaybookVersionRecord {
    if (!playbookId) throw new Error('save needs a playbookId');
    // Warnings pass. The lint itself throws a TypeError for members of a wrong type; either way
    // nothing has been stored yet.
    const errors = lintPlaybook(def).filter(({ severity }) => severity === 'error');
    if (errors.length > 0) {
      throw new Error(`playbook failed lint: ${errors.map(({ message }) => message).join('; ')}`);
    }
    const versions = this.#stored(playbookId);
    // The number follows from the length of the list, which holds because no record is ever taken
    // out. The trip through JSON cuts the definition loose from the caller's object, so later
    // changes to that do not reach the stored version.
    const record: PlaybookVersionRecord = present({
      version: versions.length + 1,
      hash: hashDef(def),
      savedAt: this.#now(),
      def: JSON.parse(JSON.stringify(def)) as object,
      comment,
    });
    this.#versions.set(playbookId, [...versions, record]);
    return structuredClone(record);
  }

  history(playbookId: string): PlaybookVersionRecord[] {
    return structuredClone(this.#stored(playbookId));
  }

  latest(playbookId: string): PlaybookVersionRecord | undefined {
    return structuredClone(this.#stored(playbookId).at(-1));
  }

  get(playbookId: string, version: number): PlaybookVersionRecord | undefined {
    return structuredClone(this.#stored(playbookId).find((record) => record.version === version));
  }

  /** Saves an older definition again, as the newest version. */
  rollback(playbookId: string, toVersion: number, comment?: string): PlaybookVersionRecord {
    // This is already a clone, and saving lints it again, so a rollback fails if the older
    // definition no longer passes.
    const older = this.get(playbookId, toVersion);
    if (!older) throw new Error(`no version ${toVersion} for playbook ${playbookId}`);
    return this.save(playbookId, older.def, comment ?? `rollback to v${toVersion}`);
  }

  diff(playbookId: string, aVersion: number, bVersion: number): string {
    const [a, b] = [this.get(playbookId, aVersion), this.get(playbookId, bVersion)];
    if (!a || !b) throw new Error(`diff needs both versions (${aVersion}, ${bVersion})`);
    // Indented JSON puts members on lines of their own, which lets a comparison by lines show
    // single changes.
    return diffText(
      JSON.stringify(a.def, null, 2),
      JSON.stringify(b.def, null, 2),
      `v${aVersion}`,
      `v${bVersion}`,
    );
  }

  #stored(playbookId: string): PlaybookVersionRecord[] {
    return this.#versions.get(playbookId) ?? [];
  }
}
