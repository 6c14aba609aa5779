import type { AutomationBlock } from '@tovrel/shared/settings/settings.ts';
import { removeById, withSavedEntry } from './entryLists.ts';
import type { SettingsCopy } from './SettingsCopy.ts';

type ListName = Exclude<keyof AutomationBlock, 'deviceMemory'>;
type EntryOf<List extends ListName> = NonNullable<AutomationBlock[List]>[number];

/** Saves and deletes entries of the automation catalogue. Entries that name a deleted one keep naming it. */
export class CatalogueActions {
  readonly #copy: SettingsCopy;

  constructor(copy: SettingsCopy) {
    this.#copy = copy;
  }

  /** Puts whole lists in the place of the stored ones. */
  readonly saveAutomationSlice = (lists: Partial<AutomationBlock>): Promise<void> =>
    this.#copy.writeBackend({ automation: lists });

  /**
   * A field that the entry lacks stays as it is stored, such as the stamp of the last run; one that it gives as
   * undefined is removed. `opened` is the entry as the form began with it; without it, the one that the window holds.
   */
  saver<List extends ListName>(list: List) {
    return (entry: EntryOf<List>, opened?: EntryOf<List>): Promise<unknown> => {
      const before =
        opened ?? entriesOf(this.#copy.settings?.automation, list).find(({ id }) => id === entry.id);
      return this.#edit(list, (entries) => withSavedEntry(entries, { ...before, ...entry }, before));
    };
  }

  deleter(list: Exclude<ListName, 'groups'>) {
    return (id: string): Promise<unknown> => this.#edit(list, (entries) => removeById(entries, id));
  }

  /** The group's own sub-groups move to the top level. */
  readonly deleteGroup = (id: string): Promise<unknown> =>
    this.#edit('groups', (groups) =>
      removeById(groups, id).map((group) => (group.parentId === id ? { ...group, parentId: null } : group)),
    );

  #edit<List extends ListName>(list: List, change: (entries: EntryOf<List>[]) => EntryOf<List>[]) {
    return this.#copy.editBackend(({ automation }) => ({
      automation: { [list]: change(entriesOf(automation, list)) },
    }));
  }
}

function entriesOf<List extends ListName>(
  automation: AutomationBlock | undefined,
  list: List,
): EntryOf<List>[] {
  // A client may have stored a number as an id; every reader of the catalogue knows that entry by the text.
  return ((automation?.[list] ?? []) as EntryOf<List>[]).map((entry) =>
    typeof entry.id === 'number' ? { ...entry, id: String(entry.id) } : entry,
  );
}
