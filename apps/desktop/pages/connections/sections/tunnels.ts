/*
 * Describes how tunnels are listed, drafted, saved and edited in the connection manager. The type
 * steers most of it: a Dynamic tunnel has no target, so its form, its table cell and its saved
 * record all leave the target port out. The same default address and ports serve new drafts, blank
 * fields and the table.
 */
import type { SavedTunnel } from '@tovrel/shared/settings/settings.ts';
import { Server, Shield, Waypoints } from 'lucide-react';
import { fieldsOf } from '../form/fieldsOf.ts';
import { portOr, type WithTypedNumbers } from '../form/typedNumbers.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { connectionsOf } from '../savedLists.ts';
import { nameColumn, newId } from './common.ts';

const LOOPBACK = '127.0.0.1';
const DEFAULT_PORTS = { port: 8080, targetPort: 80 };

/**
 * While the form is open, both ports may hold what has been typed; saveDraft turns them back into
 * ports with portOr.
 */
type Draft = WithTypedNumbers<SavedTunnel, 'port' | 'targetPort'>;

export const tunnels: ConnectionManagerSectionDefinition<SavedTunnel, Draft> = {
  id: 'tunnels',
  labelKey: 'tunnels',
  icon: Waypoints,
  getEntries: (store) => connectionsOf(store).tunnels,
  createDraft: () => ({
    id: newId('tunnel'),
    name: '',
    type: 'Local',
    host: LOOPBACK,
    targetAddress: LOOPBACK,
    ...DEFAULT_PORTS,
  }),
  // A Dynamic tunnel is saved with targetPort undefined, even if the draft still holds 80 from its
  // time as Local. Its targetAddress stays in the record.
  saveDraft: (store, draft, opened) =>
    store.saveTunnel(
      {
        ...draft,
        port: portOr(draft.port, DEFAULT_PORTS.port),
        targetPort: draft.type === 'Dynamic' ? undefined : portOr(draft.targetPort, DEFAULT_PORTS.targetPort),
      },
      opened,
    ),
  deleteEntry: (store, id) => store.deleteTunnel(id),

  columns: (t) => [
    nameColumn(t),
    { header: t.connections.type, cell: ({ type }) => type, width: '56px' },
    {
      header: `${t.common.host}:${t.common.port}`,
      cell: ({ host = LOOPBACK, port }) => `${host}:${port}`,
      look: 'mono',
      width: '1.2fr',
    },
    {
      header: t.connections.targetHost,
      cell: ({ type, targetAddress = LOOPBACK, targetPort = DEFAULT_PORTS.targetPort }) =>
        type === 'Dynamic' ? t.connections.socksProxy : `${targetAddress}:${targetPort}`,
      look: 'mono',
      width: '1.2fr',
    },
  ],
  emptyText: (t) => t.connections.empty.tunnels,

  fields(form) {
    const { draft, t } = form;
    const field = fieldsOf(form);
    // Fields that do not apply leave false in the returned list, so whatever draws the form has to
    // skip such entries.
    const hasTarget = draft.type !== 'Dynamic';
    const address = { mono: true, absent: LOOPBACK };
    return [
      field.text('name', Waypoints, t.common.name),
      field.choice('type', Server, t.connections.type, {
        Local: 'Local',
        Remote: 'Remote',
        Dynamic: 'Dynamic',
      }),
      field.text('host', Server, t.common.host, address),
      field.port('port', Server, t.common.port, { absent: DEFAULT_PORTS.port }),
      hasTarget && field.text('targetAddress', Server, t.connections.targetHost, address),
      hasTarget &&
        field.port('targetPort', Server, t.connections.targetPort, { absent: DEFAULT_PORTS.targetPort }),
      !hasTarget && { control: 'note', icon: Shield, label: t.connections.socksProxy },
    ];
  },
};
