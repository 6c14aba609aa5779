import type {
  AutomationGroup,
  AutomationScript,
  AutomationTrigger,
  ConfigTemplate,
  DeviceMemoryEntry,
  Playbook,
  ScheduledTask,
} from '../automation/automation.ts';
import type {
  SerialConnectionConfig,
  SshEndpointConfig,
  SshProxyConfig,
  SshTunnelConfig,
  WinrmConnectionConfig,
} from '../terminals/connectionConfigs.ts';
import type { CommandPolicyLists, CommandPolicyMode } from '../tools/commandPolicy.ts';

// The settings document as every service and page sees it. Entries of its lists may hold members that no type
// names here: whoever changes an entry copies it whole, so that those members survive.

/** What a model endpoint has been seen to do. */
export interface ModelCapabilityRecord {
  imageInputs: boolean;
  textOutputs: boolean;
  supportsStructuredOutput: boolean;
  supportsObjectToolChoice: boolean;
  /** Milliseconds since the epoch. */
  testedAt: number;
  /** The endpoint is usable: it answered with text, or its model list names the model. */
  ok: boolean;
  error?: string;
}

/** Whether the agent asks a model for structured output: as probed, always, or never. */
export type StructuredOutputMode = 'auto' | 'on' | 'off';

/** One configured model endpoint. */
export interface ModelItem {
  id: string;
  name: string;
  /** The model name that is sent to the endpoint. */
  model: string;
  /** An endpoint without a key is unusable for the agent. */
  apiKey: string;
  baseUrl: string;
  /** Token budget of the model's context. */
  maxTokens: number;
  structuredOutputMode: StructuredOutputMode;
  supportsStructuredOutput: boolean;
  supportsObjectToolChoice: boolean;
  profile?: ModelCapabilityRecord;
  /** Extra request parameters; they win over those of the profile. */
  requestParams?: Record<string, unknown>;
}

/** "advisory" softens an escalation to a request for revision; "auto-approve" lets low-risk actions pass unasked. */
export type ReviewMode = 'strict' | 'advisory' | 'auto-approve';

/** Which model plays which part; an absent part falls to the global model. */
export interface ModelProfile {
  id: string;
  name: string;
  globalModelId: string;
  actionModelId?: string;
  thinkingModelId?: string;
  compactionModelId?: string;
  /** Without one, reviews are skipped. */
  reviewModelId?: string;
  reviewMode?: ReviewMode;
  /** Model item ids in failover order. */
  fallbackModels?: string[];
  requestParams?: Record<string, unknown>;
}

export interface ModelSettings {
  items: ModelItem[];
  profiles: ModelProfile[];
  /** Empty when none is chosen. */
  activeProfileId: string;
}

interface SavedConnectionEntry {
  id: string;
  name: string;
  groupId?: string;
  tags?: string[];
  notes?: string;
}

/** A copy of another saved connection. */
export interface SavedJumpHost extends SshEndpointConfig {
  proxyId?: string;
  jumpHost?: SavedJumpHost;
}

export interface SavedSshConnection
  extends SavedConnectionEntry,
    Omit<SshEndpointConfig, 'proxy' | 'jumpHost'> {
  proxyId?: string;
  tunnelIds?: string[];
  jumpHost?: SavedJumpHost;
  termType?: string;
}

export interface SavedWinrmConnection
  extends SavedConnectionEntry,
    Omit<WinrmConnectionConfig, 'type' | 'id' | 'title' | 'cols' | 'rows'> {}

export interface SavedSerialConnection
  extends SavedConnectionEntry,
    Omit<SerialConnectionConfig, 'type' | 'id' | 'title' | 'cols' | 'rows'> {}

export type SavedProxy = SshProxyConfig & { id: string; name: string };

export type SavedTunnel = SshTunnelConfig & { id: string; name: string };

export interface SavedConnections {
  ssh: SavedSshConnection[];
  winrm: SavedWinrmConnection[];
  serial: SavedSerialConnection[];
  proxies: SavedProxy[];
  tunnels: SavedTunnel[];
}

/** A record whose members its own subsystem defines. */
export type SettingsRecord = Record<string, unknown>;

/** The automation catalogue. Clients store it unchecked: whoever acts on it goes through `readAutomationBlock`. */
export interface AutomationBlock {
  groups: AutomationGroup[];
  deviceMemory: DeviceMemoryEntry[];
  scripts: AutomationScript[];
  scheduledTasks: ScheduledTask[];
  templates: ConfigTemplate[];
  playbooks: Playbook[];
  triggers?: AutomationTrigger[];
}

/** US dollars per million tokens. */
export interface ModelPrice {
  promptPer1M: number;
  completionPer1M: number;
}

export interface CostBudget {
  id: string;
  /** Absent or "*" covers every model. */
  model?: string;
  /** Absent covers every model profile. */
  profileId?: string;
  period: 'daily' | 'monthly';
  capUsd: number;
  /** The fraction of the cap at which the budget warns, above 0 and at most 1. */
  warnAt?: number;
  overAction?: 'deny' | 'throttle';
}

export interface CostSettings {
  modelPrices: Record<string, ModelPrice>;
  budgets: CostBudget[];
}

export const ALERT_TYPES = ['slack', 'teams', 'smtp', 'telegram'] as const;
export const PAGING_TYPES = [...ALERT_TYPES, 'webhook'] as const;
export const ALERT_SEVERITIES = ['info', 'warning', 'critical'] as const;
export const CLOUD_PROVIDERS = ['aws', 'gcp', 'azure'] as const;

export type AlertType = (typeof ALERT_TYPES)[number];
export type PagingType = (typeof PAGING_TYPES)[number];
export type AlertSeverity = (typeof ALERT_SEVERITIES)[number];
export type CloudProvider = (typeof CLOUD_PROVIDERS)[number];

export interface SmtpSettings {
  host: string;
  port: number;
  /** TLS from the first byte. */
  secure: boolean;
  user?: string;
  from: string;
  to: string[];
}

interface NotificationChannel {
  id: string;
  name: string;
  enabled: boolean;
  minSeverity?: AlertSeverity;
  /** The secrets vault's entry with the webhook URL, bot token or mail password of the channel. */
  secretRef?: string;
  chatId?: string;
  smtp?: SmtpSettings;
}

export interface AlertChannelSettings extends NotificationChannel {
  type: AlertType;
}

export interface PagingChannelSettings extends NotificationChannel {
  type: PagingType;
  webhookUrl?: string;
}

export interface AlertsSettings {
  channels: AlertChannelSettings[];
}

export interface OncallSettings {
  pagingChannels: PagingChannelSettings[];
}

export interface CloudAccountSettings {
  id: string;
  provider: CloudProvider;
  /** The AWS account, the GCP project or the Azure subscription. */
  accountId: string;
  name: string;
  region?: string;
  secretRef?: string;
  enabled: boolean;
}

export interface CloudSettings {
  accounts: CloudAccountSettings[];
}

export interface PellamarSettings {
  serverUrl?: string;
  authSecretRef?: string;
  enabled: boolean;
}

export interface WebIntelSettings {
  restUrl?: string;
  token?: string;
  enabled: boolean;
  autoStart: boolean;
  /** Fetch the daemon's browser engine and models in the background at start. */
  warmupOnInit: boolean;
}

export interface NatsAuthSettings {
  token?: string;
  username?: string;
  password?: string;
  nkeySeed?: string;
  jwt?: string;
  jwtSeed?: string;
  /** The content of a credentials file. */
  creds?: string;
  tlsCert?: string;
  tlsKey?: string;
  tlsCa?: string;
}

export interface NatsSettings {
  enabled: boolean;
  url?: string;
  /** Wins over `url`. */
  servers?: string[];
  prefix?: string;
  queue?: string;
  maxReconnectAttempts?: number;
  reconnectTimeWait?: number;
  timeout?: number;
  auth?: NatsAuthSettings;
}

export interface MeshAuthSettings extends NatsAuthSettings {
  tokenSecretRef?: string;
  passwordSecretRef?: string;
}

export interface CindralSettings {
  enabled: boolean;
  /** Serve as a mesh agent that others can call, from the start. */
  autoServe: boolean;
  url?: string;
  servers?: string[];
  prefix?: string;
  agentId?: string;
  auth?: MeshAuthSettings;
}

export interface OstrandSettings extends CindralSettings {
  name?: string;
  /** The file of this instance's signing identity, created on first use. */
  identityPath?: string;
  capabilities?: string[];
  dispatchTimeout?: number;
}

export const TRELK_SEVERITIES = ['info', 'low', 'medium', 'high', 'critical'] as const;

export interface TrelkSettings {
  enabled: boolean;
  binaryPath?: string;
  /** The file of newline-delimited JSON findings that is taken in. */
  recordsPath?: string;
  ingestToken?: string;
  minSeverity?: (typeof TRELK_SEVERITIES)[number];
}

export interface ZavioSettings {
  enabled: boolean;
  binaryPath?: string;
  /** The label under which the tool itself keeps its API key. */
  keyLabel?: string;
}

export const GATEWAY_ACCESS_MODES = ['disabled', 'internet', 'localhost', 'lan', 'custom'] as const;

export type GatewayAccessMode = (typeof GATEWAY_ACCESS_MODES)[number];

export interface GatewaySettings {
  ws: {
    access: GatewayAccessMode;
    port: number;
    /** The network ranges that "custom" admits. */
    allowedCidrs: string[];
  };
  mobileWeb: {
    /** Null leaves the choice to the system. */
    port: number | null;
  };
}

export interface LayoutSettings {
  panelSizes: number[];
  panelOrder: string[];
  /** The panel tree of the main window. */
  v2?: SettingsRecord;
  savedLayouts: SettingsRecord[];
  activeSavedLayoutId: string | null;
  /** The main window's outer bounds in screen coordinates. */
  window?: { x: number; y: number; width: number; height: number };
}

/** Switches of the agent runtime. */
export interface ExperimentalFlags {
  runtimeThinkingCorrectionEnabled: boolean;
  taskFinishGuardEnabled: boolean;
  firstTurnThinkingModelEnabled: boolean;
  execCommandActionModelEnabled: boolean;
  writeStdinActionModelEnabled: boolean;
}

/** The agent's working configuration as one slot keeps it. */
export interface AgentSettingSnapshot {
  version: 1;
  security: { commandPolicyMode: CommandPolicyMode; commandPolicyLists: CommandPolicyLists };
  tools: { builtIn: Record<string, boolean>; mcp: Record<string, boolean> };
  skills: Record<string, boolean>;
  memory: { enabled: boolean };
  workflow: { recursionLimit: number; experimental: ExperimentalFlags };
  /** The active model profile, an empty id for none, and its name at the time of the save. */
  model: { activeProfileId: string; activeProfileName?: string };
}

export type AgentSettingSlotNumber = 1 | 2 | 3 | 4 | 5;

export interface AgentSettingProfile {
  /** "agent-setting-slot-" and the slot number. */
  id: string;
  slotNumber: AgentSettingSlotNumber;
  /** Milliseconds since the epoch. */
  createdAt: number;
  updatedAt: number;
  snapshot: AgentSettingSnapshot;
}

export interface AgentSettingState {
  /** At most one a slot, in slot order. */
  profiles: AgentSettingProfile[];
  activeProfileId: string | null;
}

/** The one settings document. Whoever holds it reads it; changes are patches to the settings service. */
export interface BackendSettings {
  schemaVersion: number;
  commandPolicyMode: CommandPolicyMode;
  tools: {
    /** Only false disables a tool. */
    builtIn: Record<string, boolean>;
    /** A skill without an entry is enabled. */
    skills: Record<string, boolean>;
  };
  /** This and the next two repeat the active profile's global model. */
  model: string;
  baseUrl: string;
  apiKey: string;
  models: ModelSettings;
  connections: SavedConnections;
  automation: AutomationBlock;
  sessionLogging: { enabled: boolean };
  cost: CostSettings;
  alerts: AlertsSettings;
  oncall: OncallSettings;
  cloud: CloudSettings;
  pellamar: PellamarSettings;
  webIntel: WebIntelSettings;
  nats: NatsSettings;
  cindral: CindralSettings;
  ostrand: OstrandSettings;
  trelk: TrelkSettings;
  zavio: ZavioSettings;
  /** Kept as its plugin writes it. */
  veldra?: SettingsRecord;
  gateway: GatewaySettings;
  layout: LayoutSettings;
  /** The agent's step limit per run. */
  recursionLimit: number;
  memory: { enabled: boolean };
  agentSettings: AgentSettingState;
  /** Keeps the raw model responses in exported messages. */
  debugMode: boolean;
  experimental: ExperimentalFlags;
}

/** Part of a document: plain objects merge member by member, lists and scalars replace what was there. */
export type SettingsPatch<T = BackendSettings> = {
  [K in keyof T]?: T[K] extends readonly unknown[] ? T[K] : T[K] extends object ? SettingsPatch<T[K]> : T[K];
};
