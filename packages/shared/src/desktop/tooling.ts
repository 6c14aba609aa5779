/*
 * Types the requests by which a page manages the agent's tools, skills, memory and setting
 * profiles, and groups their channel names by area. A request is looked up in `TOOLING_GROUPS` by
 * area and member, and the channel found there is the key of its signature in `ToolingRequests`.
 * The groups also hold push channels, whose payloads are typed in the gateway's `Pushes`.
 */
import type {
  AgentSettingResult,
  BuiltInToolStatus,
  PluginToolStatus,
  SkillStatus,
} from '../settings/agentSettingResult.ts';
import type { AgentSettingState } from '../settings/settings.ts';
import type { McpServerSummary } from '../tools/mcpServers.ts';
import type { MemorySnapshot } from '../tools/memory.ts';
import type { SkillInfo } from '../tools/skills.ts';

/**
 * Many changes answer the whole list anew, so a page can replace what it shows instead of patching
 * it. Skills are switched by `name` but opened and deleted by `fileName`, and the two must not be
 * swapped: both are strings, so the compiler would not notice. A refused `memory:setContent` comes
 * back as an ordinary snapshot, so the caller learns of it from the text.
 */
export interface ToolingRequests {
  'tools:openMcpConfig'(): void;
  'tools:reloadMcp'(): McpServerSummary[];
  'tools:getMcp'(): McpServerSummary[];
  'tools:setMcpEnabled'(name: string, enabled: boolean): McpServerSummary[];
  'tools:getBuiltIn'(): BuiltInToolStatus[];
  'tools:getPlugins'(): PluginToolStatus[];
  'tools:setBuiltInEnabled'(name: string, enabled: boolean): BuiltInToolStatus[];
  'skills:openFolder'(): void;
  'skills:reload'(): SkillInfo[];
  'skills:getAll'(): SkillInfo[];
  'skills:getEnabled'(): SkillInfo[];
  'skills:create'(): SkillInfo;
  'skills:openFile'(fileName: string): void;
  'skills:delete'(fileName: string): SkillInfo[];
  'skills:setEnabled'(name: string, enabled: boolean): SkillStatus[];
  'memory:get'(): MemorySnapshot;
  /** Leaves the file as it is, and answers its text, when that is no longer the one that the page has `shown`. */
  'memory:setContent'(content: string, shown?: string): MemorySnapshot;
  'memory:openFile'(): void;
  'agentSettings:get'(): AgentSettingState;
  'agentSettings:saveCurrent'(): AgentSettingResult;
  'agentSettings:apply'(profileId: string): AgentSettingResult;
  'agentSettings:overwrite'(profileId: string): AgentSettingResult;
  'agentSettings:delete'(profileId: string): AgentSettingResult;
}

/**
 * The `on` members are push channels and have no signature in `ToolingRequests`. The
 * `agentSettings` area has none, so a page learns of a change there from the answers to its own
 * requests.
 */
export const TOOLING_GROUPS = {
  tools: {
    openMcpConfig: 'tools:openMcpConfig',
    reloadMcp: 'tools:reloadMcp',
    getMcp: 'tools:getMcp',
    setMcpEnabled: 'tools:setMcpEnabled',
    getBuiltIn: 'tools:getBuiltIn',
    getPlugins: 'tools:getPlugins',
    setBuiltInEnabled: 'tools:setBuiltInEnabled',
    onMcpUpdated: 'tools:mcpUpdated',
    onBuiltInUpdated: 'tools:builtInUpdated',
    onPluginsUpdated: 'tools:pluginsUpdated',
  },
  skills: {
    openFolder: 'skills:openFolder',
    reload: 'skills:reload',
    getAll: 'skills:getAll',
    getEnabled: 'skills:getEnabled',
    create: 'skills:create',
    openFile: 'skills:openFile',
    delete: 'skills:delete',
    setEnabled: 'skills:setEnabled',
    onUpdated: 'skills:updated',
  },
  memory: {
    get: 'memory:get',
    setContent: 'memory:setContent',
    openFile: 'memory:openFile',
    onUpdated: 'memory:updated',
  },
  agentSettings: {
    get: 'agentSettings:get',
    saveCurrent: 'agentSettings:saveCurrent',
    apply: 'agentSettings:apply',
    overwrite: 'agentSettings:overwrite',
    delete: 'agentSettings:delete',
  },
} as const;
