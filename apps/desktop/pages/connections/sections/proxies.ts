/*
 * Defines the proxies section and warns, before a deletion, of the ssh entries that depend on the
 * proxy. The port has a looser type in the draft than in the store, and saveDraft settles it on
 * the way. Ssh entries refer to a proxy by id, either their own or that of a jump host inside
 * them, so the check has to follow the whole chain.
 */
import type { SavedJumpHost, SavedProxy } from '@tovrel/shared/settings/settings.ts';
import { savedConnectionTitle } from '@tovrel/shared/terminals/savedConnectionTabs.ts';
import { Lock, Server, Shield } from 'lucide-react';
import { fieldsOf } from '../form/fieldsOf.ts';
import { portOr, type WithTypedNumbers } from '../form/typedNumbers.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { connectionsOf } from '../savedLists.ts';
import { addressColumns, newId } from './common.ts';

/**
 * One value for the new draft, the form field and the fallback on saving, so that the three agree.
 */
const DEFAULT_PORT = 1080;

function goesThrough(id: string, { proxyId, jumpHost }: SavedJumpHost): boolean {
  // Looks at the entry, then at its jump host, then at that one's jump host, and ends at the first
  // match or where no jumpHost is left.
  return proxyId === id || (jumpHost !== undefined && goesThrough(id, jumpHost));
}

export const proxies: ConnectionManagerSectionDefinition<SavedProxy, WithTypedNumbers<SavedProxy, 'port'>> = {
  id: 'proxies',
  labelKey: 'proxy',
  icon: Shield,
  getEntries: (store) => connectionsOf(store).proxies,
  createDraft: () => ({
    id: newId('proxy'),
    name: '',
    type: 'socks5',
    host: '',
    port: DEFAULT_PORT,
    username: '',
    password: '',
  }),
  // The port stands after the spread, so the settled number replaces the typed one.
  saveDraft: (store, draft, opened) =>
    store.saveProxy({ ...draft, port: portOr(draft.port, DEFAULT_PORT) }, opened),
  deleteEntry: (store, id) => store.deleteProxy(id),
  deleteWarning(store, id) {
    const users = connectionsOf(store).ssh.filter((entry) => goesThrough(id, entry));
    // Undefined means that there is nothing to warn of.
    if (users.length === 0) return undefined;
    return store.i18n.t.connections.proxyInUse(users.map(savedConnectionTitle).join(', '));
  },

  columns: (t) => [
    ...addressColumns(t),
    { header: t.connections.type, cell: ({ type }) => type, width: '52px' },
  ],
  emptyText: (t) => t.connections.empty.proxies,

  fields(form) {
    const { t } = form;
    const field = fieldsOf(form);
    return [
      field.text('name', Shield, t.common.name),
      field.choice('type', Server, t.connections.type, { socks5: 'SOCKS5', http: 'HTTP' }),
      field.text('host', Server, t.common.host, { mono: true }),
      field.port('port', Server, t.common.port, { absent: DEFAULT_PORT }),
      field.text('username', Shield, t.connections.username),
      field.text('password', Lock, t.common.password, { masked: true }),
    ];
  },
};
