/*
 * Defines the ssh section: saved connections with their login, proxy, jump host and tunnels.
 * Proxy, group and tunnels are kept as ids, but a jump host is a whole copy of another entry
 * inside this one. The draft may hold a typed port, which saveDraft settles before the store gets
 * the entry. The fields are built from the draft, so the chosen login method decides which
 * credentials the form asks for.
 */
import type { SavedSshConnection } from '@tovrel/shared/settings/settings.ts';
import type { SshEndpointConfig } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { Info, KeyRound, Lock, Pencil, Server, Shield, Waypoints } from 'lucide-react';
import type { ChoiceField, Field, Form } from '../form/Field.ts';
import { allBut, byName, fieldsOf } from '../form/fieldsOf.ts';
import { portOr, type WithTypedNumbers } from '../form/typedNumbers.ts';
import type { ConnectionManagerSectionDefinition } from '../SectionDefinition.ts';
import { connectionsOf } from '../savedLists.ts';
import { addressColumns, groupField, newId, userColumn } from './common.ts';

/**
 * Serves the entry's own port and that of its jump host alike.
 */
const DEFAULT_PORT = 22;

type Draft = WithTypedNumbers<SavedSshConnection, 'port'>;

export const ssh: ConnectionManagerSectionDefinition<SavedSshConnection, Draft> = {
  id: 'ssh',
  labelKey: 'ssh',
  icon: Server,
  importsPutty: true,
  getEntries: (store) => connectionsOf(store).ssh,
  createDraft: () => ({
    id: newId('ssh'),
    name: '',
    host: '',
    port: DEFAULT_PORT,
    username: '',
    authMethod: 'password',
    password: '',
    privateKey: '',
    privateKeyPath: '',
    passphrase: '',
  }),
  // Takes jumpHost out first, so that the rest can be spread without it. If there is none, the
  // last spread adds nothing, and the saved entry has no jumpHost key instead of one set to
  // undefined. Whatever is not 'privateKey' is saved as 'password', the same split that
  // credentialFields makes, so the method saved is the one whose fields were shown.
  saveDraft: (store, { jumpHost, ...draft }, opened) =>
    store.saveSshConnection(
      {
        ...draft,
        port: portOr(draft.port, DEFAULT_PORT),
        authMethod: draft.authMethod === 'privateKey' ? 'privateKey' : 'password',
        ...(jumpHost && { jumpHost: { ...jumpHost, port: portOr(jumpHost.port, DEFAULT_PORT) } }),
      },
      opened,
    ),
  deleteEntry: (store, id) => store.deleteSshConnection(id),
  open: (store, id) => store.createSshTab(id),

  columns: (t) => [...addressColumns(t), userColumn(t)],
  emptyText: (t) => t.connections.empty.ssh,

  fields(form) {
    const { draft, change, t, store } = form;
    const { proxies, tunnels } = connectionsOf(store);
    const { proxy, none, sshForm: texts } = t.connections;
    const field = fieldsOf(form);
    return [
      field.text('name', Server, t.common.name),
      field.text('host', Server, t.common.host, { mono: true }),
      field.port('port', Server, t.common.port, { absent: DEFAULT_PORT }),
      field.text('username', Server, t.common.user),
      field.choice('authMethod', KeyRound, t.connections.authentication, texts.authMethods),
      ...credentialFields(form),
      field.optionalChoice('proxyId', Shield, proxy, none(proxy), byName(proxies)),
      jumpHostField(form),
      {
        ...field.choice('algorithmsPreset', Shield, texts.algorithms, texts.algorithmsPresets),
        // Only 'legacy' and 'cisco' are stored. Another choice clears the property, so the default
        // is kept as its absence.
        onChange: (preset) =>
          change({ algorithmsPreset: preset === 'legacy' || preset === 'cisco' ? preset : undefined }),
      } satisfies ChoiceField,
      {
        control: 'note',
        icon: Info,
        label: draft.algorithmsPreset === 'cisco' ? texts.forDevices : texts.forShells,
      },
      field.optionalText('termType', Server, texts.termType),
      groupField(form),
      field.optionalText('notes', Pencil, texts.notes, { lines: 2 }),
      {
        control: 'ticks',
        icon: Waypoints,
        label: t.connections.tunnels,
        options: byName(tunnels),
        emptyText: texts.noTunnels,
        ticked: draft.tunnelIds ?? [],
        // The ticked ids replace the whole list, and an entry without tunnelIds starts from an
        // empty one.
        onChange: (tunnelIds: string[]) => change({ tunnelIds }),
      },
    ];
  },
};

/** The fields of the other method are only hidden: they stay in the entry. */
function credentialFields(form: Form<Draft>): Field[] {
  const { common } = form.t;
  const field = fieldsOf(form);
  // Also holds for a draft with no method or an unknown one, which gets the password field.
  if (form.draft.authMethod !== 'privateKey')
    return [field.text('password', Lock, common.password, { masked: true })];
  return [
    field.text('privateKeyPath', Lock, common.privateKeyPath, { mono: true }),
    // A field of one line would turn the key's line breaks into blanks.
    field.text('privateKey', Lock, common.privateKeyInline, { masked: true, lines: 3 }),
    field.text('passphrase', Lock, common.passphrase, { masked: true }),
  ];
}

/** The draft takes a copy of the chosen entry, which later changes of that entry do not reach. */
function jumpHostField({ draft, change, t, store }: Form<Draft>): ChoiceField {
  const { jumpHost: label, none } = t.connections;
  // Leaves the entry itself out, so that it cannot become its own jump host.
  const others = allBut(draft, connectionsOf(store).ssh);
  // The id is optional in this type: it comes along with a copied entry and tells the choice which
  // one is selected.
  const copy: (SshEndpointConfig & { id?: string }) | undefined = draft.jumpHost;
  return {
    control: 'choice',
    icon: Waypoints,
    label,
    value: copy ? copy.id : '',
    options: [
      { value: '', label: none(label) },
      ...others.map(({ id, name, host }) => ({ value: id, label: name || host })),
    ],
    // The clone shares no object with the stored entry, and brings along a jump host that the
    // chosen entry has itself. For the empty choice find gives undefined, which structuredClone
    // returns as it is, so the jump host is cleared.
    onChange: (chosen) => change({ jumpHost: structuredClone(others.find(({ id }) => id === chosen)) }),
  };
}
