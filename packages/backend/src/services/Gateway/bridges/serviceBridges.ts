import type { ImageAttachmentRef } from '@tovrel/shared/chat/agentEvents.ts';
import type { ChatSession, HistoryExportMode } from '@tovrel/shared/chat/chatSessions.ts';
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import type { HistorySearchOptions, HistorySearchResult } from '@tovrel/shared/chat/historySearch.ts';
import type { SaveImageAttachmentPayload } from '@tovrel/shared/chat/imageAttachments.ts';
import type {
  AgentSettingResult,
  BuiltInToolStatus,
  SkillStatus,
} from '@tovrel/shared/settings/agentSettingResult.ts';
import type {
  AgentSettingState,
  BackendSettings,
  ModelCapabilityRecord,
} from '@tovrel/shared/settings/settings.ts';
import type { BufferDelta } from '@tovrel/shared/terminals/BufferDelta.ts';
import type {
  DirectTransferOptions,
  FileTransferListOptions,
  FileTransferRequest,
} from '@tovrel/shared/terminals/fileTransfers.ts';
import type { RenderableTerminal } from '@tovrel/shared/terminals/terminals.ts';
import type { CommandPolicyListName, CommandPolicyLists } from '@tovrel/shared/tools/commandPolicy.ts';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import type { PlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { SettingsReplacement } from '../../settings/SettingsBackupService.ts';

type Awaitable<T> = T | Promise<T>;

export type ListedTerminal = Pick<
  RenderableTerminal,
  'id' | 'title' | 'type' | 'cols' | 'rows' | 'runtimeState' | 'lastExitCode'
> & { monitorIdentity?: string };

export interface TerminalBridge {
  listTerminals(): ListedTerminal[];
  hasTerminal(terminalId: string): boolean;
  /** Whatever the client's configuration leaves out is filled in. */
  createTab(config: PlainObject): Awaitable<{ id: string }>;
  write(terminalId: string, data: string): Awaitable<void>;
  writePaths(terminalId: string, paths: string[]): Awaitable<void>;
  resize(terminalId: string, cols: number, rows: number): Awaitable<void>;
  kill(terminalId: string): Awaitable<void>;
  setTitle(terminalId: string, title: string): Awaitable<void>;
  reconnect(terminalId: string): Awaitable<{ id: string }>;
  setSelection(terminalId: string, selectionText: string): Awaitable<void>;
  getBufferDelta(terminalId: string, fromOffset: number): Awaitable<BufferDelta>;
  generateCommandDraft(terminalId: string, prompt: string, profileId: string): Awaitable<{ command: string }>;
}

interface ByteLimit {
  maxBytes: number;
}

export interface FilesystemBridge {
  listDirectory(terminalId: string, dirPath?: string): Awaitable<unknown>;
  readTextFile(terminalId: string, filePath: string, options?: ByteLimit): Awaitable<unknown>;
  readFileBase64(terminalId: string, filePath: string, options?: ByteLimit): Awaitable<unknown>;
  writeTextFile(terminalId: string, filePath: string, content: string): Awaitable<unknown>;
  writeFileBase64(
    terminalId: string,
    filePath: string,
    contentBase64: string,
    options?: ByteLimit,
  ): Awaitable<unknown>;
  transferEntries(
    sourceTerminalId: string,
    sourcePaths: string[],
    targetTerminalId: string,
    targetDirPath: string,
    options: DirectTransferOptions,
  ): Awaitable<unknown>;
  startTransfer(request: FileTransferRequest): Awaitable<unknown>;
  getTransfer(transferId: string): Awaitable<unknown>;
  listTransfers(filter: FileTransferListOptions): Awaitable<unknown>;
  cancelTransfer(transferId: string): Awaitable<unknown>;
  createDirectory(terminalId: string, dirPath: string): Awaitable<unknown>;
  createFile(terminalId: string, filePath: string): Awaitable<unknown>;
  deletePath(terminalId: string, targetPath: string, options?: { recursive: boolean }): Awaitable<unknown>;
  renamePath(terminalId: string, sourcePath: string, targetPath: string): Awaitable<unknown>;
}

export interface SystemBridge {
  saveImageAttachment(payload: SaveImageAttachmentPayload): Awaitable<ImageAttachmentRef>;
}

export interface ModelProfileSummary {
  activeProfileId: string;
  profiles: { id: string; name: string; globalModelId: string; modelName?: string }[];
}

export interface ProfileBridge {
  getProfiles(): ModelProfileSummary;
  setActiveProfile(profileId: string): ModelProfileSummary;
  /** A model as a client describes it: the probe judges what it got. */
  probeModel(model: unknown): Awaitable<ModelCapabilityRecord>;
}

export interface AgentBridge {
  exportHistory(sessionId: string, mode: HistoryExportMode): Awaitable<unknown>;
  getAllChatHistory(): Awaitable<unknown>;
  loadChatSession(sessionId: string): Awaitable<ChatSession | null>;
  getUiMessages(sessionId: string): Awaitable<UiMessage[]>;
}

export interface HistoryBridge {
  searchBounded(query: string, options: HistorySearchOptions): Awaitable<HistorySearchResult>;
}

export interface SkillBridge {
  reload(): Awaitable<SkillInfo[]>;
  getAll(): Awaitable<SkillInfo[]>;
  getEnabled(): Awaitable<SkillInfo[]>;
  create(): Awaitable<SkillInfo>;
  delete(fileName: string): Awaitable<SkillInfo[]>;
  listSkills(): Awaitable<SkillStatus[]>;
  setSkillEnabled(name: string, enabled: boolean): Awaitable<SkillStatus[]>;
}

export interface MemoryBridge {
  get(): Awaitable<MemorySnapshot>;
  setContent(content: string, shown?: string): Awaitable<MemorySnapshot>;
  search(query: string, limit?: number): Awaitable<{ text: string; score: number }[]>;
  append(note: string): Awaitable<MemorySnapshot>;
}

export interface AgentSettingsBridge {
  get(): Awaitable<AgentSettingState>;
  saveCurrent(): Awaitable<AgentSettingResult>;
  apply(profileId: string): Awaitable<AgentSettingResult>;
  overwrite(profileId: string): Awaitable<AgentSettingResult>;
  delete(profileId: string): Awaitable<AgentSettingResult>;
}

/** Deals in plain documents: the method table hides the credentials from its clients. */
export interface SettingsBridge {
  getSettings(): BackendSettings;
  setSettings(patch: PlainObject): Awaitable<BackendSettings>;
  listBackups(): Awaitable<unknown[]>;
  restoreBackup(name: string): Awaitable<SettingsReplacement>;
  export(): Awaitable<string>;
  import(content: string): Awaitable<SettingsReplacement>;
}

export interface CommandPolicyBridge {
  getLists(): Awaitable<CommandPolicyLists>;
  addRule(listName: CommandPolicyListName, rule: string): Awaitable<CommandPolicyLists>;
  deleteRule(listName: CommandPolicyListName, rule: string): Awaitable<CommandPolicyLists>;
}

export interface ToolsBridge {
  reloadMcp(): Awaitable<McpServerSummary[]>;
  getMcp(): Awaitable<McpServerSummary[]>;
  setMcpEnabled(name: string, enabled: boolean): Awaitable<McpServerSummary[]>;
  getBuiltIn(): Awaitable<BuiltInToolStatus[]>;
  getPlugins(): Awaitable<unknown[]>;
  setBuiltInEnabled(name: string, enabled: boolean): Awaitable<BuiltInToolStatus[]>;
}

/** Who calls an operation. */
export interface OperationCaller {
  /** The name of the access token that the client has presented, if any. */
  readonly tokenName?: () => Promise<string | undefined>;
}

/** Operations by the name that follows the area in the method's name; each takes all of a request's parameters. */
export type NamedOperations = Readonly<
  Record<string, (params: PlainObject, caller?: OperationCaller) => unknown>
>;

export interface LiveDashboardHub {
  subscribe(subscriber: { id: string; filter?: unknown; send(state: object): void }): Awaitable<unknown>;
  unsubscribe(id: string): void;
}

/** The services behind the gateway's methods, as a host offers them; what a host leaves out is not available there. */
export interface ServiceBridges {
  terminalBridge?: Partial<TerminalBridge>;
  filesystemBridge?: Partial<FilesystemBridge>;
  systemBridge?: Partial<SystemBridge>;
  profileBridge?: Partial<ProfileBridge>;
  agentBridge?: Partial<AgentBridge>;
  historyBridge?: Partial<HistoryBridge>;
  skillBridge?: Partial<SkillBridge>;
  memoryBridge?: Partial<MemoryBridge>;
  agentSettingsBridge?: Partial<AgentSettingsBridge>;
  settingsBridge?: Partial<SettingsBridge>;
  commandPolicyBridge?: Partial<CommandPolicyBridge>;
  toolsBridge?: Partial<ToolsBridge>;
  observabilityBridge?: NamedOperations;
  /** Fails while the host has no observability services yet. */
  liveDashboard?: () => LiveDashboardHub;
  opsBridge?: NamedOperations;
}
