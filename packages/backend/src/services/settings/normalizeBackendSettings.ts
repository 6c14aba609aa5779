import {
  normalizeAgentSettingState,
  normalizeExperimentalFlags,
} from '@tovrel/shared/settings/agentSettingSlots.ts';
import {
  type BackendSettings,
  GATEWAY_ACCESS_MODES,
  type GatewaySettings,
  type ModelItem,
  type ModelProfile,
  type ModelSettings,
} from '@tovrel/shared/settings/settings.ts';
import {
  DEFAULT_EXPERIMENTAL_FLAGS,
  DEFAULT_MAX_TOKENS,
  DEFAULT_RECURSION_LIMIT,
} from '@tovrel/shared/settings/settingsDefaults.ts';
import { normalizeCommandPolicyMode } from '@tovrel/shared/tools/commandPolicy.ts';
import { optionalText } from '@tovrel/shared/util/looseJson.ts';
import { asRecord, isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import {
  normalizeCindralSettings,
  normalizeNatsSettings,
  normalizeOstrandSettings,
  normalizePellamarSettings,
  normalizeTrelkSettings,
  normalizeWebIntelSettings,
  normalizeZavioSettings,
} from './bridgeBlocks.ts';
import { deepMerge } from './deepMerge.ts';
import {
  BACKEND_SETTINGS_SCHEMA_VERSION,
  DEFAULT_BACKEND_SETTINGS,
  DEFAULT_BUILTIN_TOOLS,
} from './defaultSettings.ts';
import { asPort, oneOf } from './fieldRules.ts';
import {
  normalizeAlertsSettings,
  normalizeCloudSettings,
  normalizeCostSettings,
  normalizeOncallSettings,
} from './observabilityBlocks.ts';

/** The complete document: what is missing gets its default, what cannot be used is repaired, the rest stays. */
export function normalizeBackendSettings(settings: unknown): BackendSettings {
  const document: PlainObject = deepMerge<PlainObject>(DEFAULT_BACKEND_SETTINGS, settings);
  const models = normalizeModels(document.models);
  const recursionLimit = normalizeRecursionLimit(document.recursionLimit);
  const experimental = normalizeExperimentalFlags(document.experimental, DEFAULT_EXPERIMENTAL_FLAGS);
  return {
    schemaVersion: BACKEND_SETTINGS_SCHEMA_VERSION,
    commandPolicyMode: normalizeCommandPolicyMode(document.commandPolicyMode),
    tools: normalizeTools(document.tools),
    ...activeModelMembers(models),
    models,
    connections: withRecords(document.connections, DEFAULT_BACKEND_SETTINGS.connections),
    automation: withRecords(document.automation, DEFAULT_BACKEND_SETTINGS.automation),
    sessionLogging: withLists(document.sessionLogging, DEFAULT_BACKEND_SETTINGS.sessionLogging),
    cost: normalizeCostSettings(document.cost),
    alerts: normalizeAlertsSettings(document.alerts),
    oncall: normalizeOncallSettings(document.oncall),
    cloud: normalizeCloudSettings(document.cloud),
    pellamar: normalizePellamarSettings(document.pellamar),
    webIntel: normalizeWebIntelSettings(document.webIntel),
    nats: normalizeNatsSettings(document.nats),
    cindral: normalizeCindralSettings(document.cindral),
    ostrand: normalizeOstrandSettings(document.ostrand),
    trelk: normalizeTrelkSettings(document.trelk),
    zavio: normalizeZavioSettings(document.zavio),
    ...(isPlainObject(document.veldra) && { veldra: document.veldra }),
    gateway: normalizeGateway(document.gateway),
    layout: withLists(document.layout, DEFAULT_BACKEND_SETTINGS.layout),
    recursionLimit,
    memory: { enabled: asRecord(document.memory).enabled !== false },
    agentSettings: normalizeAgentSettingState(document.agentSettings, { recursionLimit, experimental }),
    debugMode: document.debugMode === true,
    experimental,
  };
}

function normalizeModels(raw: unknown): ModelSettings {
  const models = asRecord(raw);
  const items = recordsOf(models.items).map(normalizeModelItem);
  const profiles = recordsOf(models.profiles) as unknown as ModelProfile[];
  const chosen = typeof models.activeProfileId === 'string' ? models.activeProfileId : '';
  return { ...models, items, profiles, activeProfileId: chosen || (profiles[0]?.id ?? '') };
}

function normalizeModelItem(item: PlainObject): ModelItem {
  const { maxTokens } = item;
  return {
    ...(item as unknown as ModelItem),
    maxTokens: typeof maxTokens === 'number' && maxTokens > 0 ? maxTokens : DEFAULT_MAX_TOKENS,
    structuredOutputMode: oneOf(['on', 'off'], item.structuredOutputMode) ?? 'auto',
    supportsStructuredOutput: item.supportsStructuredOutput === true,
    supportsObjectToolChoice: item.supportsObjectToolChoice === true,
  };
}

/** The copies at the top of the document, for readers that know one model only. */
function activeModelMembers({ items, profiles, activeProfileId }: ModelSettings) {
  const profile = profiles.find(({ id }) => id === activeProfileId);
  const item = profile && items.find(({ id }) => id === profile.globalModelId);
  return { model: item?.model || '', baseUrl: item?.baseUrl || '', apiKey: item?.apiKey || '' };
}

function normalizeTools(raw: unknown): BackendSettings['tools'] {
  const tools = asRecord(raw);
  const { send_char: _formerName, ...builtIn } = asRecord(tools.builtIn);
  return {
    builtIn: { ...DEFAULT_BUILTIN_TOOLS, ...(builtIn as Record<string, boolean>) },
    skills: { ...(asRecord(tools.skills) as Record<string, boolean>) },
  };
}

function normalizeRecursionLimit(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : DEFAULT_RECURSION_LIMIT;
}

function normalizeGateway(raw: unknown): GatewaySettings {
  const gateway = asRecord(raw);
  const ws = asRecord(gateway.ws);
  const { port: mobileWebPort } = asRecord(gateway.mobileWeb);
  const defaults = DEFAULT_BACKEND_SETTINGS.gateway.ws;
  return {
    ws: {
      access: oneOf(GATEWAY_ACCESS_MODES, ws.access) ?? defaults.access,
      port: asPort(ws.port) ?? defaults.port,
      allowedCidrs: (Array.isArray(ws.allowedCidrs) ? ws.allowedCidrs : [])
        .map(optionalText)
        .filter((range) => range !== undefined),
    },
    mobileWeb: { port: typeof mobileWebPort === 'number' ? (asPort(mobileWebPort) ?? null) : null },
  };
}

function recordsOf(list: unknown): PlainObject[] {
  return Array.isArray(list) ? list.filter(isPlainObject) : [];
}

/** The block as it stands, but with a list wherever its readers count on one. */
function withLists<T extends object>(raw: unknown, defaults: object): T {
  if (!isPlainObject(raw)) return defaults as T;
  const missing = Object.entries(defaults).filter(
    ([name, list]) => Array.isArray(list) && !Array.isArray(raw[name]),
  );
  return (missing.length > 0 ? { ...raw, ...Object.fromEntries(missing) } : raw) as T;
}

/** The same for a block whose lists hold nothing but records. */
function withRecords<T extends object>(raw: unknown, defaults: object): T {
  const block = withLists<Record<string, unknown[]>>(raw, defaults);
  const broken = Object.keys(defaults).filter((name) => !block[name]!.every(isPlainObject));
  const repaired = Object.fromEntries(broken.map((name) => [name, recordsOf(block[name])]));
  return (broken.length > 0 ? { ...block, ...repaired } : block) as T;
}
