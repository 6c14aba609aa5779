/*
 * Describes the settings forms of the plugins as data, and converts between stored settings and
 * form values. `PLUGIN_PANELS` gives each block its texts and its fields. `toPluginValues` and
 * `fromPluginValues` walk the same field list in opposite directions, so a field added to the
 * table is read and written without further code. The type of a field steers both: switches,
 * passwords and plain texts each have their own rule for a missing or blank value.
 */
import { asRecord } from '@tovrel/shared/util/plainObject.ts';

export interface PluginPanelField {
  /**
   * Names the value both in the form and in the stored settings, so under a changed key the value
   * stored before is no longer found. It must be unique within its panel, as a second field with
   * the same key would overwrite the first.
   */
  key: string;
  label: string;
  /** A plain text when absent. */
  type?: 'boolean' | 'password';
  /**
   * Only a hint for the eye: a field left blank is not saved with its placeholder.
   */
  placeholder?: string;
  hint?: string;
}

export interface PluginPanelDefinition {
  /**
   * The name under which the settings belong to a plugin. `limitOfPlugin` compares such names by
   * their letters alone, in lower case, so "webIntel" matches a plugin called "web-intel"; 'nats'
   * is handled there before that comparison.
   */
  block: 'webIntel' | 'nats' | 'cindral' | 'trelk' | 'zavio' | 'veldra' | 'ostrand';
  title: string;
  description: string;
  fields: PluginPanelField[];
}

/**
 * Used just as a placeholder, so it does not become a stored default.
 */
const LOCAL_NATS = 'nats://localhost:4222';
/**
 * One object shared by the panels, so a change to it shows in each of them. With nothing stored,
 * the switch reads as on.
 */
const ENABLED: PluginPanelField = { key: 'enabled', label: 'Enabled', type: 'boolean' };
/**
 * The common start of the two mesh bridges, which spread it and add their own fields. The 'nats'
 * panel lists its fields itself, because its labels and its prefix placeholder differ.
 */
const MESH_FIELDS: PluginPanelField[] = [
  ENABLED,
  { key: 'url', label: 'NATS URL', placeholder: LOCAL_NATS },
  { key: 'prefix', label: 'Mesh prefix', placeholder: 'mesh' },
];

/**
 * A field without a type is a text, whatever its content: `timeoutMs` too is read and saved as a
 * string, so whoever uses it has to parse it. Secrets need the type 'password', since that alone
 * keeps a stored value out of the form and keeps a blank field from clearing it.
 */
export const PLUGIN_PANELS: readonly PluginPanelDefinition[] = [
  {
    block: 'webIntel',
    title: 'Web Intelligence (pescu)',
    description:
      'Local-first web tools: multi-engine search, clean fetch, crawl, research, page-watch. Lean by default — the browser engine downloads only when a tool needs it.',
    fields: [
      ENABLED,
      { key: 'restUrl', label: 'Daemon URL', placeholder: 'http://127.0.0.1:3333' },
      {
        key: 'token',
        label: 'Bearer token',
        type: 'password',
        placeholder: '(only if PESCU_API_TOKEN is set)',
      },
      { key: 'autoStart', label: 'Auto-start daemon', type: 'boolean' },
      {
        key: 'warmupOnInit',
        label: 'Download full engine at boot',
        type: 'boolean',
        hint: 'Off = lean (~no download); on = fetch the browser engine + models in the background.',
      },
    ],
  },
  {
    block: 'nats',
    title: 'NATS Event Mesh',
    description:
      'Fleet-wide triggers: terminal output and monitor snapshots federate across Tovrel instances sharing a NATS server.',
    fields: [
      ENABLED,
      { key: 'url', label: 'Server URL', placeholder: LOCAL_NATS },
      { key: 'prefix', label: 'Subject prefix', placeholder: 'tovrel' },
      { key: 'queue', label: 'Queue group', placeholder: '(optional, load-balances subscriptions)' },
    ],
  },
  {
    block: 'cindral',
    title: 'Cindral Mesh Bridge',
    description:
      'Discover and dispatch tasks to other Cindral agents over NATS, and register this Tovrel as a mesh agent other agents can call.',
    fields: [...MESH_FIELDS, { key: 'agentId', label: "This agent's id", placeholder: 'tovrel-001' }],
  },
  {
    block: 'trelk',
    title: 'Trelk Bridge',
    description:
      'Endpoint AI-agent detection (EDR). Deploy trelk to hosts, ingest its NDJSON findings, and fire governed triggers on medium+ severity.',
    fields: [
      ENABLED,
      { key: 'binaryPath', label: 'Binary path', placeholder: 'trelk (on PATH)' },
      { key: 'recordsPath', label: 'Records file', placeholder: '~/.trelk/records.ndjson' },
      { key: 'ingestToken', label: 'Ingest token', type: 'password', placeholder: '(vault secretRef ok)' },
    ],
  },
  {
    block: 'zavio',
    title: 'Zavio',
    description:
      "Discover and run web data endpoints via the Zavio CLI (discover --query, run --provider --endpoint). Paste an API key from the provider's API-key page. Agents get zavio_health / zavio_discover / zavio_inspect / zavio_run.",
    fields: [
      ENABLED,
      { key: 'binaryPath', label: 'CLI path', placeholder: 'zavio (on PATH)' },
      {
        key: 'apiKey',
        label: 'API key',
        type: 'password',
        placeholder: 'Paste key — not shown again',
        hint: 'Saved with `zavio keys add -l tovrel`. Leave blank to keep the existing key.',
      },
      { key: 'keyLabel', label: 'Key label', placeholder: 'tovrel' },
    ],
  },
  {
    block: 'veldra',
    title: 'Veldra',
    description:
      "On-device data agents, kept under ~/veldra-instances. Each instance is a verified menu of probes over a real data source, chosen by the plugin's default Veldra engine and run by the instance's own bridge program. Agents get veldra_list_instances, veldra_ask, veldra_graph and veldra_admin (write probes, behind a confirmation). Blank fields fall back to the plugin's default engine and weights, then to the shared cache ~/.cache/veldra (filled on first use), then to the engine folder inside the instances root.",
    fields: [
      ENABLED,
      { key: 'instancesDir', label: 'Instances root', placeholder: '~/veldra-instances' },
      {
        key: 'pythonBin',
        label: 'Python interpreter',
        placeholder: 'python3',
        hint: "Needs a data-validation package and the instance's database client library.",
      },
      {
        key: 'engineBin',
        label: 'Engine binary override',
        placeholder: "(blank: the plugin's default engine)",
      },
      {
        key: 'engineWeights',
        label: 'Engine weights override',
        placeholder: "(blank: the plugin's default weights)",
      },
      {
        key: 'autoDownload',
        label: 'Auto-provision cache on first use',
        type: 'boolean',
        hint: "One download of about 36 MB from the engine publisher's public release; offline afterwards.",
      },
      { key: 'cacheDir', label: 'Cache dir', placeholder: '~/.cache/veldra' },
      { key: 'timeoutMs', label: 'Timeout (ms)', placeholder: '120000' },
    ],
  },
  {
    block: 'ostrand',
    title: 'Ostrand Mesh Bridge',
    description:
      "Full-duplex Ostrand mesh citizen over a shared NATS server: discover peers, dispatch signed tasks, register with the mesh registry, and answer inbound requests on this instance's inbox. Signed Ed25519 envelopes — the same convention the Ostrand gateway enforces, so Ostrand desktops and edges see Tovrel as a verified peer.",
    fields: [
      ...MESH_FIELDS,
      {
        key: 'agentId',
        label: 'Agent id',
        placeholder: 'tovrel-001',
        hint: 'PERMANENT once an identity exists — it is hashed into the fingerprint. Changing it means a new identity peers must re-pin.',
      },
      { key: 'name', label: 'Display name', placeholder: '(peers see this in the mesh directory)' },
      {
        key: 'identityPath',
        label: 'Identity file',
        placeholder: '(minted on first use; back it up)',
        hint: 'Ed25519 identity, 0600. Losing it means peers that pinned the old fingerprint will refuse this instance.',
      },
      { key: 'autoServe', label: 'Serve inbound requests on boot', type: 'boolean' },
    ],
  },
];

/**
 * Booleans belong to the switches and strings to the other fields, passwords included.
 */
export type PluginValues = Record<string, string | boolean>;

/** A stored secret is never put into a field. */
export function toPluginValues({ fields }: PluginPanelDefinition, stored: unknown): PluginValues {
  // A switch is on when nothing is stored for it, and otherwise only for a real `true`; the text
  // "true" counts as off. Text fields accept strings alone. So stored `{ enabled: false, url: 5 }`
  // gives false for `enabled` and an empty text for `url`.
  const toValue = ({ key, type }: PluginPanelField) => {
    const value = asRecord(stored)[key];
    if (type === 'boolean') return (value ?? true) === true;
    return type !== 'password' && typeof value === 'string' ? value : '';
  };
  // Each field gets an entry, which `fromPluginValues` relies on, and stored keys without a field
  // are left out of the form.
  return Object.fromEntries(fields.map((field) => [field.key, toValue(field)]));
}

/** A blank text clears what is stored; a blank password keeps it. */
export function fromPluginValues({ fields }: PluginPanelDefinition, values: PluginValues): PluginValues {
  // `flatMap` lets a field yield one entry or none. A blank text has to be written as an empty
  // string, because a key left out stands for "unchanged", as with passwords. `values` needs an
  // entry for each field, as `toPluginValues` makes them: a missing one would read as the text
  // "undefined" and not count as blank.
  return Object.fromEntries(
    fields.flatMap(({ key, type }) => {
      // `String` turns false into "false", which is not blank, so a switch that is off is saved as
      // off. The trimming only serves the test, and the value is saved as it was typed. With
      // `enabled` false, `url` "  " and `token` "", the result is `enabled` false and `url` "",
      // without a `token`.
      if (String(values[key]).trim()) return [[key, values[key]]];
      return type === 'password' ? [] : [[key, '']];
    }),
  );
}
