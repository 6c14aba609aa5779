/*
 * Defines the scripts section, whose entries are named commands that may span several lines. The
 * list shows one short line of each, while the form edits the whole text. Tags start empty and
 * have no field here, so they are saved as the draft holds them.
 */
import type { AutomationScript } from '@tovrel/shared/automation/automation.ts';
import { Pencil, Route, SquareTerminal } from 'lucide-react';
import { fieldsOf } from '../form/fieldsOf.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { catalogueOf } from '../savedLists.ts';
import { nameColumn, newId } from './common.ts';

const LISTED_COMMAND_LENGTH = 40;

export const scripts: ConnectionManagerSectionDefinition<AutomationScript> = {
  id: 'scripts',
  labelKey: 'scripts',
  icon: Route,
  getEntries: (store) => catalogueOf(store).scripts,
  createDraft: () => ({ id: newId('scr'), name: '', command: '', description: '', tags: [] }),
  saveDraft: (store, draft, opened) => store.saveScript(draft, opened),
  deleteEntry: (store, id) => store.deleteScript(id),

  columns: (t) => [
    nameColumn(t),
    {
      header: t.connections.command,
      // Cuts before it splits, so a long script is not split as a whole. A first line "cd /srv" is
      // shown in full, one of 60 characters only up to the 40th.
      cell: ({ command }) => command.slice(0, LISTED_COMMAND_LENGTH).split('\n')[0],
      look: 'mono',
      width: '1.5fr',
    },
  ],
  emptyText: (t) => t.connections.empty.scripts,

  fields(form) {
    const { t } = form;
    const field = fieldsOf(form);
    return [
      field.text('name', Route, t.common.name),
      field.text('command', SquareTerminal, t.connections.commands, { mono: true, lines: 8 }),
      field.text('description', Pencil, t.connections.description),
    ];
  },
};
