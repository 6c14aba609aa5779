/*
 * Describes how WinRM connections are listed, drafted, saved, opened and edited in the connection
 * manager. Transport and port are tied together: choosing a transport in the form also sets the
 * port through portFor. A port left blank falls back to the HTTP one when saved.
 */
import type { SavedWinrmConnection } from '@tovrel/shared/settings/settings.ts';
import { MonitorCog, Shield } from 'lucide-react';
import type { ChoiceField } from '../form/Field.ts';
import { fieldsOf } from '../form/fieldsOf.ts';
import { portOr, type WithTypedNumbers } from '../form/typedNumbers.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { connectionsOf } from '../savedLists.ts';
import { addressColumns, newId, userColumn } from './common.ts';

const HTTP_PORT = 5985;
const HTTPS_PORT = 5986;

type Draft = WithTypedNumbers<SavedWinrmConnection, 'port'>;

export const winrm: ConnectionManagerSectionDefinition<SavedWinrmConnection, Draft> = {
  id: 'winrm',
  labelKey: 'winrm',
  icon: MonitorCog,
  getEntries: (store) => connectionsOf(store).winrm,
  createDraft: () => ({
    id: newId('winrm'),
    name: '',
    host: '',
    port: HTTP_PORT,
    username: 'Administrator',
    password: '',
    transport: 'psrp',
    auth: 'ntlm',
  }),
  saveDraft: (store, draft, opened) =>
    store.saveWinrmConnection({ ...draft, port: portOr(draft.port, HTTP_PORT) }, opened),
  deleteEntry: (store, id) => store.deleteWinrmConnection(id),
  open: (store, id) => store.createWinrmTab(id),

  columns: (t) => [...addressColumns(t), userColumn(t)],
  emptyText: (t) => t.connections.empty.winrm,

  fields(form) {
    const { draft, change, t } = form;
    const texts = t.connections.winrmForm;
    const field = fieldsOf(form);
    // Built ahead of the list because the entry below wraps its onChange and still needs the
    // original.
    const transport = field.choice('transport', Shield, texts.transport, texts.transports);
    return [
      field.text('name', MonitorCog, t.common.name),
      field.text('host', MonitorCog, t.common.host, { mono: true }),
      field.port('port', MonitorCog, t.common.port, { absent: HTTP_PORT }),
      field.text('username', MonitorCog, t.common.user),
      field.text('password', MonitorCog, t.common.password, { masked: true }),
      field.optionalText('domain', MonitorCog, texts.domain),
      {
        ...transport,
        // Replaces the handler that came with the spread, so it has to call that one itself, or
        // the chosen transport would not be stored. The port is worked out from the draft as last
        // rendered.
        onChange(chosen) {
          transport.onChange(chosen);
          change({ port: portFor(chosen, draft.port) });
        },
      } satisfies ChoiceField,
      field.choice('auth', Shield, t.connections.authentication, texts.auths),
    ];
  },
};

/** PowerShell Remoting runs on either port; plain HTTP cannot connect to that of HTTPS. */
function portFor(transport: string, port: Draft['port']): Draft['port'] {
  // HTTPS overrides whatever port was there, a custom 8080 included.
  if (transport === 'https') return HTTPS_PORT;
  // Number() lets a typed "5986" count like the number. Going from https to http thus gives 5985,
  // while 8080 stays 8080.
  if (transport === 'http' && Number(port) === HTTPS_PORT) return HTTP_PORT;
  // Other transports keep the port they find, 5986 included; an empty one becomes 5985.
  return port || HTTP_PORT;
}
