import type { BackendSettings, SettingsPatch } from '@tovrel/shared/settings/settings.ts';
import {
  DEFAULT_EXPERIMENTAL_FLAGS,
  DEFAULT_GATEWAY_PORT,
  DEFAULT_RECURSION_LIMIT,
} from '@tovrel/shared/settings/settingsDefaults.ts';
import { BUILTIN_TOOL_INFO } from '../AgentHelper/catalogue/builtInToolInfo.ts';
import { frozenCopy } from './frozenCopy.ts';

export const BACKEND_SETTINGS_SCHEMA_VERSION = 5;

export const DEFAULT_BUILTIN_TOOLS: Readonly<Record<string, boolean>> = frozenCopy(
  Object.fromEntries(BUILTIN_TOOL_INFO.map((tool) => [tool.name, tool.defaultEnabled ?? true])),
);

/** Stands for a document that cannot be read: the agent may do no more than its user has last allowed. */
export const UNREADABLE_SETTINGS = frozenCopy({ commandPolicyMode: 'safe' } satisfies SettingsPatch);

/** What every document is laid over; blocks that are missing here get their defaults from their normalisers. */
export const DEFAULT_BACKEND_SETTINGS = frozenCopy({
  schemaVersion: BACKEND_SETTINGS_SCHEMA_VERSION,
  commandPolicyMode: 'smart',
  tools: { builtIn: DEFAULT_BUILTIN_TOOLS, skills: {} },
  model: '',
  baseUrl: '',
  apiKey: '',
  models: { items: [], profiles: [], activeProfileId: '' },
  connections: { ssh: [], winrm: [], serial: [], proxies: [], tunnels: [] },
  automation: {
    groups: [],
    deviceMemory: [],
    scripts: [],
    scheduledTasks: [],
    templates: [],
    playbooks: [],
  },
  sessionLogging: { enabled: false },
  cost: { modelPrices: {}, budgets: [] },
  alerts: { channels: [] },
  oncall: { pagingChannels: [] },
  cloud: { accounts: [] },
  pellamar: { serverUrl: '', enabled: true },
  webIntel: { restUrl: '', enabled: true, autoStart: true, warmupOnInit: false },
  gateway: {
    ws: { access: 'localhost', port: DEFAULT_GATEWAY_PORT, allowedCidrs: [] },
    mobileWeb: { port: null },
  },
  layout: {
    panelSizes: [50, 50],
    panelOrder: ['chat', 'terminal'],
    savedLayouts: [],
    activeSavedLayoutId: null,
  },
  recursionLimit: DEFAULT_RECURSION_LIMIT,
  memory: { enabled: true },
  agentSettings: { profiles: [], activeProfileId: null },
  debugMode: false,
  experimental: DEFAULT_EXPERIMENTAL_FLAGS,
} satisfies SettingsPatch<BackendSettings>);
