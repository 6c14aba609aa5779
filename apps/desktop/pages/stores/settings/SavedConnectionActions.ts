import type { SavedConnections, SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import { importPuttyReg, withUniqueId } from '@tovrel/shared/terminals/puttyExport.ts';
import { removeById, withSavedEntry } from './entryLists.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

type ListName = keyof SavedConnections;
type EntryOf<List extends ListName> = SavedConnections[List][number];

/** Saves and deletes saved connections, proxies and tunnels. Open tabs keep what they were opened with. */
export class SavedConnectionActions {
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
  }

  /** `opened` is the entry as the form began with it; without it, the one that the window holds now. */
  saver<List extends ListName>(list: List) {
    return (entry: EntryOf<List>, opened?: EntryOf<List>): Promise<unknown> => {
      const held: EntryOf<List>[] = this.#copy.settings?.connections[list] ?? [];
      const before = opened ?? held.find(({ id }) => id === entry.id);
      return this.#edit(list, (entries) => withSavedEntry(entries, entry, before));
    };
  }

  deleter(list: ListName) {
    return (id: string): Promise<unknown> => this.#edit(list, (entries) => removeById(entries, id));
  }

  /** Adds the SSH sessions of a registry export whose names are not saved yet, and answers how many. */
  readonly importPuttySessions = async (text: string): Promise<number> => {
    const sessions = parsePuttyRegClient(text);
    const withSessions = (saved: SavedSshConnection[]) => {
      const names = new Set(saved.map(({ name }) => name));
      const ssh = [...saved];
      for (const session of sessions) if (!names.has(session.name)) ssh.push(withUniqueId(session, ssh));
      return ssh;
    };
    const { connections: before } = await this.#copy.editBackend(({ connections }) => ({
      connections: { ssh: withSessions(connections.ssh) },
    }));
    return withSessions(before.ssh).length - before.ssh.length;
  };

  #edit<List extends ListName>(list: List, change: (entries: EntryOf<List>[]) => EntryOf<List>[]) {
    return this.#copy.editBackend(({ connections }) => ({
      connections: { [list]: change(connections[list]) },
    }));
  }
}

/** A window imports where to connect, never a password. */
function parsePuttyRegClient(text: string): SavedSshConnection[] {
  return importPuttyReg(text).map(({ password: _password, ...entry }) => entry);
}
