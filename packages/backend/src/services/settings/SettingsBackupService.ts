import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';

const BACKUP_PREFIX = 'settings-backup-';
const BACKUP_SUFFIX = '.json';
const BACKUP_NAME = new RegExp(
  `^${BACKUP_PREFIX}(\\d{4})(\\d\\d)(\\d\\d)-(\\d\\d)(\\d\\d)(\\d\\d)\\${BACKUP_SUFFIX}$`,
);
const DEFAULT_KEEP = 20;

/** The files behind the backups; `write` also makes the running settings service take up the text. */
export interface SettingsBackupFiles {
  read(): string;
  write(text: string): void;
  listBackups(): string[];
  readBackup(name: string): string;
  writeBackup(name: string, text: string): void;
  deleteBackup(name: string): void;
}

export interface SettingsBackupOptions {
  /** How many backups stay. */
  keep?: number;
  now?: () => Date;
}

export interface SettingsBackup {
  name: string;
  at: Date;
  /** Length of the text. */
  size: number;
}

export type SettingsReplacement = { ok: true } | { ok: false; error: string };

/** Keeps the latest versions of the settings text and puts one of them, or an imported text, in its place. */
export class SettingsBackupService {
  readonly #files: SettingsBackupFiles;
  readonly #keep: number;
  readonly #now: () => Date;

  constructor(
    files: SettingsBackupFiles,
    { keep = DEFAULT_KEEP, now = () => new Date() }: SettingsBackupOptions = {},
  ) {
    this.#files = files;
    this.#keep = keep;
    this.#now = now;
  }

  backup(): SettingsBackup {
    const text = this.#files.read();
    const at = this.#now();
    const name = backupNameFor(this.#freeSecond(at));
    this.#files.writeBackup(name, text);
    this.rotate();
    return { name, at, size: text.length };
  }

  /** Removes the oldest backups beyond the number that stays, and answers their names. */
  rotate(): string[] {
    const surplus = this.#datedBackups().slice(this.#keep);
    for (const { name } of surplus) this.#files.deleteBackup(name);
    return surplus.map(({ name }) => name).reverse();
  }

  list(): SettingsBackup[] {
    return this.#datedBackups().map(({ name, at }) => ({
      name,
      at,
      size: this.#files.readBackup(name).length,
    }));
  }

  restore(name: string): SettingsReplacement {
    if (!this.#files.listBackups().includes(name)) return { ok: false, error: `no backup named "${name}"` };
    // The safety copy may rotate this very backup away.
    return this.import(this.#files.readBackup(name));
  }

  export(): string {
    return this.#files.read();
  }

  import(content: string | undefined): SettingsReplacement {
    const text = (content ?? '').trim();
    const error = findDocumentFault(text);
    if (error) return { ok: false, error };
    this.backup();
    this.#files.write(text);
    return { ok: true };
  }

  /** Newest first; files with other names are none of ours. */
  #datedBackups(): { name: string; at: Date }[] {
    return this.#files
      .listBackups()
      .flatMap((name) => {
        const at = parseBackupName(name);
        return at ? [{ name, at }] : [];
      })
      .sort((a, b) => b.at.getTime() - a.at.getTime());
  }

  /**
   * The second that names the next backup. Several changes within one second take the seconds after it: no backup
   * replaces another, and their order stays that of the changes.
   */
  #freeSecond(at: Date): Date {
    const latest = this.#datedBackups()[0]?.at.getTime() ?? 0;
    const second = Math.floor(at.getTime() / 1000) * 1000;
    return new Date(Math.max(second, latest + 1000));
  }
}

function findDocumentFault(text: string): string | undefined {
  if (!text) return 'empty settings content';
  try {
    return isPlainObject(JSON.parse(text)) ? undefined : 'settings content must be a JSON object';
  } catch (error) {
    return `invalid JSON: ${(error as Error).message}`;
  }
}

function backupNameFor(at: Date): string {
  const [date, time] = at.toISOString().slice(0, 19).replaceAll(/[-:]/g, '').split('T');
  return `${BACKUP_PREFIX}${date}-${time}${BACKUP_SUFFIX}`;
}

/** The time in UTC that a backup's name carries, or null for any other name. */
export function parseBackupName(name: string): Date | null {
  const match = BACKUP_NAME.exec(name);
  if (!match) return null;
  const [, year, month, day, hour, minute, second] = match;
  const at = new Date(`${year}-${month}-${day}T${hour}:${minute}:${second}Z`);
  // A day that its month lacks would count as one of the next month.
  return !Number.isNaN(at.getTime()) && backupNameFor(at) === name ? at : null;
}
