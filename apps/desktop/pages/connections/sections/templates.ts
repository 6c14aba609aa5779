/*
 * Defines the templates section, whose form edits a name and a body of text. Variables and
 * versions start as empty lists and have no field, so they go to saveTemplate as the draft holds
 * them. The list shows only how many versions there are.
 */
import type { ConfigTemplate } from '@tovrel/shared/automation/automation.ts';
import { FileCode, ServerCog } from 'lucide-react';
import { fieldsOf } from '../form/fieldsOf.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';
import { nameColumn, newId } from './common.ts';

export const templates: ConnectionManagerSectionDefinition<ConfigTemplate> = {
  id: 'templates',
  labelKey: 'templates',
  icon: ServerCog,
  getEntries: (store) => catalogueOf(store).templates,
  createDraft: () => ({ id: newId('tpl'), name: '', body: '', variables: [], versions: [] }),
  saveDraft: (store, draft, opened) => store.saveTemplate(draft, opened),
  deleteEntry: (store, id) => store.deleteTemplate(id),

  columns: (t) => [
    nameColumn(t),
    {
      header: t.connections.templateForm.versions,
      // The default covers an entry stored without versions, which then counts as 0 instead of
      // failing on length.
      cell: ({ versions = [] }) => versions.length,
      look: 'figure',
      width: '64px',
    },
  ],
  emptyText: (t) => t.connections.empty.templates,

  fields(form) {
    const { t } = form;
    const field = fieldsOf(form);
    return [
      field.text('name', ServerCog, t.common.name),
      field.text('body', FileCode, t.connections.templateForm.body, { mono: true, lines: 16 }),
    ];
  },
};
