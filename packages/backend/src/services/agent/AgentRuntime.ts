import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import type { FunctionTool } from '@tovrel/shared/tools/FunctionTool.ts';
import type { McpServerSummary } from '@tovrel/shared/tools/mcpServers.ts';
import type { MemorySnapshot } from '@tovrel/shared/tools/memory.ts';
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import type { AgentHelpers } from '../AgentHelper/helpers.ts';
import type { InputImageStore } from '../AgentHelper/input/inputImages.ts';
import type { CommandApprovals } from '../AgentHelper/tools/commands/CommandApprovals.ts';
import type { CommandPolicy } from '../AgentHelper/tools/commands/CommandPolicy.ts';
import type { SkillLibrary } from '../AgentHelper/tools/skillTools.ts';
import type { SelfCorrectionRuntimeManager } from '../AgentHelper/utils/SelfCorrectionRuntimeManager.ts';
import type { AutomationCollaborators } from '../automation/AutomationCollaborators.ts';
import type { FileTransferService } from '../files/FileTransferService.ts';
import type { ChatHistoryService } from '../history/ChatHistoryService.ts';
import type { UIHistoryService } from '../history/UIHistoryService.ts';
import type { ObservabilityCollaborators } from '../observability/ObservabilityCollaborators.ts';
import type { OperationsCollaborators } from '../ops/OperationsCollaborators.ts';
import type { OwnFiles } from '../security/OwnFiles.ts';
import type { ConnectionManager } from '../settings/ConnectionManager.ts';
import type { TerminalService } from '../terminal/TerminalService.ts';
import type { EnabledSkills } from './EnabledSkills.ts';
import type { GatewayHooks } from './GatewayHooks.ts';
import type { PluginTools } from './PluginTools.ts';
import type { PassChatTempExportService } from './passChat/PassChatTempExportService.ts';
import type { ModelAdvice } from './sessions/ModelAdvice.ts';
import type { SessionModelBindings } from './sessions/SessionModelBindings.ts';

export interface McpTools {
  isMcpToolName(toolName: string): boolean;
  getActiveTools(): FunctionTool[];
  getSummaries(): McpServerSummary[];
  invokeTool(toolName: string, args: unknown, signal?: AbortSignal): Promise<unknown>;
}

export interface SkillService extends SkillLibrary {
  reload(): Promise<unknown>;
  getEnabledSkills(): Promise<SkillInfo[]>;
}

export interface MemoryService {
  getMemorySnapshot(profileId?: string | null): Promise<MemorySnapshot>;
  appendMemory(chunk: string, profileId?: string | null): Promise<unknown>;
}

/** What every host has when it builds the agent. */
export interface AgentServices {
  readonly terminalService: TerminalService;
  readonly commandPolicyService: Pick<CommandPolicy, 'evaluate'>;
  readonly mcpToolService: McpTools;
  readonly skillService: SkillService;
  readonly memoryService: MemoryService;
  readonly uiHistoryService: UIHistoryService;
  readonly chatHistoryService: ChatHistoryService;
  readonly imageAttachmentService?: InputImageStore;
  readonly fileTransferService?: FileTransferService;
  readonly ownFiles: OwnFiles;
}

/** A conversation as its models and as its users see it. */
export type HistoryServices = Pick<AgentServices, 'chatHistoryService' | 'uiHistoryService'>;

/** Services that a host wires later, under the names by which tools find them in their context. */
export interface AgentCollaborators
  extends AutomationCollaborators,
    OperationsCollaborators,
    ObservabilityCollaborators {
  connectionManager?: ConnectionManager;
}

/** What the modules of the agent share. What is absent only disables what needs it. */
export interface AgentRuntime {
  readonly services: AgentServices;
  readonly collaborators: AgentCollaborators;
  readonly hooks: GatewayHooks;
  readonly approvals: CommandApprovals;
  readonly helpers: AgentHelpers;
  readonly pluginTools: PluginTools;
  readonly modelBindings: SessionModelBindings;
  readonly enabledSkills: EnabledSkills;
  readonly selfCorrection: SelfCorrectionRuntimeManager;
  /** Exports the chats that users point at. */
  readonly passChatTempExportService: PassChatTempExportService;
  /** The runs at work, with what each must leave out of what it stores. */
  readonly runs: Set<{ readonly sessionId: string; readonly storedSecrets: Set<string> }>;
  /** The gateway runs that have told their clients of their end, until the gateway asks. */
  readonly doneEmittedForRunIds: Set<string>;
  modelAdvice: ModelAdvice;
  /** Null until the host pushes the first settings. */
  settings: BackendSettings | null;
}
