/*
 * Defines the section for saved serial connections, which can be opened in a tab as well as
 * edited. The baud rate has a looser type in the draft, and saveDraft turns it into the number
 * that the store takes. Data bits and stop bits have no field in the form, so they are saved as
 * the draft holds them.
 */
import type { SavedSerialConnection } from '@tovrel/shared/settings/settings.ts';
import { Cable, Pencil, Shield } from 'lucide-react';
import { fieldsOf } from '../form/fieldsOf.ts';
import { numberOr, type WithTypedNumbers } from '../form/typedNumbers.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { connectionsOf } from '../savedLists.ts';
import { groupField, nameColumn, newId } from './common.ts';

const DEFAULT_BAUD_RATE = 9600;

type Draft = WithTypedNumbers<SavedSerialConnection, 'baudRate'>;

export const serial: ConnectionManagerSectionDefinition<SavedSerialConnection, Draft> = {
  id: 'serial',
  labelKey: 'serial',
  icon: Cable,
  getEntries: (store) => connectionsOf(store).serial,
  // A new entry starts as what is commonly written 8N1: 8 data bits, no parity, 1 stop bit.
  createDraft: () => ({
    id: newId('serial'),
    name: '',
    path: '/dev/ttyUSB0',
    baudRate: DEFAULT_BAUD_RATE,
    dataBits: 8,
    parity: 'none',
    stopBits: 1,
    flowControl: 'none',
  }),
  // baudRate stands after the spread, so the settled number wins over the typed value, with 9600
  // as the fallback.
  saveDraft: (store, draft, opened) =>
    store.saveSerialConnection({ ...draft, baudRate: numberOr(draft.baudRate, DEFAULT_BAUD_RATE) }, opened),
  deleteEntry: (store, id) => store.deleteSerialConnection(id),
  // Hands over the id alone, so the values of an open draft have no part in it.
  open: (store, id) => store.createSerialTab(id),

  columns: (t) => [
    nameColumn(t),
    { header: t.connections.serialForm.pathColumn, cell: ({ path }) => path, look: 'mono' },
    {
      header: t.connections.serialForm.baudColumn,
      cell: ({ baudRate }) => baudRate,
      look: 'figure',
      width: '60px',
    },
  ],
  emptyText: (t) => t.connections.empty.serial,

  fields(form) {
    const { t } = form;
    const texts = t.connections.serialForm;
    const field = fieldsOf(form);
    return [
      field.text('name', Cable, t.common.name),
      field.text('path', Cable, texts.path, { mono: true }),
      field.text('baudRate', Cable, texts.baudRate, { absent: DEFAULT_BAUD_RATE }),
      field.choice('parity', Shield, texts.parity, texts.parities),
      field.choice('flowControl', Shield, texts.flowControl, texts.flowControls),
      groupField(form),
      field.optionalText('notes', Pencil, texts.notes, { lines: 2 }),
    ];
  },
};
