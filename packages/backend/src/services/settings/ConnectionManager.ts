/*
 * Creates, updates, deletes and lists the saved SSH, WinRM and serial connections in the settings.
 * The public methods only fix the kind; the private generic ones do the work, and each change runs
 * through `#change`, which hands the current list to a callback and stores what comes back.
 * Whether that is the same array or a new one decides if anything is written and announced. No
 * list is kept here between calls.
 */
import type {
  BackendSettings,
  SavedConnections,
  SavedSerialConnection,
  SavedSshConnection,
  SavedWinrmConnection,
} from '@tovrel/shared/settings/settings.ts';
import { createRecordId } from '../../util/createRecordId.ts';
import { present } from '../../util/present.ts';
import { DEFAULT_BACKEND_SETTINGS } from './defaultSettings.ts';
import { changeSettings, type SettingsAccess } from './SettingsAccess.ts';

/**
 * The keys serve as members of the stored connections and as the kind given to `createRecordId`,
 * so renaming one changes where entries are looked up.
 */
interface ManagedLists {
  ssh: SavedSshConnection;
  winrm: SavedWinrmConnection;
  serial: SavedSerialConnection;
}

/**
 * `satisfies` makes a kind without a title a compile error, while `as const` keeps the exact
 * words.
 */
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

  /** The same connections, in which changes can be tried without storing them. */
  draft(): ConnectionManager {
    // The draft's changes replace this variable alone. Its access has no listeners, so nobody is
    // told of them, and a later change in the real settings does not show here.
    let settings = this.#access.getSettings();
    return new ConnectionManager({
      getSettings: () => settings,
      setSettings: ({ connections }) => {
        settings = { ...settings, connections: { ...readLists(settings), ...connections } };
      },
    });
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

  #list<K extends keyof ManagedLists>(kind: K): ManagedLists[K][] {
    return readLists(this.#access.getSettings())[kind] as ManagedLists[K][];
  }

  #create<K extends keyof ManagedLists>(kind: K, entry: NewConnection<ManagedLists[K]>): ManagedLists[K] {
    // `||` rather than `??`: an empty id is replaced as well as a missing one.
    const stored = { ...entry, id: entry.id || createRecordId(kind) } as ManagedLists[K];
    this.#change(kind, (list) => [...list, stored]);
    return stored;
  }

  #update<K extends keyof ManagedLists>(kind: K, entry: ConnectionUpdate<ManagedLists[K]>): ManagedLists[K] {
    let stored: ManagedLists[K] | undefined;
    this.#change(kind, (list) => {
      // For an unknown id the index is -1 and `list[-1]` is undefined, so the error leaves before
      // anything is stored or announced.
      const index = list.findIndex(({ id }) => id === entry.id);
      const former = list[index];
      if (!former) {
        throw new Error(`No saved ${LIST_TITLES[kind]} connection with id "${entry.id}" to update.`);
      }
      // `present` drops members that are undefined, so these keep their former values instead of
      // erasing them.
      stored = { ...former, ...present(entry) };
      return list.with(index, stored);
    });
    // The callback has run by now, since `changeSettings` calls it synchronously, and it either
    // sets `stored` or throws.
    return stored!;
  }

  #delete(kind: keyof ManagedLists, id: string): boolean {
    let isFound = false;
    this.#change(kind, (list) => {
      const kept = list.filter((entry) => entry.id !== id);
      // With ids a, b, a, deleting a keeps 1 of 3 entries and counts as found. Without a match the
      // original array goes back, because `filter` makes a new one even when it drops nothing.
      isFound = kept.length < list.length;
      return isFound ? kept : list;
    });
    return isFound;
  }

  /** The same list back writes nothing. */
  #change<K extends keyof ManagedLists>(
    kind: K,
    change: (list: ManagedLists[K][]) => ManagedLists[K][],
  ): void {
    changeSettings(this.#access, (settings) => {
      const lists = readLists(settings);
      const list = lists[kind] as ManagedLists[K][];
      const changed = change(list);
      // Compared by identity, not by content: a callback must return a new array for its change to
      // count, and must not alter the one it receives.
      return changed === list ? undefined : { connections: { ...lists, [kind]: changed } };
    });
  }
}

/** Every list, also those that the settings lack. */
function readLists({ connections }: BackendSettings): SavedConnections {
  return { ...DEFAULT_BACKEND_SETTINGS.connections, ...connections };
}
