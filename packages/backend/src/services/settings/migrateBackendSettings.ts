import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { deepMerge } from './deepMerge.ts';
import { DEFAULT_BACKEND_SETTINGS } from './defaultSettings.ts';
import { normalizeBackendSettings } from './normalizeBackendSettings.ts';

/** The compiler asks for each new member, which would be dropped otherwise. */
const PERSISTED = {
  schemaVersion: true,
  commandPolicyMode: true,
  tools: true,
  model: true,
  baseUrl: true,
  apiKey: true,
  models: true,
  connections: true,
  automation: true,
  sessionLogging: true,
  cost: true,
  alerts: true,
  oncall: true,
  cloud: true,
  pellamar: true,
  webIntel: true,
  nats: true,
  cindral: true,
  ostrand: true,
  trelk: true,
  zavio: true,
  veldra: true,
  gateway: true,
  layout: true,
  recursionLimit: true,
  memory: true,
  agentSettings: true,
  debugMode: true,
  experimental: true,
} satisfies Record<keyof BackendSettings, true>;

/** The document's own members; whatever else a file or a patch carries is left behind. */
export function pickBackendSnapshot(raw: unknown): PlainObject {
  if (!isPlainObject(raw)) return {};
  const picked: PlainObject = {};
  for (const key of Object.keys(PERSISTED)) {
    if (raw[key] !== undefined) picked[key] = raw[key];
  }
  return withStdinToolName(picked);
}

/** The tool that writes to standard input was once called "send_char". */
function withStdinToolName(document: PlainObject): PlainObject {
  const { tools } = document;
  if (!isPlainObject(tools) || !isPlainObject(tools.builtIn)) return document;
  const { send_char: formerSwitch, ...builtIn } = tools.builtIn;
  if (formerSwitch === undefined || 'write_stdin' in builtIn) return document;
  return { ...document, tools: { ...tools, builtIn: { ...builtIn, write_stdin: formerSwitch } } };
}

/** Window preferences left the document with this version; picking the members has dropped them. */
export function migrateBackendToV3(document: PlainObject): PlainObject {
  return { ...document, schemaVersion: 3 };
}

export function migrateBackendToV4(document: PlainObject): PlainObject {
  const agentSettings = isPlainObject(document.agentSettings)
    ? document.agentSettings
    : DEFAULT_BACKEND_SETTINGS.agentSettings;
  return { ...document, agentSettings, schemaVersion: 4 };
}

export function migrateBackendToV5(document: PlainObject): PlainObject {
  const cost = isPlainObject(document.cost) ? document.cost : DEFAULT_BACKEND_SETTINGS.cost;
  return { ...document, cost, schemaVersion: 5 };
}

const SCHEMA_STEPS = [
  { version: 3, migrate: migrateBackendToV3 },
  { version: 4, migrate: migrateBackendToV4 },
  { version: 5, migrate: migrateBackendToV5 },
];

/**
 * The current, complete document made of a stored one of any version. A document of the former combined settings
 * shows wherever the stored one has nothing of its own.
 */
export function migrateBackendSettings(raw: unknown, legacyRaw?: unknown): BackendSettings {
  const stored = pickBackendSnapshot(raw);
  const legacy = pickBackendSnapshot(legacyRaw);
  const version = Math.max(versionOf(stored), versionOf(legacy));
  const merged = deepMerge(deepMerge<PlainObject>(DEFAULT_BACKEND_SETTINGS, legacy), stored);
  const migrated = SCHEMA_STEPS.filter((step) => version < step.version).reduce(
    (document, step) => step.migrate(document),
    merged,
  );
  return normalizeBackendSettings(migrated);
}

function versionOf(document: PlainObject): number {
  return typeof document.schemaVersion === 'number' ? document.schemaVersion : 0;
}
