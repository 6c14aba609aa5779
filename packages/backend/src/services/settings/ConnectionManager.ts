import type {
  SavedConnections,
  SavedSerialConnection,
  SavedSshConnection,
  SavedWinrmConnection,
} from '@tovrel/shared/settings/settings.ts';
import { createRecordId } from '../../util/createRecordId.ts';
import { present } from '../../util/present.ts';
import { appendOrNothing } from './appendOrNothing.ts';
import { DEFAULT_BACKEND_SETTINGS } from './defaultSettings.ts';
import { changeSettings, type SettingsAccess } from './SettingsAccess.ts';

interface ManagedLists {
  ssh: SavedSshConnection;
  winrm: SavedWinrmConnection;
  serial: SavedSerialConnection;
}

const LIST_TITLES = { ssh: 'SSH', winrm: 'WinRM', serial: 'serial' } as const satisfies Record<
  keyof ManagedLists,
  string
>;

/** An entry that may still lack its id. */
export type NewConnection<T> = Omit<T, 'id'> & { id?: string };

/** Some members of an entry; those that it lacks keep their values. */
export type ConnectionUpdate<T> = Partial<T> & { id: string };

/** The one way by which the agent changes the user's saved connections. */
export class ConnectionManager {
  readonly #access: SettingsAccess;

  constructor(access: SettingsAccess) {
    this.#access = access;
  }

  listSsh(): readonly SavedSshConnection[] {
    return this.#list('ssh');
  }

  createSsh(entry: NewConnection<SavedSshConnection>): SavedSshConnection {
    return this.#create('ssh', entry);
  }

  updateSsh(entry: ConnectionUpdate<SavedSshConnection>): SavedSshConnection {
    return this.#update('ssh', entry);
  }

  deleteSsh(id: string): boolean {
    return this.#delete('ssh', id);
  }

  listWinrm(): readonly SavedWinrmConnection[] {
    return this.#list('winrm');
  }

  createWinrm(entry: NewConnection<SavedWinrmConnection>): SavedWinrmConnection {
    return this.#create('winrm', entry);
  }

  updateWinrm(entry: ConnectionUpdate<SavedWinrmConnection>): SavedWinrmConnection {
    return this.#update('winrm', entry);
  }

  deleteWinrm(id: string): boolean {
    return this.#delete('winrm', id);
  }

  listSerial(): readonly SavedSerialConnection[] {
    return this.#list('serial');
  }

  createSerial(entry: NewConnection<SavedSerialConnection>): SavedSerialConnection {
    return this.#create('serial', entry);
  }

  updateSerial(entry: ConnectionUpdate<SavedSerialConnection>): SavedSerialConnection {
    return this.#update('serial', entry);
  }

  deleteSerial(id: string): boolean {
    return this.#delete('serial', id);
  }

  /** Every list, also those that the settings lack. */
  get #lists(): SavedConnections {
    return { ...DEFAULT_BACKEND_SETTINGS.connections, ...this.#access.getSettings().connections };
  }

  #list<K extends keyof ManagedLists>(kind: K): ManagedLists[K][] {
    return this.#lists[kind] as ManagedLists[K][];
  }

  #create<K extends keyof ManagedLists>(kind: K, entry: NewConnection<ManagedLists[K]>): ManagedLists[K] {
    const stored = { ...entry, id: entry.id || createRecordId(kind) } as ManagedLists[K];
    appendOrNothing(this.#list(kind), stored, (list) => this.#commit(kind, list));
    return stored;
  }

  #update<K extends keyof ManagedLists>(kind: K, entry: ConnectionUpdate<ManagedLists[K]>): ManagedLists[K] {
    const list = this.#list(kind);
    const index = list.findIndex(({ id }) => id === entry.id);
    const former = list[index];
    if (!former) {
      throw new Error(`No saved ${LIST_TITLES[kind]} connection with id "${entry.id}" to update.`);
    }
    const stored = { ...former, ...present(entry) };
    this.#commit(kind, list.with(index, stored));
    return stored;
  }

  #delete(kind: keyof ManagedLists, id: string): boolean {
    const list = this.#list(kind);
    const kept = list.filter((entry) => entry.id !== id);
    if (kept.length === list.length) return false;
    this.#commit(kind, kept);
    return true;
  }

  #commit<K extends keyof ManagedLists>(kind: K, list: ManagedLists[K][]): void {
    changeSettings(this.#access, { connections: { ...this.#lists, [kind]: list } });
  }
}
