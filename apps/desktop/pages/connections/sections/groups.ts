/*
 * Defines the groups section: where its entries come from, what a new one holds, and how list and
 * form show it. Groups form a tree through parentId, where null marks a group without a parent, so
 * both the column and the form field look up names in the same catalogue.
 */
import type { AutomationGroup } from '@tovrel/shared/automation/automation.ts';
import { FolderTree } from 'lucide-react';
import type { ChoiceField } from '../form/Field.ts';
import { allBut, byName, fieldsOf } from '../form/fieldsOf.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';
import { nameColumn, newId } from './common.ts';

export const groups: ConnectionManagerSectionDefinition<AutomationGroup> = {
  id: 'groups',
  labelKey: 'groups',
  icon: FolderTree,
  getEntries: (store) => catalogueOf(store).groups,
  createDraft: () => ({ id: newId('grp'), name: '', parentId: null }),
  saveDraft: (store, draft, opened) => store.saveGroup(draft, opened),
  deleteEntry: (store, id) => store.deleteGroup(id),

  columns: (t, store) => [
    nameColumn(t),
    {
      header: t.connections.groupForm.parent,
      // An id that matches no group shows the dash, just as null does.
      cell: ({ parentId }) => catalogueOf(store).groups.find(({ id }) => id === parentId)?.name ?? '—',
    },
  ],
  emptyText: (t) => t.connections.empty.groups,

  fields(form) {
    const { draft, change, t, store } = form;
    const { parent, noParent, withParent } = t.connections.groupForm;
    const field = fieldsOf(form);
    // Leaves the group itself out, so that it cannot be picked as its own parent.
    const others = allBut(draft, catalogueOf(store).groups);
    return [
      field.text('name', FolderTree, t.common.name),
      {
        ...field.optionalChoice('parentId', FolderTree, parent, noParent, byName(others, withParent)),
        // Stands after the spread, so this handler wins. The empty id becomes null, as in a new
        // draft.
        onChange: (id) => change({ parentId: id || null }),
      } satisfies ChoiceField,
    ];
  },
};
